/** Requests about chats: listing, sending, stopping, approvals and questions. */
import { existsSync, statSync } from 'node:fs';
import { readdir, rmdir } from 'node:fs/promises';
import { basename, isAbsolute, join, relative, resolve, sep } from 'node:path';
import type { Session } from '@agent-vantle/contract';
import type { Requests } from '../../requests';
import { type ChatFiles, chatFolder } from '../files/chat-files';
import type { KeptAttachments } from '../files/kept-attachments';
import type { EngineHost } from '../host/options';
import type { SessionIndex } from '../session-index';

export interface ChatChannelsOptions {
  requests: Requests;
  /**
   * A function, not a value: the handlers call it with each request, so they work with the engine
   * of that moment.
   */
  host: () => EngineHost;
  index: SessionIndex;
  files: ChatFiles;
  attachments: KeptAttachments;
  deleteChat(chat: string, unsent: string[]): Promise<void>;
}

/**
 * A relative path is refused before the disk is asked, as it would be taken from the process's own
 * working folder.
 */
export function isFolder(path: string): boolean {
  try {
    return isAbsolute(path) && statSync(path).isDirectory();
  } catch {
    // Not there, or behind a folder or drive that can't be read: either way nothing can be done in it.
    return false;
  }
}

/** An absolute folder in its plain form, or a sentence why not. */
export function folderPath(path: string): string {
  if (!isAbsolute(path)) throw new Error('This is not a folder path.');
  // Settles `..` and a trailing slash, so `/work/a/../b/` becomes `/work/b`. Whether the folder
  // exists isn't looked at.
  return resolve(path);
}

/**
 * Whatever the cause, the person gets a sentence that says what to do.
 */
function newFolder(project: string, name: string): string {
  try {
    return chatFolder(project, name);
  } catch {
    throw new Error('No folder for this chat could be made there. Choose a project folder that you may write to.');
  }
}

