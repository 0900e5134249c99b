/** Everything that the application can ask the engine for. */
import { resolve } from 'node:path';
import type { PermissionMap, WireAgent, WireMcpServer, WireSession } from '@agent-vantle/contract/wire';
import type { Prompt } from '../chats';
import { completeAgents } from '../configuration';
import type { Engine } from '../engine';
import { isRule, rulesFromMap } from '../permissions';
import { gone, Refusal } from '../refusal';
import { wireMessage, wireSession } from '../store/records';
import type { Answered } from '../tool';
import type { UndoChoice } from '../turn/changes';
import { type Body, oneOf, optionalText, type Route, record, text } from './http';
import { pageOf, rowLimit } from './paging';
import type { Tickets } from './sockets';

const PROMPT_LIMIT = 400_000;
/** The build writes the release tag in here. */
const ENGINE_VERSION = (process.env.ENGINE_TAG ?? 'development').replace(/^v/, '');

function modelId(body: Body): string {
  return text(record(body, 'model'), 'id', 200);
}

const wordsFrom = (words: Body) => ({ unchanged: text(words, 'unchanged', 100), anew: text(words, 'anew', 100) });

/**
 * Checks each field of a message and builds the prompt from the known ones alone. Optional fields
 * that were left out stay absent instead of being set to undefined, and `agentSet` may be null,
 * which is kept distinct from missing.
 */
function promptFrom(body: Body): Prompt {
  const { files } = body;
  if (files !== undefined && !Array.isArray(files)) throw new Refusal(400, '"files" must be a list.');
  const prompt: Prompt = {
    text: text(body, 'text', PROMPT_LIMIT),
    files: (files as unknown[] | undefined)?.map((file) => {
      if (!file || typeof file !== 'object') throw new Refusal(400, 'Each file must be an object.');
      // An address may carry the whole file as data, so it has no limit of its own; the limit on
      // the body still bounds it.
      return { uri: text(file as Body, 'uri', Number.POSITIVE_INFINITY), name: optionalText(file as Body, 'name', 1000) };
    }),
    ...(body.delivery === undefined ? {} : { delivery: oneOf(body, 'delivery', ['queue', 'steer']) }),
    ...(body.question === undefined ? {} : { question: wordsFrom(record(body, 'question')) }),
    ...(body.agentSet === undefined ? {} : { agentSet: body.agentSet === null ? null : text(body, 'agentSet', 200) }),
  };
  // Blank text is fine as long as at least one file comes with it.
  if (!prompt.text.trim() && !prompt.files?.length) throw new Refusal(400, 'The message is empty.');
  return prompt;
}

function answersFrom(body: Body): Answered {
  const answer = record(body, 'answer');
  // A list is accepted for questions with several answers, provided that it holds texts only. An
  // empty object passes too.
  const valid = Object.values(answer).every((value) => typeof value === 'string' || (Array.isArray(value) && value.every((each) => typeof each === 'string')));
  if (!valid) throw new Refusal(400, 'Each answer must be a text or a list of texts.');
  // Only a literal true marks the answer as automatic; a missing field or the text "true" doesn't.
  return { answer: answer as Answered['answer'], automatic: body.automatic === true };
}

function serverFrom(body: Body): WireMcpServer {
  const config = record(body, 'config');
  const ok =
    config.type === 'remote'
      ? typeof config.url === 'string' && /^https?:\/\//.test(config.url)
      : config.type === 'local' && Array.isArray(config.command) && config.command.length > 0 && config.command.every((part) => typeof part === 'string');
  if (!ok) throw new Refusal(400, 'A tool server needs a "command" list or an http address.');
  return config as unknown as WireMcpServer;
}

/**
 * Files are kept as they are only on an explicit `files: false`; leaving the field out means that
 * they are undone too. `leave` falls back to an empty list when missing, while null is refused.
 */
function undoChoice({ files, leave = [] }: Body): UndoChoice {
  if (!Array.isArray(leave) || leave.some((file) => typeof file !== 'string')) throw new Refusal(400, '"leave" must be a list of files.');
  return { keep: files === false, leave };
}

