/** Tables and small readings of the thread: step icons, files that an answer names, and which row is a turn's answer. */

import type { NamedTool } from '@agent-vantle/contract';
import { DRAWINGS, endsIn, PICTURES, RESULTS, VIDEOS } from '@agent-vantle/contract/file-kinds';
import type { IconName } from '../icon';
import type { UiRow } from '../rows';

/** The tool name of the lines that the application itself writes into a chat's steps. */
export const APP_STEP = 'app_step';

/** By the tool's own name, without the prefix of a built-in server. */
export const TOOL_ICONS = {
  workspace_list: 'file',
  workspace_read: 'file',
  workspace_write: 'download',
  media_search: 'search',
  media_pick: 'image',
  media_select: 'image',
  media_generate: 'wand',
  media_quota: 'gauge',
  handoff_desktop: 'laptop',
  [APP_STEP]: 'shield',
  shell: 'terminal',
  bash: 'terminal',
  read: 'file',
  write: 'pen',
  edit: 'pencil',
  archive_create: 'compress',
  archive_extract: 'compress',
  glob: 'search',
  grep: 'search',
  webfetch: 'globe',
  skill: 'book',
  subagent: 'cube',
  question: 'help',
  execute: 'code',
  document_read: 'file',
  document_create: 'file',
  document_edit: 'pencil',
  spreadsheet_create: 'table',
  spreadsheet_edit: 'table',
  presentation_create: 'slides',
  presentation_edit: 'slides',
  presentation_update: 'slides',
} as const satisfies Record<Exclude<NamedTool, 'todo_update'>, IconName> & Record<string, IconName>;

export type PathKind = 'image' | 'video' | 'file';

export interface FoundPath {
  path: string;
  kind: PathKind;
}

const FILE = endsIn(RESULTS);
const VIDEO = endsIn(VIDEOS);
const PICTURE = endsIn(PICTURES, DRAWINGS);
const ANCHORED = /^(?:[a-z]:[\\/]|[\\/~])[^<>"|?*\r\n]*$/i;
const BARE = /^[\p{L}\p{M}\p{N}_.\-\\/:]+$/u;
/** A line of three or more marks, and the language after an opening one. */
const CODE_FENCE = /^ {0,3}(`{3,}|~{3,}) *([\w+.#-]*) *$/;
const SEPARATOR = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/;
const LABELLED = /^([^:\\/`*]{1,40}?)(?:\*\*)?:(?:\*\*)?\s+(.+)$/;

export function pathKind(path: string): PathKind {
  if (VIDEO.test(path)) return 'video';
  return PICTURE.test(path) ? 'image' : 'file';
}

const isPath = (text: string) => FILE.test(text) && !/^https?:/i.test(text) && (ANCHORED.test(text) || BARE.test(text));

const unwrap = (text: string) =>
  text
    .replace(/^[`'"“]+/, '')
    .replace(/(?<![`'"”])[`'"”]+$/, '')
    .replace(/^\*\*/, '')
    .replace(/\*\*$/, '')
    .trim();

/** The files that an answer writes on lines of their own, and the answer without those lines. */
export function pathsInText(text: string, missing: ReadonlySet<string> = new Set()): { text: string; paths: FoundPath[] } {
  const lines = text.split('\n');
  const removed = new Set<number>();
  const found = new Map<string, FoundPath>();
  const note = (path: string) => found.set(path, found.get(path) ?? { path, kind: pathKind(path) });
  const isFile = (candidate: string) => isPath(candidate) && !missing.has(candidate);
  let fence = '';
  lines.forEach((line, index) => {
    const [, marks, language] = CODE_FENCE.exec(line.trimStart()) ?? [];
    if (marks && !fence) fence = marks[0]!;
    else if (marks?.startsWith(fence) && !language) fence = '';
    if (fence) return; // Code is shown as it was written.
    if (!FILE.test(line.replace(/(?<![\s`'"”*])[\s`'"”*]+$/, ''))) return;
    const candidate = unwrap(line.trim().replace(/^(?:[-*•]|\d+[.)])\s+/, ''));
    if (isFile(candidate)) {
      note(candidate);
      removed.add(index);
      return;
    }
    const labelled = candidate.match(LABELLED);
    const value = labelled ? unwrap(labelled[2]!) : '';
    if (!isFile(value)) return;
    note(value);
    lines[index] = labelled![1]!.trim();
  });
  const paths = [...found.values()];
  if (removed.size === 0) return { text, paths };

  const isBlank = (index: number) => lines[index]!.trim() === '';
  const opensGap = (from: number, step: 1 | -1) => {
    let index = from + step;
    while (index >= 0 && index < lines.length && isBlank(index)) index += step;
    return index < 0 || index >= lines.length || removed.has(index) || SEPARATOR.test(lines[index]!);
  };
  lines.forEach((line, index) => {
    if (!SEPARATOR.test(line) || removed.has(index)) return;
    const near = [-3, -2, -1, 1, 2, 3].some((offset) => removed.has(index + offset));
    if (near && (opensGap(index, -1) || opensGap(index, 1))) removed.add(index);
  });
  const kept = lines.filter((_, index) => !removed.has(index)).join('\n');
  return { text: kept.replace(/\n{3,}/g, '\n\n').trim(), paths };
}

/**
 * The indexes of the rows that are a turn's final answer: the last text, unless work follows it. It has several rows
 * when the agent was cut off in the middle and went on.
 */
export function lastAnswerRows(rows: readonly UiRow[]): Set<number> {
  const answers = new Set<number>();
  let worked = false;
  for (let index = rows.length - 1; index >= 0; index--) {
    const row = rows[index]!;
    // A line that stays parts the turn: the work behind it has no place for what was said before it.
    if (row.kind === 'user' || (row.kind === 'system' && row.stays)) worked = false;
    else if (row.kind === 'tool') worked ||= row.name !== APP_STEP && !/(?:^|_)deliverables$/.test(row.name);
    else if (row.kind === 'assistant' && (row.text !== '' || row.streaming) && (!worked || row.stands)) answers.add(index);
  }
  return answers;
}
