/** This computer's chats as its viewer sees them, and what the viewer may do with them. */
import { type Approval, exactWords, legible, type RemoteAct, type RemoteApproval, type RemoteChatRow } from '@agent-vantle/contract';
import { text } from '@agent-vantle/contract/reading';
import type { EngineHost } from '../vantle/host/options';

const MOST_CHATS = 12;
const MOST_APPROVALS = 5;
const LONGEST_DETAIL = 10_000;

type ChatHost = {
  sessions: Pick<EngineHost['sessions'], 'list' | 'abort'>;
  approvals: Pick<EngineHost['approvals'], 'list' | 'reply'>;
};

/** Whoever answers from elsewhere may not see the screen, so nothing of it is kept from them but what no one would read. */
function detailOf(approval: Approval): string {
  const { metadata, resources, step } = approval;
  const files = metadata.files?.map(({ path }) => path) ?? resources.filter((resource) => resource !== '*');
  return legible(exactWords(approval, step?.input) || files.join('\n')).slice(0, LONGEST_DETAIL);
}

async function approvalsOf({ approvals }: ChatHost, chat: string): Promise<RemoteApproval[]> {
  const pending = await approvals.list(chat).catch(() => []);
  return pending.slice(0, MOST_APPROVALS).map((approval) => {
    const { requestId, sessionId, title, action } = approval;
    return { requestId, sessionId, title: String(title || action).slice(0, 200), detail: detailOf(approval) };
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

/** False when it is nothing that a viewer may ask for. Nothing is ever allowed for good from elsewhere. */
export async function actOnChat(host: ChatHost, act: RemoteAct): Promise<boolean> {
  const chat = text(act.sessionId, 200);
  const ignore = () => {
    // Its list shows the viewer what became of it.
  };
  if (act.type === 'stop') await host.sessions.abort(chat).catch(ignore);
  else if (act.type === 'approval' && (act.decision === 'once' || act.decision === 'reject'))
    await host.approvals.reply(chat, text(act.requestId, 200), act.decision).catch(ignore);
  else return false;
  return true;
}
