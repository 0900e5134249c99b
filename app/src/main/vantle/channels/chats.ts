/** Requests about chats: listing, sending, stopping, approvals and questions. */
import { existsSync, statSync } from 'node:fs';
import { readdir, rmdir } from 'node:fs/promises';
import { basename, isAbsolute, join, resolve } from 'node:path';
import type { ApprovalDecision, ApprovalScope, PromptRequest } from '@agent-vantle/contract';
import { type Requests, record, text } from '../../requests';
import { type ChatFiles, chatFolder } from '../files/chat-files';
import type { EngineHost } from '../host/options';
import type { SessionIndex } from '../session-index';

export interface ChatChannelsOptions {
  requests: Requests;
  host: () => EngineHost;
  index: SessionIndex;
  files: ChatFiles;
}

const id = (value: unknown) => text(value, 200);
const SCOPES: readonly ApprovalScope[] = ['tool', 'connector', 'chat', 'folder', 'site'];

export function isFolder(path: string): boolean {
  try {
    return isAbsolute(path) && statSync(path).isDirectory();
  } catch {
    // Not there, or behind a folder or drive that can't be read: either way nothing can be done in it.
    return false;
  }
}

/** An absolute folder in its plain form, or a sentence why not. */
export function folderPath(value: unknown): string {
  const path = text(value);
  if (!isAbsolute(path)) throw new Error('This is not a folder path.');
  return resolve(path);
}

function newFolder(project: string, name: string): string {
  try {
    return chatFolder(project, name);
  } catch {
    throw new Error('No folder for this chat could be made there. Choose a project folder that you may write to.');
  }
}

export function quoteOf(value: unknown): PromptRequest['quote'] {
  const { messageId, start, end } = record(value);
  const whole = (number: unknown): number is number => Number.isInteger(number) && (number as number) >= 0 && (number as number) <= 10_000_000;
  if (typeof messageId !== 'string' || !/^[A-Za-z0-9_-]{1,200}$/.test(messageId) || !whole(start) || !whole(end) || end < start) return undefined;
  return { messageId, start, end };
}

