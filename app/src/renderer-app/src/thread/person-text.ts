/** What the person wrote, apart from what the application adds to their messages for the agent. */
import type { Message, UserMessage } from '@agent-vantle/contract';
import { t } from '../i18n';

const ATTACHED = '\n\nAttached private workspace files (';
const WORK_MODE = '<work_mode>';
const WORK_MODE_END = '</work_mode>';

/** The application's own follow-up to the agent: stored as a message of the person, never shown as one. */
export function isHarnessNote(text: string | undefined): boolean {
  const trimmed = (text ?? '').trim();
  return trimmed.startsWith('<harness_note>') && trimmed.endsWith('</harness_note>');
}

/** The text without the work-mode notes that the host appends. */
export function ownWords(text: string): string {
  const trimmed = text.trimEnd();
  if (!trimmed.endsWith(WORK_MODE_END)) return text;
  const start = trimmed.lastIndexOf(`\n\n${WORK_MODE}`);
  return start < 0 ? text : text.slice(0, start).trimEnd();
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
