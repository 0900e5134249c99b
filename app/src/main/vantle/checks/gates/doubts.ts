/** Facts that speak against an answer: each may have a good reason, which only the agent knows. */
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import type { Message, ToolPart } from '@agent-vantle/contract';
import { anyOf, DELIVERIES, DRAWINGS, endsIn, PICTURES } from '@agent-vantle/contract/file-kinds';
import { lookIn, readCommand } from '@agent-vantle/shell-words';
import { textsIn } from '../deliverables/turn-check';
import { isAnswer, isTool, isWriting, toolsOf } from './job';

const CODE_OR_ADDRESS = /```[\s\S]*?(?:```|$)|https?:\/\/\S+/g;
const DELIVERED = new RegExp(`[\\p{L}\\p{M}\\p{N}_()+.-]*[\\p{L}\\p{M}\\p{N}_)]\\.(?:${anyOf(DELIVERIES, ['csv'])})(?![A-Za-z0-9_/-])`, 'giu');
const ANY_NAME = /[^\s"'`<>|;&()]+\.[a-z][a-z0-9]{1,4}\b/gi;
const PLACE = /(?:~|(?<![\w.:/\\~])(?:[a-z]:)?)[\\/][^\s"'`<>|;&()]*/gi;

/** Paths named by the steps that may have made files anywhere: others can name what the agent has no leave to read. */
export const pathsIn = (steps: ToolPart[]): string[] => {
  const makes = (part: ToolPart) => isWriting(part) || (isTool(part, 'shell', 'bash') && !lookIn(String(part.input.command ?? '')));
  const texts = textsIn(steps.filter((part) => part.status === 'completed' && makes(part)).map(({ input, output }) => [input, output]));
  return [...new Set(texts.flatMap((text) => [...(text.length < 4096 && !text.includes('\n') ? [text] : []), ...(text.match(ANY_NAME) ?? [])]))];
};

/** The names of all files below a folder; what is closed to us has none. */
async function namesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const names = entries.map(({ name }) => name);
  for (const entry of entries) if (entry.isDirectory()) for (const name of await namesIn(join(folder, entry.name))) names.push(name);
  return names;
}

/** Files that the answer names and that are nowhere: not in the folder, nor where the person or a step has sent them. */
export async function missingFiles(answer: string, request: string, root: string, job: Message[]): Promise<string[]> {
  const named = [...new Set(answer.replace(CODE_OR_ADDRESS, ' ').match(DELIVERED) ?? [])];
  if (!named.length) return [];
  const inFolder = await namesIn(root);
  // What a step has moved or removed may be spoken of.
  const gone = job.flatMap((message) => (isAnswer(message) ? (message.changed ?? []) : [])).map((path) => basename(path));
  const places = [answer, request, ...textsIn(toolsOf(job).map(({ input }) => input))]
    .flatMap((text) => text.match(PLACE) ?? [])
    .map((path) => resolve(root, path.replace(/^~/, homedir())));
  const isThere = (name: string) =>
    [...inFolder, ...gone].some((known) => known.endsWith(name)) || places.some((place) => existsSync(basename(place) === name ? place : join(place, name)));
  return named.filter((name) => !isThere(name)).map((name) => `the answer names ${name}, but there is no such file`);
}

const PICTURE = endsIn(PICTURES, DRAWINGS);
const FORMATS: [name: string, words: string, files: RegExp][] = [
  ['PDF', 'pdfs?', /\.pdf$/i],
  ['Word', 'word|docx?|وورد|ворд', /\.(?:docx?|odt)$/i],
  ['Excel', 'excel|xlsx?|إكسل|اكسل|эксель', /\.(?:xls[xm]?|ods|csv)$/i],
  ['PowerPoint', 'powerpoint|pptx?', /\.(?:pptx?|odp)$/i],
  ['ZIP', 'zip(?!\\W*code)', /\.zip$/i],
  ['MP3', 'mp3s?', /\.mp3$/i],
  ['MP4', 'mp4s?', /\.mp4$/i],
  ['picture', 'png|jpe?g|pictures?|images?|bild(?:er)?|im[aá]gen(?:es)?|imagens?|صورة?|картин\\p{L}+|resim|画像|이미지', PICTURE],
];

/** Two, three and so on, in the languages of the window. */
const NUMBERS = [
  'two zwei deux dos dois duas iki два две दो اثنان',
  'three drei trois tres três üç три तीन ثلاث ثلاثة',
  'four vier quatre cuatro quatro dört четыре चार أربع أربعة',
  'five fünf cinq cinco beş пять पाँच خمس خمسة',
  'six sechs seis altı шесть छह ست ستة',
  'seven sieben sept siete sete yedi семь सात سبع سبعة',
  'eight acht huit ocho oito sekiz восемь आठ ثماني ثمانية',
  'nine neun neuf nueve nove dokuz девять नौ تسع تسعة',
  // Without the Turkish one, which other languages are full of.
  'ten zehn dix diez dez десять दस عشر عشرة',
].map((words) => words.split(' '));

const numberOf = (word = ''): number => Number(word) || NUMBERS.findIndex((words) => words.includes(word.toLowerCase())) + 2 || 0;
const COUNT = `(?<![\\p{L}\\p{M}\\d.,:/×-])(?:[2-9]|1[0-2]|${NUMBERS.flat().join('|')})(?![\\p{L}\\p{M}\\d.,:/×%-])`;
const COUNTS = new RegExp(COUNT, 'giu');
const SIZE = /\d{3,4} ?[x×] ?\d{3,4}/;

/** Something was made, but not all of it in the format or number that the message names. */
export function shortfalls(request: string, made: string[]): string[] {
  if (!made.length) return [];
  const text = request.replace(ANY_NAME, ' ');
  const formats = FORMATS.flatMap(([name, words, files]) => {
    const found = new RegExp(`(?:(${COUNT})\\s+(?:\\S+\\s+)?)?(?<![a-z])(?:${words})(?![a-z])`, 'iu').exec(text);
    const there = made.filter((file) => files.test(file)).length;
    const wanted = found ? Math.max(1, numberOf(found[1])) : 0;
    return there < wanted ? [`the message speaks of ${found![0].trim()}, and ${there || 'no'} ${name} file was made`] : [];
  });
  const pictures = made.filter((file) => PICTURE.test(file)).length;
  const most = Math.max(0, ...(text.match(COUNTS) ?? []).map(numberOf));
  // With a single picture, "three" mostly counts what is to be seen in it.
  const isSeries = pictures > 1 || (pictures === 1 && SIZE.test(text));
  return !isSeries || pictures >= most ? formats : [...formats, `the message counts ${most}, and ${pictures} pictures were made`];
}

/** Steps that never ran: the person, or a rule of theirs, is against them. */
const isRefused = ({ error }: ToolPart) => /^(?:permission_rejected|permission_denied|unanswered)$/.test(error?.code ?? '');

/** Said along with other doubts, so that none of them brings the step up again. */
export const refusedSteps = (job: Message[]): string[] =>
  toolsOf(job).some(isRefused) ? ['a step was refused: that is decided. Leave it undone, do not ask for it again, and let the answer say so'] : [];

export function failedCommand(job: Message[]): string[] {
  const last = toolsOf(job).findLast((part) => isTool(part, 'shell', 'bash'));
  if (!last || isRefused(last) || (last.status !== 'error' && !last.exit)) return [];
  const command = String(last.input.command ?? '');
  // "grep" fails where there is nothing to find, and "diff" where two files differ.
  return lookIn(command) ? [] : [`the last command failed: ${command.slice(0, 200)}`];
}

const FILE_TOOL = /^(?:read|glob|grep|list|write|edit|skill|more_tools|agent-vantle-(?:documents|tasks)_.*)$/;
const FILE_COMMAND =
  /^(?:cat|cd|cp|diff|echo|grep|head|ls|mkdir|mv|pwd|rm|tail|touch|wc|git (?:add|branch|checkout|commit|diff|log|merge|mv|restore|rm|show|stash|status|switch|tag))$/;

/** A step that changes files or a repository here, and can't have sent or installed anything. Of all others that isn't known. */
export function staysHere({ tool, input }: ToolPart): boolean {
  if (tool !== 'shell') return FILE_TOOL.test(tool);
  const commands = readCommand(String(input.command ?? ''));
  return !!commands?.every(({ words }) => FILE_COMMAND.test(words.slice(0, words[0] === 'git' ? 2 : 1).join(' ')));
}

/** Sources that nobody has read: the answer links to pages that couldn't be opened. */
export function unopenedPages(answer: string, job: Message[]): string[] {
  const linked = new Set(answer.match(/https?:\/\/[^\s<>()[\]"'`*|]+/g)?.map((url) => url.replace(/[.,;:!?]+$/, '')));
  const visits = toolsOf(job).filter((part) => isTool(part, 'web_fetch'));
  const opened = new Set(visits.filter(({ status }) => status === 'completed').map(({ input }) => input.url));
  const failed = new Set(visits.filter(({ status, input }) => status === 'error' && !opened.has(input.url)).map(({ input }) => String(input.url)));
  return [...failed].filter((url) => linked.has(url)).map((url) => `the answer links to ${url}, but that page could not be opened`);
}
