/** The output of a chat's running command, for the bar that shows it: its beginning and its latest lines. */
import type { WireShell } from '@agent-vantle/contract/wire';
import type { Chats } from './chats';
import { type Calls, loc } from './engine/calls';
import { checkId } from './errors';
import type { ChatOperations } from './options';
import { RecentMap } from './state';

const HEAD = 4096;
const TAIL = 6144;
const SHELL_ID = /^sh_[A-Za-z0-9]{1,100}$/;

export function createRunOutput({ data }: Calls, { folderOf }: Chats): ChatOperations['runOutput'] {
  // The bar asks again and again; a beginning that is complete never changes.
  const heads = new RecentMap<string, string>(50);

  return async (chat, command = '') => {
    const location = loc(await folderOf(checkId(chat)));
    const running = await data<WireShell[]>('GET', '/api/shell', { query: location });
    const own = (Array.isArray(running) ? running : []).filter(({ id, metadata }) => metadata?.sessionID === chat && SHELL_ID.test(id));
    // The same command may have left a program running before; that one stands first.
    const shell = own.findLast((entry) => entry.command === command) ?? own.at(-1);
    if (!shell) return null;

    const page = async (cursor: number, limit: number) => {
      const answer = await data<{ size?: number; output?: string }>('GET', `/api/shell/${shell.id}/output`, {
        query: { ...location, cursor: String(cursor), limit: String(limit) },
      });
      return { size: answer?.size ?? 0, output: answer?.output ?? '' };
    };
    // A cursor past the end asks for the size alone.
    const { size } = await page(Number.MAX_SAFE_INTEGER, 1);
    const head = heads.get(shell.id) ?? (size ? (await page(0, HEAD)).output : '');
    if (size >= HEAD) heads.set(shell.id, head);
    const tail = size > head.length ? (await page(Math.max(0, size - TAIL), TAIL)).output : '';
    const started = shell.time?.started;
    return { size, head, tail, startedAt: typeof started === 'number' ? started : null };
  };
}
