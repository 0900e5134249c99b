/** The other computer's chats beside its picture. Everything it says is shown as plain text. */
import type { RemoteApproval, RemoteChatRow } from '@agent-vantle/contract';
import { t } from '../page';
import type { FromViewer } from '../protocol';

const UNSEEN_MS = 500;

type Post = (message: FromViewer) => void;

function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, ...children: (Node | string)[]): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  made.className = className;
  made.append(...children);
  return made;
}

/** The name tells apart what reads alike; by its id the focus finds the same button again after a change, and no other. */
function button(label: string, { name, id }: { name: string; id: string }, act: () => void, accent = false): HTMLButtonElement {
  const made = element('button', accent ? 'button is-accent' : 'button', label);
  made.type = 'button';
  made.id = `${label} ${id}`;
  made.setAttribute('aria-label', `${label}: ${name}`);
  // The next request may take this one's place: the second half of a double press must not answer it unread.
  made.addEventListener('click', ({ detail }) => {
    if (detail > 1) return;
    act();
    for (const one of made.parentElement!.querySelectorAll('button')) one.disabled = true;
  });
  return made;
}

function approvalCard({ title, detail, sessionId, requestId }: RemoteApproval, post: Post): HTMLElement {
  const decide = (decision: 'once' | 'reject') => () => post({ type: 'approval', sessionId, requestId, decision });
  const name = element('p', 'approval-title', title);
  name.dir = 'auto';
  const about = { name: title, id: requestId };
  const choices = element('div', 'choices', button(t('Allow'), about, decide('once'), true), button(t('Deny'), about, decide('reject')));
  // What is pressed at once was aimed at whatever stood there before.
  const since = performance.now();
  choices.addEventListener('click', (event) => performance.now() - since < UNSEEN_MS && event.stopPropagation(), { capture: true });
  return element('div', 'approval', name, ...(typeof detail === 'string' && detail ? [element('pre', 'detail', detail)] : []), choices);
}

function chat({ id, title, busy, approvals }: RemoteChatRow, post: Post): HTMLElement {
  const name = element('span', 'chat-title', title);
  name.title = title;
  name.dir = 'auto';
  const state = busy ? button(t('Stop'), { name: title, id }, () => post({ type: 'stop', sessionId: id })) : element('span', 'done', t('Done'));
  const row = element('li', 'chat', element('div', 'chat-head', name, state));
  if (busy && !approvals.length) row.append(element('p', 'working', t('Working...')));
  row.append(...approvals.map((approval) => approvalCard(approval, post)));
  return row;
}

/** Only what is as it should be; the rest can't be shown. */
function readRows(given: unknown[]): RemoteChatRow[] {
  const rows = given as RemoteChatRow[];
  return rows
    .filter((row) => typeof row?.id === 'string' && typeof row.title === 'string')
    .map((row) => ({ ...row, approvals: (Array.isArray(row.approvals) ? row.approvals : []).filter((one) => typeof one?.title === 'string') }));
}

export function createChatList(list: HTMLElement, post: Post) {
  let shown = '';
  return (given: unknown[]): void => {
    // The same again would take a button away from under the pointer.
    const now = JSON.stringify(given);
    if (now === shown) {
      for (const one of list.querySelectorAll('button')) one.disabled = false;
      return;
    }
    shown = now;
    const rows = readRows(given);
    const focused = list.contains(document.activeElement) ? document.activeElement?.id : null;
    const groups: [string, RemoteChatRow[]][] = [
      [t('Needs you'), rows.filter(({ approvals }) => approvals.length)],
      [t('Running'), rows.filter(({ approvals, busy }) => busy && !approvals.length)],
      [t('Recent'), rows.filter(({ approvals, busy }) => !busy && !approvals.length)],
    ];
    const sections = groups
      .filter(([, members]) => members.length)
      .map(([heading, members]) =>
        element('section', 'group', element('h2', 'heading', heading), element('ul', 'chats', ...members.map((row) => chat(row, post)))),
      );
    list.replaceChildren(...(sections.length ? sections : [element('p', 'empty', t('No chats on this computer yet.'))]));
    if (focused) document.getElementById(focused)?.focus();
  };
}
