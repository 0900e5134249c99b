/**
 * Keeps a numbered copy of every delivered file beside it, made before the next message goes out: whatever the agent
 * then writes over it, the delivered state stays. Versions that the agent keeps by itself are not doubled.
 */

import { constants, existsSync, readFileSync, type Stats } from 'node:fs';
import { copyFile, lutimes, readdir, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, relative, resolve } from 'node:path';
import type { Message, ToolPart } from '@agent-vantle/contract';
import { SERVER_TOOLS } from '@agent-vantle/contract/agent-tools';
import { DELIVERIES, endsIn } from '@agent-vantle/contract/file-kinds';
import { record } from '@agent-vantle/contract/reading';
import { sha256OfFile } from '../../../base/digest';
import { inside } from '../../../base/inside';
import { fillInto, writeInto } from '../../../base/write-into';
import { messageOf } from '../host/errors';
import type { TurnChecksFactory } from '../host/options';
import { isTool, isWriting, toolsOf } from './gates/job';

const DELIVERABLE = endsIn(DELIVERIES);
const VERSION = /_v\d+(\.[^./\\]+)$/;
const OUTPUT_FOLDER = /(?:^|[\\/])(?:deliveries|outputs?|exports?|final)[\\/]/i;
const LARGEST = 4 * 1024 ** 3;
const MOST_VERSIONS = 9999;

interface Kept {
  /** The file's size and time at its last copy. */
  sig: string;
  last: string;
}

/** Tools of the application that write the file they name. */
const FILE_TOOLS = Object.values(SERVER_TOOLS).flatMap((tools) => Object.entries(tools).flatMap(([tool, permission]) => (permission === 'write' ? tool : [])));

/** The files that a step of the agent has written or handed over; what was refused or failed has delivered nothing. */
function deliveredIn(part: ToolPart): string[] {
  if (part.status !== 'completed') return [];
  const { files, path, filePath } = part.input;
  if (isTool(part, 'deliverables')) return Array.isArray(files) ? files.filter((file) => typeof file === 'string') : [];
  const place = path ?? filePath;
  const writes = isWriting(part) || isTool(part, ...FILE_TOOLS);
  return writes && typeof place === 'string' && OUTPUT_FOLDER.test(place) ? [place] : [];
}

export const deliveredFiles = (messages: Message[]): string[] => toolsOf(messages).flatMap(deliveredIn);

export function nextVersionName(file: string): string {
  const extension = extname(file);
  const stem = file.slice(0, file.length - extension.length);
  for (let count = 1; count <= MOST_VERSIONS; count += 1) {
    const name = `${stem}_v${count}${extension}`;
    if (!existsSync(name)) return name;
  }
  return `${stem}_v${Date.now()}${extension}`;
}

/** A numbered version of the file that holds the same already. */
async function sameVersion(file: string, { size }: Stats): Promise<string | null> {
  const versions = (await readdir(dirname(file))).filter((name) => VERSION.test(name) && name.replace(VERSION, '$1') === basename(file));
  let own: string | undefined;
  for (const name of versions) {
    const path = join(dirname(file), name);
    if ((await stat(path)).size !== size) continue;
    own ??= await sha256OfFile(file);
    if ((await sha256OfFile(path)) === own) return path;
  }
  return null;
}

/** The new copy, with the time of its original: it is no work of the next turn. */
async function copyVersion(folder: string, file: string, { atime, mtime }: Stats): Promise<string> {
  const copy = nextVersionName(file);
  const fill = async (draft: string) => {
    await copyFile(file, draft, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    await lutimes(draft, atime, mtime);
  };
  await fillInto(folder, copy, fill, { fresh: true });
  return copy;
}

function readRecord(file: string): Record<string, Kept> {
  try {
    return record(JSON.parse(readFileSync(file, 'utf8'))) as Record<string, Kept>;
  } catch {
    // Without a record every file is looked at anew.
    return {};
  }
}

/** Answers the copies made, relative to the folder. */
export async function keepVersions(folder: string, files: string[]): Promise<string[]> {
  if (!folder || !files.length) return [];
  const root = resolve(folder);
  const recordFile = join(root, '.agentvantle', 'versions.json');
  const kept = readRecord(recordFile);
  const pathIn = (file: string) => relative(root, file).replaceAll('\\', '/');
  const copies: string[] = [];
  let changed = false;
  for (const file of new Set(files.map((name) => resolve(root, name)))) {
    if (!DELIVERABLE.test(file) || VERSION.test(file) || !inside(root, file)) continue;
    const stats = await stat(file).catch(() => null);
    if (!stats?.isFile() || !stats.size || stats.size > LARGEST) continue;
    const sig = `${stats.size}:${Math.round(stats.mtimeMs)}`;
    if (kept[pathIn(file)]?.sig === sig) continue;
    const existing = await sameVersion(file, stats).catch(() => null);
    const last = existing ?? (await copyVersion(root, file, stats).catch(() => null));
    if (!last) continue;
    if (!existing) copies.push(pathIn(last));
    kept[pathIn(file)] = { sig, last: pathIn(last) };
    changed = true;
  }
  try {
    if (changed) writeInto(root, recordFile, JSON.stringify(kept, null, 1));
  } catch {
    // The copies stay; the next message finds them.
  }
  return copies;
}

/** The finished film that a video job's plan names. */
function plannedFilm(folder: string): string[] {
  try {
    const { final } = record(record(JSON.parse(readFileSync(join(folder, 'work', 'video-plan.json'), 'utf8'))).delivery);
    return typeof final === 'string' ? [final] : [];
  } catch {
    // No film is planned here.
    return [];
  }
}

export const createVersions: TurnChecksFactory = (host) => {
  /** What each chat has delivered, read once and followed from then on. */
  const delivered = new Map<string, Set<string>>();

  async function allMessages(chat: string): Promise<Message[]> {
    const messages: Message[] = [];
    let before: string | undefined;
    do {
      const page = await host.history(chat, before);
      messages.unshift(...page.messages);
      before = page.earlier;
    } while (before);
    return messages;
  }

  return {
    observe(event) {
      if (event.type !== 'turn.part' || !event.sessionId || event.data.part.kind !== 'tool') return;
      // In a team it is a helper that hands over.
      const known = delivered.get(host.rootOf(event.sessionId));
      for (const file of known ? deliveredIn(event.data.part) : []) known?.add(file);
    },
    async prepare({ chat, folder }) {
      if (!folder) return '';
      try {
        const known = delivered.get(chat) ?? new Set(deliveredFiles(await allMessages(chat)));
        delivered.set(chat, known);
        const copies = await keepVersions(folder, [...known, ...plannedFilm(folder)]);
        if (copies.length) host.log(`versions kept: ${copies.join(', ')}`);
      } catch (error) {
        host.log(`versions: ${messageOf(error)}`);
      }
      return '';
    },
  };
};
