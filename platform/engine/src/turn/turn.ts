/** One turn of a chat: asks the model, runs its tools, and goes on until it has nothing more to do. */

import { setTimeout as wait } from 'node:timers/promises';
import { HOST_ERRORS } from '@agent-vantle/contract/product';
import type { WireTokens } from '@agent-vantle/contract/wire';
import { lookIn } from '@agent-vantle/shell-words';
import { type Configuration, helpersOf, type Model } from '../configuration';
import type { EventStream } from '../events';
import type { ModelClient, ModelEnd } from '../model/client';
import { ModelFailure } from '../model/failure';
import { hasPictures, isNote, type ModelMessage, modelMessages, openQuestion, resultText, roughTokens, sinceSummary, textOf } from '../model/messages';
import { isOffered } from '../permissions';
import type { Requests } from '../requests';
import type { ChatLog } from '../store/chat-log';
import type { StoredSession, Waiting } from '../store/records';
import type { Store } from '../store/store';
import type { McpHub, NativeTools, Snapshots, Tool } from '../tool';
import { targetsOf } from '../tools/command-words';
import { type Answer, createAnswer } from './answer';
import type { Authority } from './authority';
import { createCallRunner, type RunHelper } from './calls';
import { type CallState, type StepChanges, watchStep } from './changes';
import { asError } from './errors';
import { INTERRUPTED, orInterrupted } from './interruption';
import { describedTools } from './later-tools';
import { settle } from './question';
import { environmentNote } from './surroundings';

export interface TurnServices {
  store: Store;
  events: EventStream;
  configuration: Configuration;
  model: ModelClient;
  native: NativeTools;
  servers: McpHub;
  snapshots: Snapshots;
  requests: Requests;
  authority: Authority;
  summarise(session: StoredSession, log: ChatLog, reason: string, signal: AbortSignal): Promise<void>;
  runHelper: RunHelper;
  /** Moves a waiting message into the history; from there on the chat works with the agents that it names. */
  begin(sessionID: string, waiting: Waiting): void;
  /** Hears of notes on a step's changes that will come only after the turn's end. */
  late(sessionID: string, noting: Promise<unknown>): void;
  log(message: string): void;
  /** First wait before a failed model call is tried again, in ms. */
  retryDelay: number;
}

const TRIES = 6;
const LONGEST_WAIT = 60_000;
/** How often in a row a model is asked to finish an answer that was cut off or empty. */
const REMINDERS = 2;
/** Most characters of one text when even the summary did not make the conversation fit. */
const TIGHT = 10_000;
/** How long an interrupted turn waits to learn which files its last step changed: on a slow disk, that is told later. */
const LATE_CHANGES = 2000;
/** Tools that leave the folder as it is; everything else may change it. */
const LOOKING = new Set(['read', 'glob', 'grep', 'list', 'skill', 'question', 'more_tools']);

/** They end a job: what is said along with them is the answer. */
const CLOSING = /(?:^|_)(?:deliverables|todo_update)$/;

const LAST_STEP = 'This is the last step of this run: no more tools can be used. Say what is done, what you found and what remains open.';

const size = (tokens: WireTokens) => tokens.input + tokens.cache.read + tokens.output;

