/** This computer's chats as its viewer sees them, and what the viewer may do with them. */
import { type Approval, exactWords, legible, type RemoteAct, type RemoteApproval, type RemoteChatRow } from '@agent-vantle/contract';
import { text } from '@agent-vantle/contract/reading';
import type { EngineHost } from '../vantle/host/options';
import { CUT_INPUT_TEXT } from '../vantle/normalize';

const MOST_CHATS = 12;
const MOST_APPROVALS = 5;
const LONGEST_DETAIL = 10_000;
const TOO_LONG = '\n… The rest is too long to be shown here. Allow this on the computer itself.';
const FILE_WORDS = { create: 'Creates', change: 'Changes', replace: 'Replaces' };

type ChatHost = {
  sessions: Pick<EngineHost['sessions'], 'list' | 'abort'>;
  approvals: Pick<EngineHost['approvals'], 'list' | 'reply'>;
};

/** Blanks that would push the rest out of sight. */
const withoutGaps = (text: string) =>
  text
    .replace(/\n(?:[^\S\n]*\n){3,}/g, (gap) => `\n[${gap.split('\n').length - 2} blank lines]\n`)
    .replace(/[^\S\n]{24,}/g, (gap) => ` [${gap.length} blanks] `);

/**
 * What the person at the computer itself is shown. Whoever answers from elsewhere may not see the screen, so nothing of it
 * is kept from them but what no one would read, and nobody allows what they could not read to its end.
 */
function detailOf(approval: Approval): { detail: string; isWhole: boolean } {
  const { action, metadata, resources, step } = approval;
  const { file, files = [], places = resources } = metadata;
  const exact = exactWords(approval, step?.input);
  const told = [
    ...(action === 'external_directory' ? places : []),
    exact,
    file && `${FILE_WORDS[file.how]} ${file.path}`,
    ...files.map(({ path, patch }) => [path, patch].filter(Boolean).join('\n')),
  ].filter((part) => part);
  const text = withoutGaps(legible([...new Set(told.length > 0 ? told : resources.filter((resource) => resource !== '*'))].join('\n')));
  const isWhole = text.length <= LONGEST_DETAIL && (metadata.command !== undefined || exact.length !== CUT_INPUT_TEXT);
  return { detail: isWhole ? text : text.slice(0, LONGEST_DETAIL) + TOO_LONG, isWhole };
}

async function approvalsOf({ approvals }: ChatHost, chat: string): Promise<RemoteApproval[]> {
  const pending = await approvals.list(chat).catch(() => []);
  return pending.slice(0, MOST_APPROVALS).map((approval) => {
    const { requestId, sessionId, title, action } = approval;
    return { requestId, sessionId, title: String(title || action).slice(0, 200), detail: detailOf(approval).detail };
  });
}

export async function chatRows(host: ChatHost | null): Promise<RemoteChatRow[]> {
  const sessions = (await host?.sessions.list({}).catch(() => null)) ?? [];
  const newest = sessions
    .filter(({ parentId }) => !parentId)
    .sort((one, other) => other.updatedAt - one.updatedAt)
    .slice(0, MOST_CHATS);
  return Promise.all(
    newest.map(async ({ id, title, busy, updatedAt }) => ({
      id,
      title: title || 'New chat',
      busy: busy === true,
      updatedAt,
      approvals: busy ? await approvalsOf(host!, id) : [],
    })),
  );
}

async function isShownWhole({ approvals }: ChatHost, chat: string, request: string): Promise<boolean> {
  const asked = (await approvals.list(chat).catch(() => [])).find(({ requestId }) => requestId === request);
  return asked !== undefined && detailOf(asked).isWhole;
}

/** False when it is nothing that a viewer may ask for. Nothing is ever allowed for good from elsewhere. */
export async function actOnChat(host: ChatHost, act: RemoteAct): Promise<boolean> {
  const chat = text(act.sessionId, 200);
  const ignore = () => {
    // Its list shows the viewer what became of it.
  };
  if (act.type === 'stop') await host.sessions.abort(chat).catch(ignore);
  else if (act.type === 'approval' && (act.decision === 'once' || act.decision === 'reject')) {
    const request = text(act.requestId, 200);
    if (act.decision === 'once' && !(await isShownWhole(host, chat, request))) return false;
    await host.approvals.reply(chat, request, act.decision).catch(ignore);
  } else return false;
  return true;
}