/**
 * Builds the table that `findRoute` reads from top to bottom. The handlers share the engine's
 * parts taken out here; `configuration` is held as an object, so an assignment to its `rules`
 * reaches everyone else who holds it.
 */
export function createRoutes(engine: Engine, tickets: Tickets): Route[] {
  const { chats, configuration, store, requests, authority, native, servers, snapshots, terminals } = engine;

  function listSessions(query: URLSearchParams): WireSession[] {
    // Three cases: left out, sessions of every level are listed; the text `null` asks for those
    // without a parent; anything else is the id of the parent wanted.
    const parent = query.get('parentID');
    const directory = query.get('directory');
    // A missing, zero or unreadable value sets no bound. Otherwise it is the time of the last row
    // seen, and the comparison is strict, so that row isn't listed again.
    const before = Number(query.get('before')) || Number.POSITIVE_INFINITY;
    const found = [...store.sessions()].filter(
      (session) =>
        session.time.updated < before &&
        (parent === null || (parent === 'null' ? !session.parentID : session.parentID === parent)) &&
        (!directory || session.location.directory === resolve(directory)),
    );
    found.sort((a, b) => b.time.updated - a.time.updated);
    // Turned round before the cut, so the limit takes the oldest sessions. With times 10, 30 and
    // 20 and a limit of 2, the usual order gives 30 and 20, `asc` gives 10 and 20.
    if (query.get('order') === 'asc') found.reverse();
    return found.slice(0, rowLimit(query, 200)).map(wireSession);
  }

  // Settles one permission request, and after "always" also the other open ones that the new
  // memory covers.
  function decidePermission(chat: string, id: string, body: Body) {
    const decision = oneOf(body, 'decision', ['once', 'always', 'reject']);
    // The request may belong to any session that `isWithin` accepts for this chat, not just to the
    // one in the address. An id that isn't accepted ends in a 404 before anything is remembered.
    const inChat = chats.isWithin(chats.get(chat).id);
    const request = requests.decide(id, inChat, decision, optionalText(body, 'message', 100_000));
    if (decision !== 'always') return;
    // Must come before the loop, which asks `authority` again about each open request and would
    // otherwise not see this answer.
    authority.remember(request.sessionID, request.action, request.save);
    // What now needs no question any more is answered with it.
    for (const other of requests.permissions(() => true)) {
      // The list is a fresh array, so settling entries while walking it skips none. Requests of
      // all chats are looked at, and "once" answers them without adding to the memory.
      if (authority.passes(other)) requests.decide(other.id, () => true, 'once');
    }
  }

  // Turns the yes or no of a terminal call into success without content or a 404.
  const terminal = (found: boolean) => {
    if (!found) throw gone('terminal');
  };

  return [
    ['GET', '/api/health', () => ({ healthy: true, line: 'v2' })],
    ['GET', '/api/info', () => ({ version: ENGINE_VERSION })],

    [
      'PUT',
      '/api/permission',
      ({ body }) => {
        // Replaces the whole rule set. The rules follow the order of the keys in the body, and the
        // last match decides, so general patterns belong first and exceptions after them.
        configuration.rules = rulesFromMap(record(body, 'permission') as PermissionMap);
      },
    ],
    [
      'PUT',
      '/api/agent-set/*',
      ({ params: [name], body }) => {
        const agents = record(body, 'agents') as Record<string, WireAgent>;
        // A set of the same name is replaced. The agents are completed from the configuration as
        // it stands at this moment.
        configuration.agentSets.set(name!, completeAgents(configuration.raw, agents));
      },
    ],

    ['GET', '/api/session', ({ query }) => listSessions(query)],
    [
      'POST',
      '/api/session',
      ({ body, directory }) => {
        // A location in the body goes before the folder of the call and must then name a
        // directory; a project is read from there alone.
        const location = body.location === undefined ? directory : text(record(body, 'location'), 'directory');
        const project = body.location === undefined ? undefined : optionalText(record(body, 'location'), 'project');
        return wireSession(
          chats.create({ directory: location, project, model: body.model ? modelId(body) : undefined, agent: optionalText(body, 'agent', 200) }),
        );
      },
    ],
    ['GET', '/api/session/active', () => Object.fromEntries(chats.active().map((id) => [id, { type: 'busy' }]))],
    ['GET', '/api/session/*', ({ params: [id] }) => wireSession(chats.get(id!))],
    ['DELETE', '/api/session/*', ({ params: [id] }) => chats.remove(id!)],
    [
      'PATCH',
      '/api/session/*',
      ({ params: [id], body }) => {
        const title = optionalText(body, 'title');
        const { permissions } = body;
        // An empty list passes this check and the next one, as it is truthy, so it goes on as a
        // change; null is refused.
        if (permissions !== undefined && !(Array.isArray(permissions) && permissions.every(isRule)))
          throw new Refusal(400, '"permissions" must be a list of rules.');
        // A null title counts as left out and can't be the only change, whereas an empty text is
        // passed on.
        if (title === undefined && !permissions) throw new Refusal(400, 'Nothing to change: give "title" or "permissions".');
        return wireSession(chats.change(id!, { ...(title === undefined ? {} : { title }), ...(permissions ? { permissions } : {}) }));
      },
    ],
    ['POST', '/api/session/*/interrupt', ({ params: [id] }) => chats.interrupt(id!)],
    ['POST', '/api/session/*/move', async ({ params: [id], body }) => wireSession(await chats.move(id!, text(body, 'directory')))],
    ['POST', '/api/session/*/model', ({ params: [id], body }) => wireSession(chats.change(id!, { model: { id: modelId(body), providerID: 'agentvantle' } }))],
    ['POST', '/api/session/*/agent', ({ params: [id], body }) => wireSession(chats.change(id!, { agent: text(body, 'agent', 200) }))],
    ['POST', '/api/session/*/compact', ({ params: [id] }) => chats.compact(id!)],
    ['POST', '/api/session/*/prompt', async ({ params: [id], body }) => wireMessage(await chats.prompt(id!, promptFrom(body)))],
    [
      'GET',
      '/api/session/*/message',
      ({ params: [id], query }) => {
        const { id: chat, location, around } = chats.get(id!);
        snapshots.open(around ?? location.directory);
        const log = store.log(chat);
        // Waiting messages are put after the logged ones, so in the usual descending order they
        // open the first page. A cursor may name one of them as well.
        const { data, cursor } = pageOf([...log.messages, ...log.waiting.map(({ message }) => message)], query);
        // Rows are converted after paging, so the work is done for one page and not for the whole
        // log.
        return { data: data.map(wireMessage), cursor };
      },
    ],
    ['GET', '/api/session/*/diff', ({ params: [id], query }) => chats.diff(id!, query.get('patches') !== 'false')],
    ['POST', '/api/session/*/revert/preview', ({ params: [id], body }) => chats.previewRevert(id!, text(body, 'messageID'))],
    ['POST', '/api/session/*/revert/stage', ({ params: [id], body }) => chats.stageRevert(id!, text(body, 'messageID'), undoChoice(body))],
    ['POST', '/api/session/*/revert/commit', ({ params: [id] }) => chats.commitRevert(id!)],

    ['GET', '/api/session/*/permission', ({ params: [id] }) => requests.permissions(chats.isWithin(chats.get(id!).id))],
    ['POST', '/api/session/*/permission/*/reply', ({ params: [id, request], body }) => decidePermission(id!, request!, body)],
    ['GET', '/api/session/*/form', ({ params: [id] }) => requests.forms(chats.isWithin(chats.get(id!).id))],
    ['POST', '/api/session/*/form/*/reply', ({ params: [id, form], body }) => requests.answer(form!, chats.isWithin(chats.get(id!).id), answersFrom(body))],
    ['DELETE', '/api/session/*/form/*', ({ params: [id, form] }) => requests.dismiss(form!, chats.isWithin(chats.get(id!).id))],

    ['POST', '/api/folder/open', ({ body }) => snapshots.open(text(body, 'directory'))],
    ['POST', '/api/folder/leave', ({ body }) => servers.rest(text(body, 'directory'))],
    ['GET', '/api/skill', ({ directory }) => native.skills(directory)],
    ['GET', '/api/shell', ({ query, directory }) => native.shells.list(query.has('location[directory]') ? directory : undefined)],
    [
      'GET',
      '/api/shell/*/output',
      ({ params: [id], query }) => {
        // The comparison is turned round so that it also catches text that is no number: NaN fails
        // `>= 0` just as a negative value does. An empty value counts as 0.
        const number = (key: string, fallback: number) => {
          const value = Number(query.get(key) ?? fallback);
          if (!(value >= 0)) throw new Refusal(400, `"${key}" must be a number.`);
          return value;
        };
        const output = native.shells.output(id!, number('cursor', 0), number('limit', 65_536));
        if (!output) throw gone('command');
        return output;
      },
    ],

    [
      'DELETE',
      '/api/shell/*',
      async ({ params: [id] }) => {
        // The result has to be awaited before the test: a promise is truthy, and an unknown
        // command would then pass as ended.
        if (!(await native.shells.end(id!))) throw gone('command');
      },
    ],

    ['GET', '/api/pty', ({ query, directory }) => terminals.list(query.has('location[directory]') ? directory : undefined)],
    [
      'POST',
      '/api/pty',
      ({ body, directory }) => {
        const { args } = body;
        // The arguments may be left out, but a list with a single number in it is refused as a
        // whole.
        if (args !== undefined && !(Array.isArray(args) && args.every((each) => typeof each === 'string')))
          throw new Refusal(400, '"args" must be a list of texts.');
        return terminals.create({
          directory,
          cwd: optionalText(body, 'cwd'),
          title: optionalText(body, 'title'),
          command: optionalText(body, 'command'),
          args,
        });
      },
    ],
    [
      'PUT',
      '/api/pty/*',
      ({ params: [id], body }) => {
        const { cols, rows } = record(body, 'size');
        // Both sides must be whole numbers from 1 to 2000. Texts such as "80" fail, because
        // `Number.isInteger` doesn't convert.
        const valid = [cols, rows].every((each) => Number.isInteger(each) && (each as number) > 0 && (each as number) <= 2000);
        if (!valid) throw new Refusal(400, '"size" needs whole numbers "cols" and "rows".');
        terminal(terminals.resize(id!, { cols: cols as number, rows: rows as number }));
      },
    ],
    ['DELETE', '/api/pty/*', ({ params: [id] }) => terminal(terminals.remove(id!))],
    [
      'POST',
      '/api/pty/*/connect-token',
      ({ params: [id], raw }) => {
        // A browser lets a page of another origin send a header like this only after the server
        // has agreed to it in a preflight, so a plain form can't obtain a ticket.
        if (raw.headers['x-vantle-ticket'] !== '1') throw new Refusal(403, 'This call needs the header x-vantle-ticket.');
        // Looks through the terminals of all folders, and comes before the ticket is issued, so
        // that an unknown id gets a 404 and no ticket.
        terminal(terminals.list().some((each) => each.id === id));
        return { ticket: tickets.issue(id!) };
      },
    ],

    ['GET', '/api/mcp', ({ directory }) => servers.status(directory)],
    ['PUT', '/api/experimental/mcp/*', ({ params: [name], body, directory }) => servers.put(directory, name!, serverFrom(body))],
    ['DELETE', '/api/experimental/mcp/*', ({ params: [name], directory }) => servers.remove(directory, name!)],
    ['POST', '/api/experimental/mcp/*/connect', ({ params: [name], directory }) => servers.connect(directory, name!)],
    ['POST', '/api/experimental/mcp/*/disconnect', ({ params: [name], directory }) => servers.disconnect(directory, name!)],
  ];
}
