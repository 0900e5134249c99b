/** The chats of one engine: what can be done with each, and the turns that work off their prompts. */
import { setMaxListeners } from 'node:events';
import { statSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import type { ReplyWords, WireDiff } from '@agent-vantle/contract/wire';
import { readAttachment } from './attachments';
import { newId } from './identifiers';
import { isNote, ownWords, textOf } from './model/messages';
import { gone, Refusal } from './refusal';
import type { KeptFile, StoredSession, UndoneMessage, UserMessage, Waiting } from './store/records';
import { versionsAt } from './store/undone';
import { ToolError } from './tool';
import { isWithin as isPartOf } from './tools/places';
import { createChanges, noteCutOffStep, type UndoChoice, type UndoneChanges } from './turn/changes';
import { asError } from './turn/errors';
import { ask, breakOff, settle } from './turn/question';
import { aroundMoved } from './turn/surroundings';
import { runTurn, type TurnServices } from './turn/turn';

/**
 * What a caller sends to a chat. Without `delivery` it counts as 'steer', and with `question` it
 * is refused while a turn runs or another prompt waits.
 */
export interface Prompt {
  text: string;
  files?: { uri: string; name?: string }[];
  delivery?: Waiting['delivery'];
  agentSet?: Waiting['agentSet'];
  /** The text asks about the last answer. */
  question?: ReplyWords;
}

/**
 * A chat has at most one worker at a time, and `prompt`, `compact` and `interrupt` all act on that
 * one. An undo takes two steps: `stageRevert` changes the files and notes the message,
 * `commitRevert` then changes the history. The next turn commits a staged undo by itself.
 */
export interface Chats {
  create(options: { directory: string; project?: string; model?: string; agent?: string; agentSet?: string; parentID?: string; title?: string }): StoredSession;
  get(id: string): StoredSession;
  change(id: string, fields: Partial<Pick<StoredSession, 'title' | 'permissions' | 'model' | 'agent'>>): StoredSession;
  move(id: string, directory: string): Promise<StoredSession>;
  remove(id: string): Promise<void>;
  /** Stored when this resolves; the turn runs on. */
  prompt(id: string, prompt: Prompt): Promise<UserMessage>;
  interrupt(id: string, reason?: string): Promise<void>;
  compact(id: string): void;
  /** Chats that work or have a prompt waiting for its turn. */
  active(): string[];
  /** The chat and every helper below it. */
  isWithin(id: string): (sessionID: string) => boolean;
  diff(id: string, withPatches: boolean): Promise<WireDiff[]>;
  /** What going back to a message, or to turns that were taken back, would do to files. */
  previewRevert(id: string, messageID: string): Promise<UndoneChanges>;
  stageRevert(id: string, messageID: string, choice?: UndoChoice): Promise<UndoneChanges>;
  commitRevert(id: string): void;
  close(): Promise<void>;
}

/**
 * Cuts the text kept with an undone stretch, not the title of a chat: a prompt of 250 characters
 * leaves its first 200 there.
 */
const LONGEST_TITLE = 200;

/**
 * How a worker ended. A failed turn resolves to a value instead of rejecting, so `interrupt` and
 * `close` can wait for `done` without caring how it went.
 */
type Outcome = { type: 'succeeded' } | { type: 'failed'; message: string } | { type: 'interrupted' };

/**
 * Stands in `workers` from the start of the work until its end. Being in that map is what makes a
 * chat busy for `idle`, `next` and `accept`.
 */
interface Worker {
  controller: AbortController;
  reason: string;
  /** Only a summary is being written: no turn has begun. */
  summaryOnly: boolean;
  /**
   * Set by `compact` while a turn runs. The turn reads and clears it; if it is still set at the
   * end, a summary of its own follows.
   */
  summaryWanted: boolean;
  done: Promise<Outcome>;
}

/**
 * Checks the folder and gives its normal form, so "/a/b/../c" is kept as "/a/c". The test for a
 * full path comes first because `resolve` would otherwise complete a relative one from the
 * engine's own working folder.
 */
function folder(directory: string): string {
  if (!isAbsolute(directory)) throw new Refusal(400, 'The folder must be given by its full path.');
  if (!statSync(directory, { throwIfNoEntry: false })?.isDirectory()) throw new Refusal(400, 'The folder does not exist.');
  return resolve(directory);
}

export function createChats(services: Omit<TurnServices, 'runHelper' | 'late' | 'begin'>): Chats {
  const { store, events, configuration } = services;
  const workers = new Map<string, Worker>();
  const changes = createChanges(services);
  /** What a turn that was stopped still has to note about the files it changed. */
  const settling = new Map<string, Promise<unknown>>();
  // Undos that are still changing files, by chat. `prompt`, `previewRevert` and `stageRevert` wait
  // for the entry, so neither a turn nor a second undo meets half restored files.
  const undoing = new Map<string, Promise<unknown>>();
  // Set once by `close` and never taken back: from then on `accept` refuses prompts and `next`
  // starts nothing.
  let closing = false;

  const late: TurnServices['late'] = (id, noting) => {
    // A later turn may put its own promise here before this one ends. The comparison on the next
    // line therefore removes the entry only if it is still the same promise.
    settling.set(id, noting);
    void noting.catch(() => {}).then(() => settling.get(id) === noting && settling.delete(id));
  };

  for (const id of store.cutOff) {
    late(
      id,
      noteCutOffStep(services, id).catch((error: Error) => services.log(`folder state: ${error.message}`)),
    );
  }

  function get(id: string): StoredSession {
    const session = store.session(id);
    if (!session) throw gone('chat');
    return session;
  }

  // Direct helpers only; callers that need deeper ones recurse. The result is an array of its own,
  // so `remove` can delete chats while it loops over it.
  const children = (id: string) => [...store.sessions()].filter((session) => session.parentID === id);

  /** Programs that work in a folder keep it from being removed on Windows: without a chat there they have no reason to. */
  async function leave(directory: string): Promise<void> {
    // Counts the chats as the store has them now, so call it only after the chat was saved with
    // its new folder or removed.
    if (![...store.sessions()].some((session) => session.location.directory === directory)) await services.servers.rest(directory);
  }

  function isWithin(id: string) {
    return (sessionID: string) => {
      // Climbs from the given chat to its parents. With A above B above C, `isWithin(A)(C)` looks
      // at C, B, then A and says true, while `isWithin(C)(A)` ends at A's missing parent and says
      // false. A chat is within itself.
      for (let at: string | undefined = sessionID; at; at = store.session(at)?.parentID) if (at === id) return true;
      return false;
    };
  }

  function create({ directory, project, model, agent, agentSet, parentID, title }: Parameters<Chats['create']>[0]): StoredSession {
    // The name is looked up in the set the new chat will use, since the same name may be missing
    // from another set.
    if (agent && !configuration.agentsOf({ agentSet })[agent]) throw new Refusal(400, `There is no agent named "${agent}".`);
    const now = Date.now();
    const place = folder(directory);
    // A helper takes over what its parent has, and `project` is then not looked at. Otherwise
    // `project` counts only if the chat's folder passes `isPartOf`; if not, it is left out without
    // an error.
    const around = parentID ? store.session(parentID)?.around : project && isPartOf(place, project) ? resolve(project) : undefined;
    const session: StoredSession = {
      id: newId('ses'),
      title: title || `New session - ${new Date(now).toISOString()}`,
      location: { directory: place },
      ...(around && { around }),
      ...(model ? { model: { id: model, providerID: 'agentvantle' } } : {}),
      ...(agent ? { agent } : {}),
      ...(parentID ? { parentID } : {}),
      ...(agentSet && { agentSet }),
      time: { created: now, updated: now },
      usage: { input: 0, output: 0, reasoning: 0, cache: { read: 0 } },
    };
    // Saved before the event goes out, so that a listener that asks for the new chat finds it.
    store.save(session);
    services.snapshots.open(around ?? place);
    events.publish({
      type: 'session.created',
      data: { sessionID: session.id, location: session.location, model: session.model, agent: session.agent, parentID, title: session.title },
    });
    return session;
  }

  function start(id: string, summaryOnly: boolean, stopped = false): Worker {
    const worker: Worker = {
      controller: new AbortController(),
      reason: 'user',
      summaryOnly,
      summaryWanted: false,
      done: Promise.resolve({ type: 'succeeded' }),
    };
    // Each call of a step listens; there may be any number of them.
    setMaxListeners(0, worker.controller.signal);
    // Must come before the work begins: an async function runs at once up to its first await, and
    // a turn that fails that early already deletes its entry there. Set afterwards, the entry
    // would stay and the chat would look busy for good.
    workers.set(id, worker);
    // A turn can begin already stopped, when the summary before it was interrupted and that stop
    // is handed on.
    if (stopped) worker.controller.abort();
    worker.done = summaryOnly ? writeSummary(id, worker) : work(id, worker);
    return worker;
  }

  /** Begins what waits, if nothing runs: called whenever a message came in or something ended. */
  function next(id: string, stopped = false): Worker | undefined {
    // Safe to call at any time: a running worker is simply returned. The chat is looked up before
    // its log because it may have been removed while its last work was ending. This is the one
    // place that starts a turn, and only when something waits.
    return workers.get(id) ?? (!closing && store.session(id) && store.log(id).waiting.length ? start(id, false, stopped) : undefined);
  }

  const begin: TurnServices['begin'] = (id, { message, agentSet }) => {
    // Moves the message from the waiting ones into the history. `work` does this for the first
    // message, and `runTurn` is handed the same function for those that follow.
    store.log(id).take(message.id);
    if (message.question) ask(store.log(id), { ...message, question: message.question });
    const session = get(id);
    // Undefined keeps the set in use, null goes back to the agents of the document, a name
    // switches to that set. A chat without a set that gets null compares null with null, so
    // nothing is saved.
    if (agentSet !== undefined && agentSet !== (session.agentSet ?? null)) store.save({ ...session, agentSet: agentSet ?? undefined });
  };

  async function writeSummary(id: string, worker: Worker): Promise<Outcome> {
    // Let the caller have its answer first.
    await Promise.resolve();
    // A failed or stopped summary is only logged: the chat stays usable and what waits still gets
    // its turn.
    await services.summarise(get(id), store.log(id), 'manual', worker.controller.signal).catch((error) => services.log(`summary: ${(error as Error).message}`));
    // Has to happen before `next`, which would otherwise find this worker and return it instead of
    // starting the waiting prompt.
    workers.delete(id);
    next(id, worker.controller.signal.aborted);
    return { type: 'succeeded' };
  }

  /** One turn: from the oldest waiting message to its end frame, sent when everything is stored. */
  async function work(id: string, worker: Worker): Promise<Outcome> {
    const { signal } = worker.controller;
    const log = store.log(id);
    const at = { sessionID: id };
    let outcome: Outcome = { type: 'succeeded' };
    let ending: Parameters<typeof events.publish>[0] = { type: 'session.execution.succeeded', data: at };
    // For writes that must not keep the turn from ending. A failure is logged and gives undefined,
    // which the tests of `isUnseen` below treat like false, so the end is then still marked in the
    // history.
    const attempt = <T>(write: () => T): T | undefined => {
      try {
        return write();
      } catch (error) {
        services.log(`store: ${(error as Error).message}`);
        return undefined;
      }
    };

    // Exists because `next` has just seen a waiting message and nothing was awaited since.
    // Starting a turn by another way would break this.
    const first = log.waiting[0]!;
    const { shells } = services.native;
    // The mark between commands of earlier turns and those of this one. It is handed to
    // `shells.stop` if the turn is interrupted.
    const startedBefore = shells.started;
    events.publish({ type: 'session.execution.started', data: at });
    try {
      store.working(id, true);
      const session = get(id);
      // The staged undo reaches to the end of the history. The new prompt must come in after it,
      // or it would be put aside together with the undone messages.
      if (session.revert) commitRevert(id);
      begin(id, first);
      // Reads the chat again instead of using `session`: committing the undo and `begin` may both
      // have saved it, and the older copy would bring back the undo mark or the former set of
      // agents.
      store.save({ ...get(id), time: { ...session.time, updated: Date.now() } });
      // Reading the wish also clears it, so one call of `compact` does not lead to two summaries.
      const summaryWanted = () => {
        const wanted = worker.summaryWanted;
        worker.summaryWanted = false;
        return wanted;
      };
      await runTurn({ ...services, runHelper, late, begin }, id, summaryWanted, signal);
      attempt(() => settle(log));
    } catch (cause) {
      const now = { created: Date.now() };
      // Left waiting, it would start the same failing turn again at once.
      if (log.waiting.includes(first)) attempt(() => log.take(first.message.id));
      const isUnseen = attempt(() => breakOff(log));
      // The signal decides, not the error: whatever was thrown after a stop counts as interrupted.
      if (signal.aborted) {
        outcome = { type: 'interrupted' };
        ending = { type: 'session.execution.interrupted', data: { ...at, reason: worker.reason } };
        // Notes for the stopped work must not start it again; prompts of their own come next.
        for (const { message, delivery } of log.waiting) if (delivery === 'steer') attempt(() => log.take(message.id));
        // Only a stop by the person is marked as such. Reasons such as 'parent', 'deleted' or
        // 'shutdown' leave the field out, as spreading false adds nothing.
        const stopped = worker.reason === 'user' && { kept: { stopped: true as const } };
        // A message that came in meanwhile has no answer yet.
        if (!isUnseen || log.messages.at(-1)?.type === 'user')
          attempt(() => log.put({ id: newId('msg'), type: 'idle', outcome: 'interrupted', time: now, ...stopped }));
      } else {
        const error = asError(cause);
        services.log(`turn failed: ${error.type}: ${error.message}`);
        outcome = { type: 'failed', message: error.message };
        ending = { type: 'session.execution.failed', data: { ...at, error } };
        if (!isUnseen) attempt(() => log.put({ id: newId('msg'), type: 'idle', outcome: 'failed', error, time: now }));
      }
    }
    if (signal.aborted) {
      // A server from an earlier turn goes on: the person may be using it.
      const family = [...store.sessions()].map((session) => session.id).filter(isWithin(id));
      const stopping = family.map((each) => shells.stop(each, startedBefore).catch((error: Error) => services.log(`stopping commands: ${error.message}`)));
      // The chat stays busy until its commands are stopped and its direct helpers have ended, so
      // no new turn starts among their last changes.
      await Promise.all([...stopping, ...children(id).map((child) => workers.get(child.id)?.done)]);
    }
    workers.delete(id);
    // A step counts as working until its changes are noted: should the engine end before, the next start sees to it.
    const rest = () => attempt(() => !workers.has(id) && store.working(id, false));
    // The notes may take longer than the start of the next turn. `rest` then finds a new worker
    // and leaves the mark alone, because it now belongs to that turn.
    if (settling.has(id)) void settling.get(id)!.then(rest, rest);
    else rest();
    events.publish(ending);
    // A summary still wanted goes before waiting prompts; `writeSummary` calls `next` when it is
    // done, so they are not lost.
    if (worker.summaryWanted && !closing) start(id, true);
    else next(id);
    return outcome;
  }

  const runHelper: TurnServices['runHelper'] = async (parent, { agent, description, prompt }, signal) => {
    const definition = configuration.agentsOf(parent)[agent];
    if (!definition) throw new ToolError(`There is no helper named "${agent}".`, 'unknown_helper');
    // The agent's own model comes first, then the one the parent chat has in the store at this
    // moment.
    const model = definition.model?.model ?? store.session(parent.id)?.model?.id;
    const helper = create({ directory: parent.location.directory, model, agent, agentSet: parent.agentSet, parentID: parent.id, title: description });
    // A listener added to an already aborted signal is never called, so an earlier stop has to be
    // noticed here, before the helper gets any work.
    signal.throwIfAborted();
    accept(helper.id, { text: prompt, files: [] }, { delivery: 'queue' });
    const stop = () => void interrupt(helper.id, 'parent');
    signal.addEventListener('abort', stop, { once: true });
    try {
      // `accept` has started the worker by now, without waiting for anything. If none is there,
      // the helper counts as interrupted.
      const outcome = (await workers.get(helper.id)?.done) ?? { type: 'interrupted' as const };
      if (outcome.type === 'failed') throw new ToolError(`The helper failed: ${outcome.message}`, 'helper_failed');
      if (outcome.type === 'interrupted') throw new ToolError('The helper was stopped before it finished.', 'interrupted');
      const texts = store.log(helper.id).messages.map((message) => (message.type === 'assistant' ? textOf(message) : ''));
      // The report is the last answer that has text: from "Looking", "", "Done", "" it takes
      // "Done".
      return texts.findLast(Boolean) || 'The helper finished without a report.';
    } finally {
      // The parent's signal can outlive many helpers, so each one takes its listener away again.
      signal.removeEventListener('abort', stop);
    }
  };

  function accept(
    id: string,
    { text, files, question }: { text: string; files: KeptFile[]; question?: ReplyWords },
    { delivery, agentSet }: Omit<Waiting, 'message'>,
  ): UserMessage {
    if (closing) throw new Refusal(503, 'The assistant is stopping.', 'stopping');
    const message: UserMessage = {
      id: newId('msg'),
      type: 'user',
      text,
      ...(question && { question: { ...question, about: [] } }),
      ...(files.length ? { files: files.map(({ name, mime, path }) => ({ name, mime, ...(path && { uri: `file://${path}` }) })), kept: { files } } : {}),
      time: { created: Date.now() },
    };
    // After Stop a new message is new work, even while the old turn is still ending.
    const running = workers.get(id);
    // A question is about the last answer, so it is refused if a turn runs or a prompt waits. A
    // summary being written does not stand in its way.
    if (question && ((running && !running.summaryOnly) || store.log(id).waiting.length)) throw new Refusal(409, 'The chat works on something else.', 'busy');
    // 'steer' is kept if a live worker can take the message in or if nothing runs. Behind a
    // stopped worker it becomes 'queue', because the ending turn moves leftover 'steer' messages
    // into the history without an answer.
    const joins = delivery === 'steer' && running && !running.controller.signal.aborted;
    store.log(id).wait({ message, delivery: joins || !running ? delivery : 'queue', ...(agentSet !== undefined && { agentSet }) });
    next(id);
    return message;
  }

  async function interrupt(id: string, reason = 'user'): Promise<void> {
    get(id);
    const worker = workers.get(id);
    // Every call runs up to its await at once, so all helpers below are aborted before this
    // function first waits.
    const helpers = children(id).map((child) => interrupt(child.id, 'parent'));
    if (worker && !worker.controller.signal.aborted) {
      // The first reason stands: a chat stopped by the person and then caught by a shutdown still
      // reports 'user'.
      worker.reason = reason;
      worker.controller.abort();
    }
    await Promise.all([worker?.done, ...helpers]);
  }

  function idle(id: string) {
    if (workers.has(id)) throw new Refusal(409, 'The chat is working. Stop it first.', 'busy');
  }

  // Does not check whether the chat is busy, because `work` calls it while its own worker is
  // registered. Calls from outside go through the method of the same name, which does.
  function commitRevert(id: string) {
    // Taking these three fields out is what ends the staged undo: the rest is saved as the chat
    // below, even if the message is no longer in the history.
    const { revert, putBack, removed, ...session } = get(id);
    if (!revert) throw new Refusal(400, 'There is nothing to undo.');
    const log = store.log(id);
    const target = log.messages.find((message) => message.id === revert.messageID);
    if (target) {
      // For an ordinary message everything from it to the end is put aside. For a stretch undone
      // earlier, `versionsAt` says which messages stand in its place now, and these change places
      // with it.
      const since = target.type === 'undone' ? versionsAt(log.messages, target.id).present : log.messages.slice(log.messages.indexOf(target));
      const first = since.find((message) => message.type === 'user' && !isNote(message.text));
      const aside: UndoneMessage = {
        id: newId('msg'),
        type: 'undone',
        text: first?.type === 'user' ? ownWords(first.text).slice(0, LONGEST_TITLE) : '',
        since: since[0]?.time.created ?? Date.now(),
        time: { created: Date.now() },
        ...(removed && { removed }),
        ...(putBack && { kept: { putBack } }),
      };
      if (target.type === 'undone') log.back(target.id, aside);
      else log.cut(target.id, aside);
    }
    // Comes after the history was changed: if that throws, the chat keeps its undo mark and the
    // undo can be committed again.
    store.save(session);
    events.publish({ type: 'session.revert.committed', data: { sessionID: id } });
  }

  function target(id: string, messageID: string) {
    get(id);
    // Happens before the search, so a message that was still waiting can itself be the one to go
    // back to. While the chat works, its waiting messages are left alone.
    const log = store.log(id);
    // What still waits after an orderly stop came last: an undo takes it along.
    if (!workers.has(id)) for (const { message } of log.waiting) log.take(message.id);
    if (!log.messages.some(({ id, type }) => id === messageID && (type === 'user' || type === 'undone'))) throw gone('message');
  }

  // What the end of the last engine left of an undo: it counts if the chat had noted it.
  const noted = new Set([...store.sessions()].flatMap(({ id, revert }) => (revert ? id : [])));
  services.snapshots.mend((id) => noted.has(id));
  // Goes by the ids gathered above, since each commit clears the mark they were found by.
  for (const id of noted) {
    try {
      commitRevert(id);
    } catch (error) {
      services.log(`undo: ${(error as Error).message}`); // the chat stays as it is, and the others open
    }
  }

  return {
    create,
    get,
    isWithin,
    interrupt,
    change(id, fields) {
      if (fields.agent && !configuration.agentsOf(get(id))[fields.agent]) throw new Refusal(400, `There is no agent named "${fields.agent}".`);
      // Given fields replace the old ones whole, `permissions` included, for which no event is
      // sent.
      const session = { ...get(id), ...fields };
      store.save(session);
      const at = { sessionID: id };
      if (fields.title !== undefined) events.publish({ type: 'session.renamed', data: { ...at, title: fields.title } });
      if (fields.model) events.publish({ type: 'session.model.selected', data: { ...at, model: { id: fields.model.id } } });
      if (fields.agent) events.publish({ type: 'session.agent.selected', data: { ...at, agent: fields.agent } });
      return session;
    },
    async move(id, directory) {
      const location = { directory: folder(directory) };
      const former = get(id);
      const place = { location, around: aroundMoved(former, location.directory) };
      // If this fails, the chat still moves; the error is only logged.
      await changes.follow({ ...former, ...place }).catch((error: Error) => services.log(`undo: ${error.message}`));
      // Read again because the chat may have changed during the wait; `former` would undo that
      // change.
      const session = { ...get(id), ...place };
      store.save(session);
      void leave(former.location.directory);
      return session;
    },
    async remove(id) {
      await interrupt(id, 'deleted');
      // Prompts that waited behind the turn go with the chat.
      for (const { message } of store.log(id).waiting) store.log(id).take(message.id);
      // Helpers go first, each with its own helpers, so no chat is left pointing to a removed
      // parent.
      for (const child of children(id)) await this.remove(child.id);
      // A summary asked for during the turn may have begun after it.
      workers.get(id)?.controller.abort();
      await workers.get(id)?.done;
      // The waits above leave time for another call to remove the same chat. The one that comes
      // second ends here and sends no second event.
      const session = store.session(id);
      if (!session) return;
      await services.native.shells.stop(id);
      settling.delete(id);
      store.remove(id);
      await leave(session.location.directory);
      await services.native.forget(id).catch((error: Error) => services.log(`kept output: ${error.message}`));
      events.publish({ type: 'session.deleted', data: { sessionID: id } });
    },
    async prompt(id, { text, files = [], delivery = 'steer', agentSet, question }) {
      const { around, location } = get(id);
      services.snapshots.open(around ?? location.directory);
      if (agentSet && !configuration.agentSets.has(agentSet)) throw new Refusal(400, `There is no set of agents named "${agentSet}".`);
      const kept = await Promise.all(files.map((file) => readAttachment(file, (bytes) => store.keepFile(id, bytes))));
      // Work must not begin on files that are just being put back.
      await undoing.get(id)?.catch(() => {});
      // Reading files and waiting for an undo take time, in which the chat may have been removed;
      // this throws if so.
      get(id);
      return accept(id, { text, files: kept, question }, { delivery, agentSet });
    },
    compact(id) {
      get(id);
      const worker = workers.get(id);
      // Returns without waiting for the summary. If one is already being written, a further call
      // changes nothing.
      if (!worker) start(id, true);
      else if (!worker.summaryOnly) worker.summaryWanted = true;
    },
    active: () => [...workers].filter(([id, worker]) => !worker.summaryOnly || store.log(id).waiting.length > 0).map(([id]) => id),
    async diff(id, withPatches) {
      get(id);
      // Files changed by a stopped turn may still be being noted; without the wait they could be
      // missing from the answer.
      await settling.get(id);
      return changes.diff(id, withPatches);
    },
    async previewRevert(id, messageID) {
      await undoing.get(id)?.catch(() => {});
      // Even a preview moves prompts left waiting in an idle chat into the history, so that it
      // counts what the undo itself would take along.
      target(id, messageID);
      await settling.get(id);
      return changes.preview(id, messageID);
    },
    async stageRevert(id, messageID, choice = {}) {
      await undoing.get(id)?.catch(() => {});
      idle(id);
      // An undo staged before is committed first, and the message is then looked for in the
      // history which that leaves.
      if (get(id).revert) commitRevert(id);
      target(id, messageID);
      const restoring = (async () => {
        await settling.get(id);
        // The mark is saved from within the undo, on the chat as it is then, together with what is
        // needed to commit or reverse it.
        return changes.undo(id, messageID, choice, (putBack, removed) => store.save({ ...get(id), revert: { messageID }, putBack, removed }));
      })();
      // Nothing is awaited between the busy check and this line, so a prompt either finds the chat
      // working or finds this entry and waits.
      undoing.set(id, restoring);
      try {
        // The await matters: without it the entry would be deleted while files are still being put
        // back.
        return await restoring;
      } finally {
        undoing.delete(id);
      }
    },
    commitRevert(id) {
      idle(id);
      commitRevert(id);
    },
    async close() {
      // Set before the turns are stopped, since each ending turn calls `next` and would otherwise
      // begin the following prompt.
      closing = true;
      await Promise.all([...workers.keys()].map((id) => interrupt(id, 'shutdown')));
      // Read only after the turns have ended, because a stopped turn may add its notes while
      // ending.
      await Promise.allSettled(settling.values());
    },
  };
}

/** Marks the turns that a killed process left open, so that no chat claims to be working still. */
export function markCutOff({ store, log: report }: Pick<TurnServices, 'store' | 'log'>): void {
  // What a full disk refuses still holds in memory: it must not keep the engine from starting.
  const attempt = <T>(write: () => T): T | undefined => {
    try {
      return write();
    } catch (error) {
      report(`store: ${(error as Error).message}`);
      return undefined;
    }
  };
  for (const id of store.cutOff) attempt(() => close(id));

  function close(id: string): void {
    const log = store.log(id);
    const now = Date.now();
    const error = { type: 'interrupted', message: 'The assistant stopped before this step finished.' };
    for (const message of log.messages) {
      if (message.type !== 'assistant' || message.time.completed) continue;
      message.content.forEach((part, index) => {
        // Calls that finished or failed keep their result; those in any other state become errors,
        // so none looks as if it were still running.
        if (part.type !== 'tool' || part.state.status === 'completed' || part.state.status === 'error') return;
        const ended = { ...part, state: { ...part.state, status: 'error' as const, error }, time: { ...part.time, completed: now } };
        attempt(() => log.setPart(message.id, index, ended));
      });
      attempt(() => log.update(message.id, { finish: 'interrupted', time: { ...message.time, completed: now } }));
    }
    const isUnseen = attempt(() => breakOff(log));
    // No mark is added if `breakOff` reports the turn as unseen and nothing waits, or if the
    // history already ends with one. With one prompt waiting it is added, and before that prompt
    // is taken in below, so the prompt stands after the break.
    if ((!isUnseen || log.waiting.length > 0) && log.messages.at(-1)?.type !== 'idle')
      attempt(() => log.put({ id: newId('msg'), type: 'idle', outcome: 'interrupted', error, time: { created: now } }));
    // Nobody works them off any more: in the history the next answer sees them, and an undo takes them along.
    for (const { message } of log.waiting) attempt(() => log.take(message.id));
    // Comes last: if the process ends before this, the chat still counts as working and the next
    // start goes through it again.
    attempt(() => store.working(id, false));
  }
}
