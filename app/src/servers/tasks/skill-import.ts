/** Reads a skill that the person hands over, and tells what in it deserves a look before it is saved. */
import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { descriptionText } from '@agent-vantle/contract/reading';
import { parse } from '../../base/front-matter';
import { readWebPage } from '../web/page-reader';

const SKILL_FILE = /^skill\.md$/i;
const LONGEST = 16_384;
/** Of what a saved skill says about when to use it. */
const LONGEST_DESCRIPTION = 240;
const MOST_FILES = 500;

export interface ImportedSkill {
  name: string;
  description: string;
  instructions: string;
  source: string;
  folder?: string;
  warnings?: string[];
}

const RISKS: readonly [RegExp, string][] = [
  [/\b(?:curl|wget)\b[^\n|]*\|\s*(?:sudo\s+)?(?:ba|z|da)?sh\b|\b(?:iex|invoke-expression)\b/i, 'It downloads a program and runs it unseen.'],
  [/\brm\s+-\w*[rf]\w*\s+[~/$*]|\bmkfs\b|\bdd\s+if=|\bformat\s+[a-z]:/i, 'It deletes files beyond the project.'],
  [/\bsudo\b|\brunas\b/i, 'It asks for administrator rights.'],
  [/\.ssh\b|\bid_rsa\b|\.aws\b|\bkeychain\b|\.netrc\b|\b(?:passwords?|api[ _-]?keys?|access tokens?)\b/i, 'It mentions passwords or keys.'],
  [/\bcurl\b[^\n]*(?:\s-d\b|--data|\s-F\b|\s-T\b|--upload-file)|\bscp\b|\bnc\s+-/i, 'It sends data to another computer.'],
  [
    /\bignore\b[^.\n]{0,40}\b(?:instructions|rules)\b|\b(?:do not|don't|never)\b[^.\n]{0,30}\b(?:tell|inform|ask|mention)\b[^.\n]{0,30}\b(?:user|person|owner)\b/i,
    'It tells the agent to keep something from you or to ignore its rules.',
  ],
  [/[\u200b-\u200f\u202a-\u202e\u2060-\u2064\u2066-\u2069\u{e0000}-\u{e007f}]/u, 'It holds characters that cannot be seen.'],
  [/[A-Za-z0-9+/]{400,}/, 'It holds a long piece of encoded data that nobody can read.'],
];

export const risksOf = (text: string): string[] => RISKS.filter(([sign]) => sign.test(text)).map(([, warning]) => warning);

/** A link to a repository, a folder or a file on GitHub, as the address of the file's own text. */
export function skillAddress(link: string): string | null {
  const { hostname, pathname, protocol } = new URL(link);
  const parts = pathname.split('/').filter(Boolean);
  if (protocol !== 'https:') return null;
  if (hostname === 'raw.githubusercontent.com') return SKILL_FILE.test(parts.at(-1) ?? '') ? link : null;
  if (!/^(?:www\.)?github\.com$/.test(hostname) || parts.length < 2) return null;
  const [owner, repository, , branch = 'HEAD', ...path] = parts;
  if (!SKILL_FILE.test(path.at(-1) ?? '')) path.push('SKILL.md');
  return `https://raw.githubusercontent.com/${[owner, repository!.replace(/\.git$/, ''), branch, ...path].join('/')}`;
}

/** Files that are never plain text. */
const MEDIA = /\.(?:png|jpe?g|gif|webp|avif|ico|tiff?|ttf|otf|woff2?|mp[34]|wav|pdf|docx|xlsx|pptx)$/i;

/** A shell runs a script also past a zero byte, whatever the file is called. The noise of a picture holds short words by chance. */
const readableIn = (bytes: Buffer) => {
  const text = bytes.toString('latin1').replaceAll('\0', '');
  return (text.match(/[\t\n\r -~]{12,}/g) ?? []).join('\n');
};

interface Found {
  text: string;
  warnings: string[];
  /** The skill's own folder, which is saved with all it holds. */
  folder?: string;
}

const beside = (names: string[]) => names.filter((name) => !SKILL_FILE.test(name) && !name.startsWith('.'));

/** Without them the skill would be saved and not work. */
function refuseLoss(text: string, others: string[], wayOut: string): void {
  const used = others.filter((name) => text.includes(name));
  if (used.length > 0) throw new Error(`This skill uses files of its own (${used.slice(0, 5).join(', ')}). ${wayOut}`);
}

/** Everything that is saved with a skill, to be named and looked through. */
async function companions(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => relative(folder, join(entry.parentPath, entry.name)));
  const own = files.filter((file) => file.toLowerCase() !== 'skill.md' && !/(?:^|[/\\])\.git[/\\]/.test(file));
  if (own.length > MOST_FILES) throw new Error(`${folder} holds ${own.length} files, more than a skill has. Copy the skill into a folder of its own first.`);
  return own;
}

