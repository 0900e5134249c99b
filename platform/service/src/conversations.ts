/** Conversations of the web app, as every test account has them. */
import { randomUUID } from 'node:crypto';
import { accountOf } from './account-api';
import type { Accounts } from './accounts';
import { type Call, type Handler, Refused } from './http';
import { html, page } from './pages';

/**
 * For tools, `callId` inside the content ties a result to its call.
 */
interface Event {
  kind: 'user' | 'assistant' | 'tool_call' | 'tool_result' | 'compaction';
  content: object;
}

const says = (kind: 'user' | 'assistant', text: string): Event => ({ kind, content: [{ type: 'text', text }] });

/**
 * Each id becomes part of fixed paths below, so an entry added here gets its own export and link
 * routes and a line on the page. The events are in order: their position gives both number and
 * time in the export.
 */
const CONVERSATIONS: { id: string; title: string; startedAt: string; events: Event[] }[] = [
  {
    id: '5b1f0c3e-8a52-4d0e-9f27-3c6d2a9e71b4',
    title: 'A weekend by the sea',
    startedAt: '2026-03-06T09:00:00.000Z',
    events: [
      says('user', 'Plan two days by the sea for a family of four.'),
      { kind: 'tool_call', content: { callId: 'call_1', name: 'web_search', arguments: { query: 'tide times' } } },
      { kind: 'tool_result', content: { callId: 'call_1', status: 'ok', result: 'High water at 10:40 and 23:05.' } },
      says('assistant', 'Saturday: the beach after high water at 10:40, then the aquarium. Sunday: the coast path.'),
      says('user', 'Good. Make it a page that I can print.'),
    ],
  },
];

const MINUTE = 60_000;

/** The other way: chats of a computer that become conversations here. They are remembered as long as the service runs. */
function publishing(accounts: Accounts): Record<string, Handler> {
  // The key joins account and session, so two accounts can import the same session id without
  // meeting.
  const published = new Map<string, { id: string; title: string }>();
  // The id is written into each path, so a link to an unknown conversation finds no handler here.
  const links = CONVERSATIONS.map(({ id, title }): [string, Handler] => [
    `POST /api/chat/conversations/${id}/link`,
    async (call) => {
      accountOf(accounts, call);
      const { desktopSessionId } = (await call.json()) as { desktopSessionId?: unknown };
      // The session id is handed back but not remembered.
      return { json: { conversation: { id, title, desktopSessionId } } };
    },
  ]);
  return {
    ...Object.fromEntries(links),
    async 'POST /api/chat/conversations/import'(call: Call) {
      const account = accountOf(accounts, call);
      const { desktopSessionId, title, events } = (await call.json()) as { desktopSessionId?: string; title?: string; events?: unknown };
      // Takes from 1 to 2000 events. A missing title is allowed and becomes an empty one.
      if (!desktopSessionId || !Array.isArray(events) || events.length === 0 || events.length > 2000) throw new Refused(400, 'conversation_invalid');
      const key = `${account.id}/${desktopSessionId}`;
      const known = published.get(key);
      // A session is imported once. A second try gets the first conversation back, with its first
      // title, so the sender can still learn the id.
      if (known) return { status: 409, json: { error: 'conversation_exists', conversation: known } };
      const conversation = { id: randomUUID(), title: title ?? '' };
      // Id and title are all that is kept; the events are just counted for the answer.
      published.set(key, conversation);
      return { status: 201, json: { conversation, accepted: events.length } };
    },
    'GET /api/chat/preferences'(call: Call) {
      accountOf(accounts, call);
      return { json: { storeConversations: true, retentionDays: 30 } };
    },
  };
}

/**
 * Joins the export routes, the routes of `publishing` and the page into one table. The export
 * routes hold paths that are complete before the first request.
 */
export function conversationRoutes(accounts: Accounts): Record<string, Handler> {
  const exports = CONVERSATIONS.map(({ id, title, startedAt, events }): [string, Handler] => [
    `GET /api/chat/conversations/${id}/export`,
    (call) => {
      accountOf(accounts, call);
      const rows = events.map(({ kind, content }, index) => {
        // A tool call and a compaction count as the assistant's; a tool's result has a role of its
        // own.
        const role = kind === 'user' ? 'user' : kind === 'tool_result' ? 'tool' : 'assistant';
        // Numbers start at 1, times at `startedAt`, one minute apart: the third event of the
        // sample has `seq` 3 and the time 09:02.
        return { seq: index + 1, kind, role, content, at: new Date(Date.parse(startedAt) + index * MINUTE).toISOString() };
      });
      return { json: { conversation: { id, title }, events: rows } };
    },
  ]);
  // Built once, since the list does not change while the service runs.
  const view = page(
    'Web conversations',
    html`<p>Every test account has these. On the real site a person talks to the agent here.</p>
      <ul>${CONVERSATIONS.map(({ id, title }) => html`<li><a href="agentvantle://open?conversation=${id}">${title}</a>: continue in the application</li>`)}</ul>`,
  );
  return { ...Object.fromEntries(exports), ...publishing(accounts), 'GET /app': () => ({ html: view }) };
}