/** Works on one prompt until the agent has nothing more to do. Throws when it fails or is interrupted. */
export async function runTurn(services: TurnServices, sessionID: string, summaryWanted: () => boolean, signal: AbortSignal): Promise<void> {
  const { store, events, configuration } = services;
  const log = store.log(sessionID);
  const runner = createCallRunner(services);
  let mayShorten = configuration.raw.compaction?.auto !== false;
  /** What was done since the last answer to make the conversation fit. */
  let overflow: 'none' | 'summarised' | 'cut' = 'none';
  let showsPictures = true;
  let reminders = 0;

  const current = () => {
    const session = store.session(sessionID)!;
    const agents = configuration.agentsOf(session);
    const agent = session.agent && agents[session.agent] ? session.agent : configuration.defaultAgent;
    const definition = agents[agent] ?? {};
    return { session, agents, agent, definition, model: configuration.model(definition.model?.model ?? session.model?.id ?? configuration.defaultModel) };
  };

  const otherFolders = () => [...store.sessions()].filter((each) => !each.parentID).map(({ location }) => location.directory);

  /** Messages that steer the work come in between two steps. */
  function joinSteering() {
    for (const waiting of log.waiting) {
      if (waiting.delivery !== 'steer') continue;
      if (!isNote(waiting.message.text)) settle(log);
      services.begin(sessionID, waiting);
    }
  }

  /** The last step's size, with what its tools and the person have added since. */
  const isFull = (model: Model) => {
    const index = log.messages.findLastIndex((each) => each.type === 'compaction' || (each.type === 'assistant' && each.tokens));
    const last = log.messages[index];
    if (last?.type !== 'assistant') return false;
    const results = last.content.flatMap((part) => (part.type === 'tool' ? resultText(part) : []));
    const since = log.messages.slice(index + 1).flatMap((each) => (each.type === 'user' ? each.text : []));
    const added = roughTokens([...results, ...since].map((content) => ({ role: 'user', content })));
    return size(last.tokens!) + added > model.context - model.output;
  };

  async function summarise(reason: string) {
    await services.summarise(current().session, log, reason, signal);
  }

  for (let step = 1; ; step++) {
    signal.throwIfAborted();
    joinSteering();
    if (summaryWanted()) await summarise('manual').catch(() => signal.throwIfAborted());
    if (mayShorten && isFull(current().model)) {
      await summarise('auto').catch(() => {
        signal.throwIfAborted();
        // The model may still take it; when it does not, the step says so.
        mayShorten = false;
      });
    }

    const last = step >= (current().definition.steps ?? Number.POSITIVE_INFINITY);
    const goesOn = await takeStep(last);
    if (!goesOn && !log.waiting.some(({ delivery }) => delivery === 'steer')) return;
  }

  /** One answer of the model and the tools it calls; true when the model wants to see their results. */
  async function takeStep(last: boolean): Promise<boolean> {
    /** What the person has of an attempt that broke off; it stays until a later one has words of its own. */
    let half: string | undefined;
    const dropHalf = () => {
      if (half) log.drop(half);
      half = undefined;
    };
    for (let attempt = 1; ; attempt++) {
      const { session, agents, agent, definition, model } = current();
      const rules = services.authority.rules(session, agent);
      const { directory } = session.location;
      const user = { helpers: helpersOf(agents), allows: services.authority.mayEver.bind(null, session, agent) };
      const known = await orInterrupted(Promise.all([services.native.for(user), services.servers.tools(directory)]), signal);
      const tools = new Map<string, Tool>();
      // A service refuses a request that has two tools of one name.
      for (const tool of known.flat()) if (isOffered(rules, tool.action) && !tools.has(tool.name)) tools.set(tool.name, tool);
      // Who may not ask for more has all of them from the start.
      const { later_tools: groups } = configuration.raw;
      const described = groups && isOffered(rules, 'more_tools') ? describedTools([...tools.values()], groups, log.messages) : [...tools.values()];
      for (const tool of described) tools.set(tool.name, tool);
      signal.throwIfAborted();

      const messages = modelMessages(
        [definition.system, environmentNote(session, otherFolders())].filter(Boolean).join('\n\n'),
        log.messages.filter(({ id }) => id !== half),
        {
          model,
          pictures: showsPictures,
          longest: overflow === 'cut' ? TIGHT : undefined,
          read: (name) => store.readFile(sessionID, name),
        },
      );
      if (last) messages.push({ role: 'user', content: LAST_STEP });
      const used = new Set(
        log.messages.flatMap((message) => (message.type === 'assistant' ? message.content.flatMap((part) => (part.type === 'tool' ? part.id : [])) : [])),
      );
      const standing = openQuestion(log.messages) && 'withheld';
      const before = log.messages.findLast(({ id }) => id !== half);
      const wasCut = before?.type === 'assistant' && before.finish === 'length' && !before.content.some(({ type }) => type === 'tool');
      // One that was cut off while the model still thought has no words to go on with.
      const continues = wasCut && (textOf(before) !== '' || before.continues === true);
      const answer = createAnswer({ log, events, sessionID, model: model.id, agent, standing, continues, tools, isTaken: (id) => used.has(id) });
      const changes = watchStep(services, session);
      const listener = {
        text(delta: string) {
          dropHalf();
          answer.text(delta);
        },
        reasoning: answer.reasoning,
        call(number: number, piece: Parameters<Answer['call']>[1]) {
          dropHalf();
          answer.call(number, piece);
          // The folder's state is taken while the model still writes the call's input.
          if (piece.name && !LOOKING.has(piece.name)) changes.prepare();
        },
      };

      let end: ModelEnd;
      try {
        end = await services.model.stream(
          {
            model: model.id,
            messages,
            maxTokens: model.output,
            tools: described.map(({ name, description, parameters }) => ({ type: 'function', function: { name, description, parameters } })),
            noCalls: last,
            sessionID,
          },
          listener,
          signal,
        );
      } catch (error) {
        await abandon(answer, error, attempt, messages);
        if (answer.speaks) half = answer.id;
        else log.drop(answer.id);
        continue;
      }
      dropHalf();

      try {
        const tokens = end.tokens ?? { input: roughTokens(messages), output: 0, reasoning: 0, cache: { read: 0 } };
        return await useAnswer(answer, end.finish, tokens, changes, last);
      } catch (error) {
        answer.close(asError(error, signal));
        if (!signal.aborted) finish(answer, 'error');
        throw error;
      }
    }
  }

  /** Ends a failed attempt and waits until the next may start; throws when there is no next. */
  async function abandon(answer: Answer, cause: unknown, attempt: number, sent: readonly ModelMessage[]) {
    const error = asError(cause, signal);
    answer.close(signal.aborted ? INTERRUPTED : error);
    finish(answer, signal.aborted ? 'interrupted' : 'error');
    signal.throwIfAborted();
    events.publish({ type: 'session.step.failed', data: { sessionID, assistantMessageID: answer.id, error } });
    if (!(cause instanceof ModelFailure)) throw cause;
    if (cause.remedy === 'stop') {
      // One picture that the service cannot read would block the chat for good.
      if (!showsPictures || ![400, 415, 422].includes(error.status ?? 0) || !hasPictures(sent)) throw cause;
      showsPictures = false;
    } else if (cause.remedy === 'compact') {
      if (overflow === 'cut') throw cause;
      log.drop(answer.id);
      const canSummarise = overflow === 'none' && sinceSummary(log.messages).rest.some((each) => each.type === 'assistant');
      overflow = canSummarise ? 'summarised' : 'cut';
      if (canSummarise) {
        await summarise('overflow').catch(() => {
          signal.throwIfAborted();
          overflow = 'cut';
        });
      }
    } else {
      if (attempt >= TRIES) throw cause;
      const delay = Math.min(cause.retryAfter ?? services.retryDelay * 2 ** (attempt - 1), LONGEST_WAIT);
      events.publish({ type: 'session.retry.scheduled', data: { sessionID, attempt, at: Date.now() + delay, delay, error } });
      await wait(delay, undefined, { signal });
    }
  }

  function finish(answer: Answer, reason: string, tokens?: WireTokens) {
    const created = log.messages.findLast((each) => each.id === answer.id)?.time.created ?? Date.now();
    log.update(answer.id, { finish: reason, ...(tokens ? { tokens } : {}), time: { created, completed: Date.now() } });
  }

  async function useAnswer(answer: Answer, reason: string, tokens: WireTokens, changes: StepChanges, last: boolean): Promise<boolean> {
    overflow = 'none';
    const calls = answer.calls(reason === 'length');
    if (last) for (const call of calls) call.problem = 'No more tools could be used in this run.';
    const { session, agent } = current();
    // Commands that only look among them: what the person saves meanwhile is theirs.
    const changing = calls.filter(({ name, input }) => !LOOKING.has(name) && !(name === 'shell' && lookIn(String(input.command)) !== null));
    const mayChange = changing.length > 0;
    const writes = ({ tool, input }: (typeof changing)[number]) => tool?.action === 'edit' && typeof input.filePath === 'string';
    const written = changing.filter(writes).map(({ input }) => input.filePath as string);
    // Helpers note their own steps.
    const changesItself = (call: (typeof calls)[number]) => changing.includes(call) && call.name !== 'subagent';
    const isOpen = changing.some((call) => !writes(call) && !call.tool?.tellsFiles && changesItself(call));
    const targets = changing.flatMap(({ input }) => (typeof input.command === 'string' ? targetsOf(input.command) : []));
    const record = async () => {
      // Should the engine be killed now, this is what an undo goes back to.
      const begun = changes.begin(written, isOpen, targets).then((kept) => log.update(answer.id, { kept }));
      await orInterrupted(begun, signal).catch((error: Error) => {
        services.log(`folder record: ${error.message}`);
        log.update(answer.id, { kept: { unrecorded: true } });
      });
    };
    const recorded = mayChange ? record() : Promise.resolve();
    let hasRun = false;
    const waiting = new Set<string>();
    const follow = async (call: (typeof calls)[number], state: CallState) => {
      await recorded;
      // Meanwhile the person may have saved the file, or a command moved it here: a change would leave nothing of how it was.
      const hasWaited = waiting.delete(call.id);
      if (state === 'waits') waiting.add(call.id);
      const isNext = (hasRun || hasWaited) && state === 'works' && (writes(call) || call.tool?.tellsFiles === true);
      hasRun = !isNext && (hasRun || (state === 'over' && !LOOKING.has(call.name) && !writes(call)));
      const working = !changesItself(call) ? 'over' : call.tool?.tellsFiles ? 'tells' : 'works';
      const kept = await changes.follow(call.id, state === 'works' ? working : state, isNext);
      if (kept) log.update(answer.id, { kept });
    };
    if (calls.length) await runner.run(calls, session, agent, answer, signal, { follow, wrote: changes.wrote, uses: changes.uses });
    await recorded;

    finish(answer, signal.aborted ? 'interrupted' : reason, tokens);
    addUsage(tokens);
    const files = mayChange ? await noteChanges(answer, changes) : [];
    events.publish({ type: 'session.step.ended', data: { sessionID, assistantMessageID: answer.id, ...(files.length ? { files } : {}) } });
    events.publish({ type: 'session.usage.updated', data: { sessionID, tokens: store.session(sessionID)!.usage } });
    signal.throwIfAborted();

    if (calls.length && !last) {
      reminders = 0;
      return true;
    }
    if (!answer.speaks && hasReported()) return false;
    if ((!answer.speaks || reason === 'length') && reminders++ < REMINDERS) return true;
    if (!answer.speaks) throw new ModelFailure({ type: 'empty_answer', message: 'The model gave no answer. Send your message again to carry on.' }, 'stop');
    // What a helper has written serves the chat that it works for as it is.
    if (reason === 'length' && !last && !store.session(sessionID)!.parentID)
      throw new ModelFailure({ type: 'answer_too_long', message: HOST_ERRORS.tooLong }, 'stop');
    return false;
  }

  /** Whether the turn's result was told already, in a step that only handed it over. */
  function hasReported(): boolean {
    for (const message of log.messages.toReversed()) {
      if (message.type !== 'assistant') return false;
      const calls = message.content.filter((part) => part.type === 'tool');
      if (!calls.every(({ name, state }) => CLOSING.test(name) && state.status === 'completed')) return false;
      if (textOf(message)) return true;
    }
    return false;
  }

  function addUsage(tokens: WireTokens) {
    const session = store.session(sessionID)!;
    const { usage } = session;
    store.save({
      ...session,
      usage: {
        input: usage.input + tokens.input,
        output: usage.output + tokens.output,
        reasoning: usage.reasoning + tokens.reasoning,
        cache: { read: usage.cache.read + tokens.cache.read },
      },
      time: { ...session.time, updated: Date.now() },
    });
  }

  async function noteChanges(answer: Answer, changes: StepChanges): Promise<string[]> {
    const noting = changes.end().then(
      (result) => {
        if (result) log.update(answer.id, { kept: result.kept, ...(result.files.length ? { snapshot: { files: result.files } } : {}) });
        return result?.files ?? [];
      },
      (error: Error) => {
        services.log(`folder record: ${error.message}`);
        log.update(answer.id, { kept: { unrecorded: true } });
        return [];
      },
    );
    if (!signal.aborted) return noting;
    services.late(sessionID, noting);
    return Promise.race([noting, wait(LATE_CHANGES, [] as string[])]);
  }
}