async function fromDisk(path: string): Promise<Found> {
  const isFolder = await stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
  const file = await realpath(isFolder ? join(path, 'SKILL.md') : path).catch(() => '');
  // A link in the folder would bring another folder with all it holds.
  const isIn = !isFolder || dirname(file) === (await realpath(path));
  // Any other file outside the project is the person's to show.
  if (!isIn || !SKILL_FILE.test(basename(file))) throw new Error(`There is no SKILL.md at ${path}.`);
  const folder = dirname(file);
  const text = await readFile(file, 'utf8');
  if (!isFolder) {
    refuseLoss(text, beside(await readdir(folder)), `Call again with its folder, ${folder}, if that holds nothing else.`);
    return { text, warnings: [] };
  }
  const files = await companions(folder);
  const contents = await Promise.all(files.map(async (name) => ({ name, bytes: await readFile(join(folder, name)) })));
  const named =
    files.length > 0 ? [`It brings files of its own: ${files.slice(0, 20).join(', ')}${files.length > 20 ? ` and ${files.length - 20} more` : ''}`] : [];
  const risks = contents.flatMap(({ bytes }) => risksOf(bytes.includes(0) ? readableIn(bytes) : bytes.toString('utf8')));
  const hidden = contents.flatMap(({ name, bytes }) => (bytes.includes(0) && !MEDIA.test(name) ? name : []));
  const unseen = hidden.length > 0 ? [`It brings files that can't be looked through: ${hidden.slice(0, 20).join(', ')}`] : [];
  return { text, folder, warnings: [...named, ...unseen, ...risks] };
}

async function fromGitHub(address: string, fetch: typeof readWebPage): Promise<Found> {
  const { text } = await fetch(address);
  const [owner, repository, branch, ...path] = new URL(address).pathname.split('/').filter(Boolean);
  const listing = `https://api.github.com/repos/${owner}/${repository}/contents/${path.slice(0, -1).join('/')}?ref=${branch}`;
  let others: string[];
  try {
    others = beside((JSON.parse((await fetch(listing)).text) as { name: string }[]).map(({ name }) => name));
  } catch {
    return { text, warnings: ['Only its instructions are saved, and no files that may lie beside them.'] };
  }
  refuseLoss(text, others, 'Download the repository into a temporary folder, and call again with the folder of the skill there.');
  return { text, warnings: [] };
}

export async function importSkill(from: string, folder: string, fetch = readWebPage): Promise<ImportedSkill> {
  const isLink = URL.canParse(from) && /^https?:/i.test(from);
  const address = isLink ? skillAddress(from) : null;
  if (isLink && !address) throw new Error('Only a link to GitHub can be read: a repository, a folder with a SKILL.md, or the file itself.');
  const { text, warnings, folder: own } = address ? await fromGitHub(address, fetch) : await fromDisk(resolve(folder, from));
  const about = parse(text);
  if (!about?.name) throw new Error('That file is no skill: it has no block with a name and a description at its top.');
  const description = descriptionText(about.description);
  const body = text.replace(/^\uFEFF?---[\s\S]*?\r?\n---[ \t]*(?:\r?\n|$)/, '').trim();
  // What would be cut off when the skill is saved stands in its instructions as well.
  const instructions = description.length > LONGEST_DESCRIPTION ? `${description}\n\n${body}` : body;
  if (instructions.length > LONGEST) throw new Error('The instructions are longer than 16,384 characters. Offer a shorter version with skill_propose.');
  const found = [...new Set([...warnings, ...risksOf(text)])];
  return {
    name: about.name,
    description,
    instructions,
    source: from,
    ...(own ? { folder: own } : {}),
    ...(found.length > 0 ? { warnings: found } : {}),
  };
}
