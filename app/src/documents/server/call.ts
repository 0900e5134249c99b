/** Carries out one tool call and answers what the agent reads. */
import { existsSync } from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import type { ToolOf } from '@agent-vantle/contract/agent-tools';
import { WriteRefused } from '../../base/write-into';
import { knownVersion, type Versions, watchWriting } from '../../base/written-files';
import { blocksOf, type DocumentBlock } from '../blocks';
import type { Illustrated } from '../deck/tools';
import { checkExt, DocError, editOutput, freeOutput, inside, makeFolderInProject, project, resolveRead, resolveWrite, writeInProject } from '../paths';
import { withEvidence } from './evidence';
import { READ_ONLY } from './tools';

type Arguments = Record<string, unknown>;
/**
 * Imports the library on the first call that needs it. Later calls get the same module from the
 * module cache, and a .md or .txt document never loads it.
 */
const load = async () => (await import('../library')).library;

/**
 * The first usable source wins: markdown, then text, then blocks. An empty string counts as absent
 * and falls through to the next one.
 */
function plainText({ markdown, text, blocks }: Arguments): string {
  if (typeof markdown === 'string' && markdown) return markdown;
  if (typeof text === 'string' && text) return text;
  const textOf = (block: DocumentBlock): string => {
    if (block.type === 'list') return block.items.map((item) => `- ${item}`).join('\n');
    if (block.type === 'table') return block.rows.map((row) => `| ${row.join(' | ')} |`).join('\n');
    if (block.type === 'image') return block.caption ?? block.path;
    // A block without text of its own becomes '' here and is dropped by filter(Boolean), so it
    // leaves no extra blank lines in the joined text.
    return 'text' in block ? block.text : '';
  };
  return blocksOf({ blocks }).map(textOf).filter(Boolean).join('\n\n');
}