export function installChatChannels({ requests: { handleRuntime }, host, index, files }: ChatChannelsOptions): void {
  handleRuntime('vantle:sessions:list', async (options) => {
    const archived = record(options).archived === true;
    return index.decorate(await host().sessions.list()).filter((session) => Boolean(session.archived) === archived);
  });

  handleRuntime('vantle:sessions:create', async (value) => {
    const options = record(value);
    const project = text(options.directory);
    if (!isFolder(project)) throw new Error(project ? 'That folder is not there any more. Locate it to reconnect.' : 'Choose a project folder first.');
    const established = existsSync(join(project, '.git')) || existsSync(join(project, 'package.json'));
    const ownFolder = options.placement === 'new' || (options.placement !== 'same' && !established);
    // Asked for first: without an engine no folder may be made.
    const { sessions } = host();
    const directory = ownFolder ? newFolder(project, text(options.folderName, 200) || text(options.name, 200)) : project;
    const session = await sessions.create({ directory, model: text(options.model, 60) || undefined }).catch(async (error) => {
      // Goes only while it is empty.
      if (ownFolder) await rmdir(directory).catch(() => {});
      throw error;
    });
    index.upsert(session.id, { directory, project });
    index.touchFolder(project);
    return index.decorate([session])[0];
  });

  handleRuntime('vantle:sessions:messages', (chat) => host().sessions.messages(id(chat)));

  handleRuntime('vantle:sessions:prompt', (value) => {
    const prompt = record(value);
    const attached = (Array.isArray(prompt.files) ? prompt.files : [])
      .slice(0, 20)
      .map((file) => ({ path: text(record(file).path), name: text(record(file).name, 200) }))
      .filter(({ path }) => isAbsolute(path));
    // Without it the agent would answer to something else than the person asked.
    const gone = attached.find(({ path }) => !existsSync(path));
    if (gone) throw new Error(`${gone.name || basename(gone.path)} is not there any more. Remove it from the message or attach it again.`);
    for (const { path } of attached) files.rememberAttachment(path);
    const designStyle = text(prompt.designStyle, 41);
    return host().sessions.promptAsync(id(prompt.id), {
      text: text(prompt.text, 400_000),
      files: attached,
      model: text(prompt.model, 60) || undefined,
      agent: text(prompt.agent, 10) || undefined,
      mode: text(prompt.mode, 20) || undefined,
      brand: text(prompt.brand, 80) || undefined,
      designStyle: /^[a-z0-9-]{2,40}$/.test(designStyle) ? designStyle : undefined,
      now: prompt.now === true,
      acceptAll: prompt.acceptAll === true,
      quote: quoteOf(prompt.quote),
    });
  });

  handleRuntime('vantle:brands:list', async (folder) => {
    const path = text(folder);
    if (!isAbsolute(path)) return [];
    const names = await readdir(join(path, 'brands')).catch(() => []);
    return names
      .filter((name) => /^(?!_)[A-Za-z0-9_ .-]{1,76}\.json$/.test(name))
      .sort()
      .slice(0, 50);
  });

  handleRuntime('vantle:sessions:abort', (chat) => host().sessions.abort(id(chat)));
  handleRuntime('vantle:sessions:remove', async (chat) => {
    await host().sessions.remove(id(chat));
    index.remove(id(chat));
    return true;
  });
  handleRuntime('vantle:sessions:rename', (chat, title) => host().sessions.rename(id(chat), text(title, 120)));
  handleRuntime('vantle:sessions:flag', (chat, patch) => {
    const { archived, pinned } = record(patch);
    return index.upsert(id(chat), {
      ...(typeof archived === 'boolean' && { archived }),
      ...(typeof pinned === 'boolean' && { pinned }),
    });
  });
  handleRuntime('vantle:sessions:setModel', (chat, model) => host().sessions.setModel(id(chat), text(model, 60)));
  handleRuntime('vantle:sessions:setAgent', (chat, agent) => host().sessions.setAgent(id(chat), text(agent, 10)));
  handleRuntime('vantle:sessions:compact', (chat) => host().sessions.compact(id(chat)));
  handleRuntime('vantle:topic:check', (check) => {
    const { title, recent, request } = record(check);
    return host().topicCheck({ title: text(title), recent: Array.isArray(recent) ? recent.map((entry) => text(entry)) : [], request: text(request) });
  });
  handleRuntime('vantle:voice', (step, body) => host().voice(text(step, 20), record(body)));
  handleRuntime('vantle:sessions:diff', (chat) => host().sessions.diff(id(chat)));
  handleRuntime('vantle:sessions:undo', (chat, messageId) => host().sessions.undo(id(chat), { messageId: id(messageId) }));
  handleRuntime('vantle:sessions:todos', (chat) => host().sessions.todos(id(chat)));
  handleRuntime('vantle:sessions:move', async (chat, folder) => {
    const directory = folderPath(folder);
    await host().sessions.move(id(chat), directory);
    // Its former project may be gone: that is why people move a chat.
    index.upsert(id(chat), { directory, project: directory });
  });
  handleRuntime('vantle:run:output', (chat, command) => host().sessions.runOutput(id(chat), text(command, 20_000)));

  handleRuntime('vantle:approvals:list', (chat) => host().approvals.list(id(chat)));
  handleRuntime('vantle:approvals:reply', (chat, request, decision, message, scope) =>
    host().approvals.reply(
      id(chat),
      id(request),
      text(decision, 10) as ApprovalDecision,
      typeof message === 'string' ? text(message, 2500) : undefined,
      SCOPES.find((known) => known === scope),
    ),
  );
  handleRuntime('vantle:approvals:acceptAll', (chat, on) => host().approvals.setAcceptAll(id(chat), on === true));

  handleRuntime('vantle:steps:list', (chat) => host().steps.list(id(chat)));
  handleRuntime('vantle:questions:list', (chat) => host().questions.list(id(chat)));
  handleRuntime('vantle:questions:reply', (chat, question, answers) => {
    const lists = Array.isArray(answers) ? answers.slice(0, 10) : [];
    const chosen = lists.map((entry) => (Array.isArray(entry) ? entry.slice(0, 20).map((item) => String(item ?? '').slice(0, 2000)) : []));
    return host().questions.reply(id(chat), id(question), chosen);
  });
  handleRuntime('vantle:questions:dismiss', (chat, question) => host().questions.dismiss(id(chat), id(question)));
}
