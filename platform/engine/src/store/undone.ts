/**
 * Turns that were taken back stay in the history as one record, which holds their messages. Several records in a row are
 * the versions of what follows them: bringing one back puts the present version in the row.
 */
import type { StoredMessage, UndoneMessage } from './records';

const holding = (record: UndoneMessage, earlier: StoredMessage[]): UndoneMessage => ({ ...record, kept: { ...record.kept, earlier } });

export function setAside(messages: StoredMessage[], from: string, record?: UndoneMessage): StoredMessage[] {
  const index = messages.findIndex((each) => each.id === from);
  if (index < 0) return messages;
  return [...messages.slice(0, index), ...(record ? [holding(record, messages.slice(index))] : [])];
}

/** The row that a record stands in, and what follows it now. */
export function versionsAt(messages: readonly StoredMessage[], id: string): { start: number; row: UndoneMessage[]; present: StoredMessage[] } {
  const isRecord = (message: StoredMessage | undefined): message is UndoneMessage => message?.type === 'undone';
  let start = messages.findIndex((each) => each.id === id);
  while (isRecord(messages[start - 1])) start--;
  const length = messages.slice(start).findIndex((each) => !isRecord(each));
  const end = length < 0 ? messages.length : start + length;
  return { start, row: messages.slice(start, end).filter(isRecord), present: messages.slice(end) };
}

export function bringBack(messages: StoredMessage[], id: string, record: UndoneMessage): StoredMessage[] {
  const { start, row, present } = versionsAt(messages, id);
  const wanted = row.find((each) => each.id === id);
  if (!wanted) return messages;
  const others = row.filter((each) => each !== wanted);
  // First in the row, so that going back again and again leads through all versions.
  return [...messages.slice(0, start), ...(present.length ? [holding(record, present)] : []), ...others, ...(wanted.kept?.earlier ?? [])];
}