export function installChatChannels({ requests: { handleRuntime }, host, index, files, attachments, deleteChat }: ChatChannelsOptions): void {
  handleRuntime('vantle:sessions:list', async ({ archived = false, before } = {}) => {
    // A chat that the index doesn't know counts as not archived, so it shows in the ordinary list.
    const only = ({ id }: Session) => Boolean(index.get(id)?.archived) === archived;
    return index.decorate(await host().sessions.list({ only, ...(before !== undefined && { before }) }));
  });

  handleRuntime('vantle:sessions:create', async (options) => {
    const project = options.directory;
    if (!isFolder(project)) throw new Error(project ? 'That folder is not there any more. Locate it to reconnect.' : 'Choose a project folder first.');
    const established = existsSync(join(project, '.git')) || existsSync(join(project, 'package.json'));
    // 'new' makes a folder in any case and 'same' in none. Without either, a project with `.git`
    // or `package.json` is worked in directly, and any other gets a folder for the chat.
    const ownFolder = options.placement === 'new' || (options.placement !== 'same' && !established);
    // Asked for first: without an engine no folder may be made.
    const { sessions } = host();
    const directory = ownFolder ? newFolder(project, options.folderName ?? options.name ?? '') : project;
    // The engine hears of the project only when the chat has a folder of its own; otherwise the
    // two are the same path.
    const session = await sessions.create({ directory, model: options.model, ...(ownFolder && { project }) }).catch(async (error) => {
      // Goes only while it is empty.
      if (ownFolder) await rmdir(directory).catch(() => {});
      // The engine's own error goes on to the caller, also when the folder couldn't be removed.
      throw error;
    });
    // Written only after the engine has made the chat, so a failed attempt leaves no entry, and
    // before `decorate`, which gets the new session next.
    index.upsert(session.id, { directory, project });
    index.touchFolder(project);
    return index.decorate([session])[0];
  });

  handleRuntime('vantle:sessions:messages', (chat, before) => host().sessions.history(chat, before));

  handleRuntime('vantle:sessions:prompt', ({ id, files: named = [], ...prompt }) => {
    // Files without an absolute path are dropped without an error, and the message goes out
    // without them.
    const attached = named.filter(({ path }) => isAbsolute(path));
    // Without it the agent would answer to something else than the person asked.
    const gone = attached.find(({ path }) => !existsSync(path));
    if (gone) throw new Error(`${gone.name || basename(gone.path)} is not there any more. Remove it from the message or attach it again.`);
    // Runs only once all the files are known to be there, so a refused message leaves no file
    // recorded as sent.
    for (const { path } of attached) {
      files.rememberAttachment(path);
      attachments.sent(id, path);
    }
    return host().sessions.promptAsync(id, { ...prompt, files: attached });
  });

  handleRuntime('vantle:brands:list', async (path) => {
    if (!isAbsolute(path)) return [];
    const names = await readdir(join(path, 'brands')).catch(() => []);
    // Lets `acme.json` through but not `_draft.json`, nor a name with more than 76 characters
    // before the ending. Sorting comes before the cut, so the same 50 names come back each time.
    return names
      .filter((name) => /^(?!_)[A-Za-z0-9_ .-]{1,76}\.json$/.test(name))
      .sort()
      .slice(0, 50);
  });

  handleRuntime('vantle:sessions:abort', (chat) => host().sessions.abort(chat));
  handleRuntime('vantle:sessions:remove', async (chat, unsent) => {
    // The answer waits for the deletion, and a failure there reaches the caller in place of true.
    await deleteChat(chat, unsent);
    return true;
  });
  handleRuntime('vantle:sessions:rename', (chat, title) => host().sessions.rename(chat, title));
  handleRuntime('vantle:sessions:flag', async (chat, patch) => {
    // Comes before the index is touched: if it rejects, the flags stay as they were.
    await host().sessions.own(chat);
    return index.upsert(chat, patch);
  });
  handleRuntime('vantle:sessions:setModel', (chat, model) => host().sessions.setModel(chat, model));
  handleRuntime('vantle:sessions:setAgent', (chat, agent) => host().sessions.setAgent(chat, agent));
  handleRuntime('vantle:sessions:compact', (chat) => host().sessions.compact(chat));
  handleRuntime('vantle:topic:check', (check) => host().topicCheck(check));
  handleRuntime('vantle:voice', (step, body) => host().voice(step, body));
  handleRuntime('vantle:sessions:diff', (chat) => host().sessions.diff(chat));
  handleRuntime('vantle:sessions:undoPreview', (chat, messageId) => host().sessions.undoPreview(chat, messageId));
  handleRuntime('vantle:sessions:undo', (chat, messageId, keepFiles, leave) => host().sessions.undo(chat, { messageId, keepFiles, leave }));
  handleRuntime('vantle:sessions:carryOn', (chat) => host().sessions.carryOn(chat));
  handleRuntime('vantle:sessions:todos', (chat) => host().sessions.todos(chat));
  handleRuntime('vantle:sessions:move', async (chat, folder) => {
    const directory = folderPath(folder);
    // The engine moves first. If it refuses, the index goes on naming the old folder.
    await host().sessions.move(chat, directory);
    // Its former project may be gone: that is why people move a chat. Its own folder may have come along with the project.
    const { directory: former, project } = index.get(chat) ?? {};
    // The chat's folder as seen from its project: `/work/site/chat-1` in `/work/site` gives
    // `chat-1`. It is empty when both are the same or the index has no entry.
    const own = former && project ? relative(project, former) : '';
    // True when the new folder ends in that same part, and never for a former folder outside its
    // project.
    const isAlong = own && !own.startsWith('..') && directory.endsWith(`${sep}${own}`);
    // With `chat-1`, a move to `/new/site/chat-1` cuts seven characters, the name and its
    // separator, and leaves `/new/site` as the project. A move to `/other` makes `/other` both
    // folder and project.
    index.upsert(chat, { directory, project: isAlong ? directory.slice(0, -own.length - 1) : directory });
  });
  handleRuntime('vantle:run:output', (chat, command) => host().sessions.runOutput(chat, command));
  handleRuntime('vantle:run:list', (chat) => host().sessions.programs(chat));
  handleRuntime('vantle:run:end', (chat, program) => host().sessions.endProgram(chat, program));

  handleRuntime('vantle:approvals:list', (chat) => host().approvals.list(chat));
  handleRuntime('vantle:approvals:reply', (chat, request, decision, message, scope) => host().approvals.reply(chat, request, decision, message, scope));
  handleRuntime('vantle:approvals:acceptAll', (chat, on) => host().approvals.setAcceptAll(chat, on));

  handleRuntime('vantle:steps:list', (chat) => host().steps.list(chat));
  handleRuntime('vantle:questions:list', (chat) => host().questions.list(chat));
  handleRuntime('vantle:questions:reply', (chat, question, answers) => host().questions.reply(chat, question, answers));
  handleRuntime('vantle:questions:dismiss', (chat, question) => host().questions.dismiss(chat, question));
}