async function createDocument(given: Arguments): Promise<string> {
  const path = resolveWrite(given.path);
  const kind = checkExt(path, ['.docx', '.pdf', '.md', '.txt'], 'A document');
  if (kind === '.pdf') return `Saved: ${path}\nPDF: ${await (await load()).pdf.createPdf(path, given)}`;
  if (kind === '.docx') return `Saved: ${path}\nWord document: ${await (await load()).create.createDocx(path, given)}`;
  // Title "T" with one paragraph "Plan" gives "# T\n\nPlan\n". Without a title the file starts
  // directly with the text.
  writeInProject(path, `${given.title ? `# ${given.title}\n\n` : ''}${plainText(given)}\n`);
  return `Saved: ${path}\nText document.`;
}

async function createSpreadsheet(given: Arguments): Promise<string> {
  const path = resolveWrite(given.path);
  const kind = checkExt(path, ['.xlsx', '.csv', '.tsv'], 'A spreadsheet');
  const { create } = await load();
  return `Saved: ${path}\n${kind === '.xlsx' ? `Excel workbook: ${await create.createXlsx(path, given)}` : `CSV: ${await create.createCsv(path, given)}`}`;
}

type Editor = (input: string, output: string, operations: unknown) => Promise<string>;
/**
 * Shared path of the three edit tools. Input and output are settled before the editor runs, so a
 * wrong extension ends the call before anything is edited. The editor's own summary ends the
 * reply.
 */
async function edit(given: Arguments, extensions: string[], editor: Editor): Promise<string> {
  const input = resolveRead(given.path);
  checkExt(input, extensions, 'The file to edit');
  // The editors write the format that they read.
  if (given.output) checkExt(String(given.output).trim(), extensions, 'The output');
  const output = editOutput(input, given);
  const result = await editor(input, output, given.operations);
  return `Saved: ${output}\n${output === input ? 'Edited in place: ' : 'Edited copy (original untouched): '}${result}`;
}

async function extract({ path, destination, overwrite }: Arguments): Promise<string> {
  const archive = resolveRead(path);
  const stem = basename(archive, extname(archive));
  // A given destination wins. Otherwise docs/box.zip inside the project unpacks to docs/box, and a
  // box.zip from outside the project goes to work/box in the project.
  const folder = destination ? String(destination) : inside(project(), archive) ? join(dirname(archive), stem) : join(project(), 'work', stem);
  // resolveWrite is given a file path, so a made-up name inside the folder goes through it and
  // dirname takes the folder back out. No .probe file is written here.
  const target = dirname(resolveWrite(join(folder, '.probe')));
  makeFolderInProject(target);
  // Only the boolean true allows replacing files; a string such as "true" counts as no.
  return `Extracted to: ${target}\n${await (await load()).archive.extractZip(archive, target, { overwrite: overwrite === true })}`;
}

type Reply = string | Illustrated;

/**
 * The Record type ties this table to the contract: a documents tool without an entry here does not
 * compile.
 */
const TOOLS: Record<ToolOf<'documents'>, (given: Arguments) => Promise<Reply>> = {
  async document_read(given) {
    const path = resolveRead(given.path);
    return (await load()).read.readDocument(path, given);
  },
  document_create: createDocument,
  spreadsheet_create: createSpreadsheet,
  presentation_create: async (given) => (await load()).slides.create(given),
  async presentation_update(given) {
    if (given.output) freeOutput(resolveRead(given.path), given.output);
    return (await load()).slides.update(given);
  },
  document_edit: async (given) => edit(given, ['.docx'], (await load()).edit.editDocx),
  spreadsheet_edit: async (given) => edit(given, ['.xlsx', '.xlsm'], (await load()).edit.editXlsx),
  presentation_edit: async (given) => edit(given, ['.pptx'], (await load()).edit.editPptx),
  async archive_create(given) {
    const path = resolveWrite(given.path);
    checkExt(path, ['.zip'], 'An archive');
    return `Saved: ${path}\nZip archive: ${await (await load()).archive.createZip(path, given.sources)}`;
  },
  archive_extract: extract,
};

const ASKS_FOR_EVIDENCE = ['document_create', 'spreadsheet_create'];
/** They make whole files from what the agent remembers, and may replace only what its chat has seen. */
export const FROM_MEMORY = [...ASKS_FOR_EVIDENCE, 'presentation_create'];

/**
 * Passes when nothing exists at the path or when the chat's version equals the present one. A file
 * saved again with the same bytes still counts as changed, as the tests show.
 */
function checkSeen(given: unknown, seen: Versions): void {
  const path = resolveWrite(given);
  if (!existsSync(path) || seen.get(path) === knownVersion(path)) return;
  throw new DocError(
    `${basename(path)} is there already, and you have not seen it as it is now, so nothing was saved. Look at it with document_read and keep what is new in it, or take another name.`,
  );
}

/**
 * Tail of the queue of writing calls. Each new one chains onto it and then takes its place.
 */
let writing: Promise<unknown> = Promise.resolve();

/** Calls that write wait for each other, so that two edits of one file both last. `seen`: what the chat knows, where somebody keeps that. */
export async function call(name: unknown, given: unknown, chat?: string, seen?: Versions): Promise<Reply> {
  const key = String(name);
  // Looks at own keys only, so a name like "toString" is an unknown tool and not a method
  // inherited from Object.
  const tool = Object.hasOwn(TOOLS, key) ? TOOLS[key as keyof typeof TOOLS] : undefined;
  if (!tool) throw new DocError(`Unknown tool ${key.slice(0, 60)}.`);
  // Arguments that aren't an object become {}, so the tool itself answers what is missing, for
  // example "Give a file path."
  const plain = typeof given === 'object' && given !== null ? (given as Arguments) : {};
  const args = ASKS_FOR_EVIDENCE.includes(key) ? withEvidence(plain, chat) : plain;
  // Reading skips the queue and doesn't wait for writers.
  if (READ_ONLY.includes(key)) return tool(args);
  const result = writing.then(() => {
    // Checked when the call's turn comes, not when it arrives, so that files written by the calls
    // ahead of it are taken into account. Without seen there is no check.
    if (seen && FROM_MEMORY.includes(key)) checkSeen(args.path, seen);
    return tool(args);
  });
  // The queue goes on from a copy that can't reject. Otherwise one failed call would make every
  // later writing call fail without running. The caller still gets the failure through result.
  writing = result.catch(() => undefined);
  return result;
}

export interface Answer {
  text: string;
  /** JPEG files in Base64. */
  pictures?: string[];
  isError?: true;
  /** Nothing that the tool foresaw: what it was loaded with may have taken harm. */
  isUnforeseen?: true;
  /** Whole paths of the files that it wrote or deleted. */
  written?: string[];
  /** The files that it worked with, as it left them. */
  known?: Versions;
}

/**
 * Turns every failure of a call into an Answer. DocError and WriteRefused carry sentences meant
 * for the agent and pass unchanged; anything else is logged, cut to 400 characters and marked
 * isUnforeseen.
 */
async function answerOf(...given: Parameters<typeof call>): Promise<Answer> {
  try {
    const reply = await call(...given);
    return typeof reply === 'string' ? { text: reply } : reply;
  } catch (error) {
    if (error instanceof DocError || error instanceof WriteRefused) return { text: error.message, isError: true };
    const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined };
    // Line breaks in the stack become spaces, so each failure takes one line of the log.
    process.stderr.write(`[documents] ${(stack ?? message).replaceAll('\n', ' ')}\n`);
    return { text: `The document tool failed: ${message.slice(0, 400)}`, isError: true, isUnforeseen: true };
  }
}

/** The answer of a call, with failures as sentences for the agent. */
export async function answer(...given: Parameters<typeof call>): Promise<Answer> {
  const { done, written, known } = watchWriting(() => answerOf(...given));
  const said = await done;
  // written is looked at only after done has settled, since the call fills it while it runs. With
  // nothing written, size is 0 and spreading 0 adds no key, so the field is absent and not an
  // empty list.
  return { ...said, ...(written.size && { written: [...written] }), known };
}
