/**
 * Creative connectors answer a generation with queued jobs and hand over the pictures later. Their answers are read by
 * the job's identifier, so that each picture is drawn once, in the place where it was asked for.
 */
import type { CreationRef, ThreadRow, ToolRow, UiFile } from '@agent-vantle/ui/rows';
import { t } from './i18n';

export interface Creation extends CreationRef {
  /** The finished full-size asset. */
  url?: string;
}

declare const __AV_CREATION_HOST__: string | undefined;
/** Where the creative service keeps its finished assets: a setting of the build. */
const ASSET_HOST = typeof __AV_CREATION_HOST__ === 'string' ? __AV_CREATION_HOST__ : '';

/**
 * Without slashes, dots or spaces, an identifier can be compared with one whole segment of an
 * address's path and be found between backticks in a text.
 */
const IDENTIFIER = /^[\w-]{4,64}$/;
const FAILED = /^(?:failed|error|cancell?ed|rejected)$/i;

const httpsOf = (value: unknown) => (typeof value === 'string' && /^https:\/\/\S+$/i.test(value) ? value : undefined);
const recordOf = (value: unknown): Record<string, unknown> | undefined =>
  value !== null && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown>) : undefined;
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/**
 * Skips everything up to the last closing reminder tag, then reads from the first brace to the
 * last one. 'Queued: {"creation":{}} bye' gives the object in the middle; a stray brace in the
 * words around it makes the parsing fail, which counts as no answer.
 */
function payloadOf(output: string): Record<string, unknown> | undefined {
  const end = '</system_reminder>';
  const reminder = output.lastIndexOf(end);
  const open = output.indexOf('{', reminder < 0 ? 0 : reminder + end.length);
  const close = output.lastIndexOf('}');
  // Covers a missing closing brace, too: its index is then -1.
  if (open < 0 || close <= open) return undefined;
  try {
    return recordOf(JSON.parse(output.slice(open, close + 1)));
  } catch {
    return undefined; // not one of the service's answers
  }
}

/** The jobs that a tool's answer names, one for each identifier. */
export function creationsIn(output: string): Creation[] {
  const payload = payloadOf(output);
  if (!payload) return [];
  const found = new Map<string, Creation>();
  for (const entry of [payload.creation, ...listOf(payload.creations), ...listOf(payload.results)]) {
    const record = recordOf(entry);
    const id = record?.identifier;
    if (!record || typeof id !== 'string' || !IDENTIFIER.test(id)) continue;
    // The address inside the entry's results goes before the one on the entry itself. Whatever
    // isn't an https address is left out.
    const url = httpsOf(recordOf(record.results)?.url) ?? httpsOf(record.url);
    const webUrl = httpsOf(record.webUrl);
    // A later entry with the same identifier replaces the earlier one but keeps its place in the
    // order, as a Map does.
    found.set(id, { id, status: typeof record.status === 'string' ? record.status : '', ...(url ? { url } : {}), ...(webUrl ? { webUrl } : {}) });
  }
  return [...found.values()];
}

/**
 * Tells whether an address leads to a creation that is drawn already: by the asset host, or by an
 * identifier that is a whole segment of the path. What can't be parsed as an address counts as not
 * linked, so it stays in the text.
 */
function isLinked(address: string, shown: ReadonlySet<string>): boolean {
  try {
    // A full stop after a bare address ends the sentence.
    const { hostname, pathname } = new URL(address.replace(/[.,;:!?]+$/, ''));
    // The dot before the host matters: for "example.com", "img.example.com" belongs to it and
    // "myexample.com" doesn't.
    if (ASSET_HOST && (hostname === ASSET_HOST || hostname.endsWith(`.${ASSET_HOST}`))) return true;
    return pathname.split('/').some((segment) => shown.has(segment));
  } catch {
    return false;
  }
}

/**
 * Null means that the whole line is to go; an empty string would leave a blank line behind.
 */
