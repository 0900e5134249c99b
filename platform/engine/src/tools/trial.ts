/** A chat for tests: records what tools ask for and answers as told. */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type ToolContext, ToolError, type ToolResult } from '../tool';

type Request = Parameters<ToolContext['permit']>[0];

/**
 * Makes a new folder on disk with each call, so a test has to call `remove` when it is done.
 */
export function createTrial() {
  // The system's temporary folder can be a symbolic link, as on macOS. Resolved here, paths built
  // from `base` equal those that a tool has resolved itself.
  const base = realpathSync(mkdtempSync(join(tmpdir(), 'av-tools-')));
  // One level below `base`, so a test can put files outside the chat's folder that `remove` still
  // deletes.
  const directory = join(base, 'chat');
  mkdirSync(directory);
  const asked: Request[] = [];
  const refused = new Set<string>();
  const stop = new AbortController();
  const context: ToolContext = {
    sessionID: 'ses_trial',
    chat: 'ses_trial',
    began: Date.now(),
    callID: 'call_1',
    agent: 'build',
    directory,
    signal: stop.signal,
    wrote: async () => {},
    uses: () => {},
    async permit(request) {
      // Noted before the check, so `asked` holds refused requests too. `refused` is looked up at
      // each request: a test can add an action at any time.
      asked.push(request);
      if (refused.has(request.action)) throw new ToolError('refused', 'permission_denied');
    },
    ask: async () => ({ answer: {}, automatic: false }),
    runHelper: async () => '',
  };
  return {
    base,
    directory,
    asked,
    refused,
    stop,
    context,
    put(file: string, content: string | Buffer) {
      const path = join(directory, file);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, content);
      return path;
    },
    remove: () => rmSync(base, { recursive: true, force: true }),
  };
}

export const textOf = (result: ToolResult) => result.content.map((part) => (part.type === 'text' ? part.text : `<${part.mime}>`)).join('\n');
