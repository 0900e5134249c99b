/** What the person wrote, apart from what the application adds to their messages for the agent. */
import type { Message, UserMessage } from '@agent-vantle/contract';
import { t } from '../i18n';

const ATTACHED = '\n\nAttached private workspace files (';
const WORK_MODE = '<work_mode>';
const WORK_MODE_END = '</work_mode>';
const LARGE_FILES = /\n\n\(Attached, too large to send inline, saved at: (.+)\. Open (?:it|them) with your tools\.\)$/s;

/** The application's own follow-up to the agent: stored as a message of the person, never shown as one. */
export function isHarnessNote(text: string | undefined): boolean {
  const trimmed = (text ?? '').trim();
  return trimmed.startsWith('<harness_note>') && trimmed.endsWith('</harness_note>');
}

function withoutWorkMode(text: string): string {
  const trimmed = text.trimEnd();
  if (!trimmed.endsWith(WORK_MODE_END)) return text;
  const start = trimmed.lastIndexOf(`\n\n${WORK_MODE}`);
  return start < 0 ? text : text.slice(0, start).trimEnd();
}

/** The text without the notes that the host appends for the agent. */
export const ownWords = (text: string): string => withoutWorkMode(text).replace(LARGE_FILES, '');

/** Attachments that the agent got only the places of. They stand in a note, not among the message's files. */
export function largeFiles(text: string): { name: string; path: string }[] {
  const places = withoutWorkMode(text).match(LARGE_FILES)?.[1] ?? '';
  return places
    .split(/, (?=\/|[a-z]:[\\/]|\\\\)/i)
    .filter(Boolean)
    .map((path) => ({ path, name: path.split(/[\\/]/).at(-1)! }));
}

function attachedNames(list: string): string[] {
  try {
    const records: unknown = JSON.parse(list);
    if (!Array.isArray(records)) return [];
    return records.map((record) => record?.name).filter((name): name is string => typeof name === 'string' && name !== '');
  } catch {
    return []; // an unreadable list is dropped with its block
  }
}

/** What the person sees of their own message. */
export function userVisibleText(text: string): string {
  let visible = ownWords(text.replace(/ \(action [0-9a-f-]{36}\)/gi, ''));
  const block = visible.indexOf(ATTACHED);
  if (block >= 0) {
    const heading = visible.indexOf('\n', block + ATTACHED.length);
    const names = heading < 0 ? [] : attachedNames(visible.slice(heading + 1));
    visible = visible.slice(0, block) + (names.length > 0 ? `\n\n${t('Attached: {names}', { names: names.join(', ') })}` : '');
  }
  return visible.trim();
}

/** The last message that the person wrote themselves. */
export function lastPersonMessage(history: readonly Message[] | undefined): UserMessage | undefined {
  return history?.findLast((message): message is UserMessage => message.role === 'user' && !isHarnessNote(message.text));
}