function cleanLine(line: string, shown: ReadonlySet<string>): string | null {
  const unlink = (whole: string, address: string) => (isLinked(address, shown) ? '' : whole);
  let text = line.replace(/\[[^\]\n]{0,300}\]\((https:\/\/[^\s)]+)\)/gi, unlink).replace(/<?(https:\/\/[^\s<>()[\]"'`]+)>?/gi, unlink);
  for (const id of shown) if (text.includes(id)) text = text.replaceAll(` (\`${id}\`)`, '').replaceAll(`\`${id}\``, '');
  // Only a line that lost something is tidied. Others keep their spacing, their final dashes and
  // their colons.
  if (text === line) return line;
  // Clears what the cut left over: empty brackets, double spaces inside the line and a dash at its
  // end, which becomes a colon. "Preview – <link>" turns into "Preview:" and is then dropped below
  // as a label without a link, while "It is ready. Preview: <link>" is cut back to "It is ready."
  text = text
    .replace(/[ \t]*\(\s*\)/g, '')
    .replace(/(?<=\S)[ \t]{2,}/g, ' ')
    .trimEnd()
    .replace(/\s*[-\u2013\u2014\u2015]+$/, ':');
  if (text.replaceAll('**', '').trimEnd().endsWith(':')) {
    // A label whose link is gone: cut it off its sentence, or drop the line when it was nothing else.
    const label = text.match(/^(.*[.!?)])[\s*]+[^.!?:]{0,60}:(?:\*\*)?$/);
    if (label) text = label[1]!;
    else if (!/[.!?]/.test(text)) return null;
  }
  // A list marker with nothing after it, such as "2.", goes too, and so does a line that held
  // nothing but the link.
  return /^\s*(?:[-*]|\d+\.)?\s*$/.test(text) ? null : text;
}

/** An answer without the links and identifiers of creations that are drawn already. */
export function cleanCreationText(text: string, shown: ReadonlySet<string>): string {
  if (shown.size === 0 || text === '') return text;
  const lines = text.split('\n');
  const cleaned = lines.map((line) => cleanLine(line, shown));
  // Gives back the very same text when no line changed, so that the final trimming doesn't touch
  // it.
  if (cleaned.every((line, index) => line === lines[index])) return text;
  return cleaned
    .filter((line) => line !== null)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function linkTo(address: string): { href: string; label: string } {
  try {
    const name = new URL(address).hostname.replace(/^www\./, '').split('.')[0]!;
    return { href: address, label: t('Open in {app}', { app: name.charAt(0).toUpperCase() + name.slice(1) }) };
  } catch {
    return { href: address, label: t('Open') };
  }
}

interface Owned extends CreationRef {
  owner: ToolRow;
}

/**
 * The first row that names a creation stays its owner, however many rows ask for it later. The
 * newest status that isn't empty wins, and the first web page is kept: "queued" on row 1 and
 * "done" on row 3 give row 1 with "done".
 */
function ownersOf(tools: ToolRow[]): Map<string, Owned> {
  const owned = new Map<string, Owned>();
  for (const row of tools) {
    for (const creation of row.creations ?? []) {
      const known = owned.get(creation.id);
      owned.set(creation.id, {
        id: creation.id,
        owner: known?.owner ?? row,
        status: creation.status || known?.status || '',
        webUrl: known?.webUrl ?? creation.webUrl,
      });
    }
    for (const { creation } of row.files) {
      // A file can come from a creation that no answer has named so far. Its row becomes the
      // owner, and a later answer adds the status without moving it.
      if (creation && !owned.has(creation)) owned.set(creation, { id: creation, owner: row, status: '' });
    }
  }
  return owned;
}

/** Each creation drawn once, on the row that first named it. The same list when no row names one. */
export function foldCreations(rows: ThreadRow[]): ThreadRow[] {
  const tools = rows.filter((row): row is ToolRow => row.kind === 'tool');
  const owned = ownersOf(tools);
  if (owned.size === 0) return rows;

  // Each tool row has a list from the start, which is why the lookups by row further down can't
  // miss.
  const files = new Map<ToolRow, UiFile[]>(tools.map((row) => [row, []]));
  const shown = new Set<string>();
  for (const row of tools) {
    for (const file of row.files) {
      // One file for each creation: the first one found is drawn, on the owner's row, even if it
      // came with a later row.
      if (file.creation && shown.has(file.creation)) continue;
      const target = files.get((file.creation && owned.get(file.creation)?.owner) || row)!;
      // Another file with an address that the row has already is left out. Its creation still
      // counts as shown, as the picture is there.
      if (file.url === '' || !target.some((known) => known.url === file.url)) target.push(file);
      if (file.creation) shown.add(file.creation);
    }
  }

  const byOwner = new Map<ToolRow, Owned[]>();
  for (const creation of owned.values()) byOwner.set(creation.owner, [...(byOwner.get(creation.owner) ?? []), creation]);
  const last = rows.at(-1);
  // The turn is under way while the thread ends in a tool's row or in an answer that is still
  // being written.
  const going = last?.kind === 'tool' || (last?.kind === 'assistant' && last.streaming);
  const lastUser = rows.findLastIndex((row) => row.kind === 'user');
  return rows.map((row, index) => {
    if (row.kind === 'assistant') {
      // Needs the full set of shown creations, so the files have to be dealt out before the rows
      // are mapped.
      const text = cleanCreationText(row.text, shown);
      return text === row.text ? row : { ...row, text };
    }
    if (row.kind !== 'tool') return row;
    const next = files.get(row)!;
    const mine = byOwner.get(row) ?? [];
    // Waiting is shown only for a picture row after the person's last message, while the turn goes
    // on, and only if one of its creations is neither drawn nor failed. A job left over from an
    // earlier turn doesn't spin forever.
    const pending = Boolean(row.image) && going && index > lastUser && mine.some(({ id, status }) => !shown.has(id) && !FAILED.test(status));
    const page = mine.find(({ id, webUrl }) => webUrl && shown.has(id))?.webUrl;
    const sameFiles = next.length === row.files.length && next.every((file, at) => file === row.files[at]);
    // An unchanged row stays the same object, so whoever compares rows by identity sees no change.
    if (sameFiles && !pending && !page) return row;
    // Only a row that ended well is set back to running; one with another status keeps it.
    return { ...row, files: next, ...(pending && row.status === 'ok' ? { status: 'running' as const } : {}), ...(page ? { link: linkTo(page) } : {}) };
  });
}
