/** The files that a tool step made, and the frame that stands for pictures still being made. */

import { type Message, type ToolPart, toolName } from '@agent-vantle/contract';
import { endsIn, mediaTypeOf, VIDEOS } from '@agent-vantle/contract/file-kinds';
import type { ImageFrame, UiFile } from '@agent-vantle/ui/rows';
import type { Creation } from '../creations';
import { videoMentions, videoTarget } from '../run-progress';
import { isHarnessNote } from './person-text';
import { DOCUMENT_TOOLS, inputPath, inputText } from './tool-summary';

/**
 * The words must end the tool's name and stand at its start or after an underscore:
 * flux_generate_image fits, generate_image_caption does not.
 */
const IMAGE_TOOL = /(?:^|_)(?:media_generate|images?_(?:generate|create|imagine)|(?:generate|create)_images?|imagine|text_to_image)$/i;
const SHAPES: Record<string, string> = { square: '1:1', landscape: '4:3', portrait: '3:4', wide: '16:9', tall: '9:16' };
const VIDEO_FILE = endsIn(VIDEOS);
const WEB_PAGE = /\.html?$/i;
/**
 * Wider than WEB_PAGE: this decides whether a written file belongs to a web project at all, the
 * other which of those files to prefer.
 */
const WEB_BUILD = /\.html?$|(?:^|[\\/])package\.json$|\.(?:jsx|tsx|vue|svelte)$|(?:^|[\\/])vite\.config\.(?:[cm]?js|[cm]?ts)$/i;
/**
 * An address ends at white space, a quote or a bracket, so one in parentheses is found without
 * them. This pattern and the next are global: use them with match or matchAll, since test would
 * carry its position over to the next call.
 */
const PICTURE_ADDRESS = /https:\/\/[^\s"'<>()[\]?]+\.(?:png|jpe?g|webp|gif|avif)(?:\?[^\s"'<>()[\]]*)?(?=[\s"'<>()[\]]|$)/gi;
/**
 * Letters and marks of any script may stand in a name. A path has to begin at a line start or
 * after a space, quote, equals sign or opening parenthesis, which keeps pieces of web addresses
 * out.
 */
const PICTURE_PATH = /(?<=^|[\s"'=(])[\p{L}\p{M}\p{N}_.~-]+(?:[\\/][\p{L}\p{M}\p{N}_.~-]+)*\.(?:png|jpe?g|webp|gif)(?=$|[\s"'),;:])/gimu;
const ANCHORED = /^(?:[\\/~]|[a-z]:)/i;

const COMMAND_TOOLS = new Set(['shell', 'bash']);
const unique = <T>(list: T[]) => [...new Set(list)];
const isWeb = (address: string) => /^https:\/\//i.test(address);

function lastSegment(address: string, otherwise: string): string {
  try {
    return decodeURIComponent(new URL(address).pathname.split('/').at(-1) ?? '') || otherwise;
  } catch {
    return otherwise; // not an address, or escapes that don't decode
  }
}

/** The folder that a command changes into first: its file names are relative to it. */
function leadingFolder(command: string): string {
  // Only a cd at the very start, joined on by &&, counts. The quoted forms come first so that a
  // folder name may contain spaces.
  const match = command.match(/^\s*cd\s+(?:"([^"]+)"|'([^']+)'|(\S+))\s*&&/);
  return (match?.[1] ?? match?.[2] ?? match?.[3] ?? '').replace(/[\\/]+$/, '');
}

/**
 * With the folder "out", final.mp4 becomes out/final.mp4, while /tmp/final.mp4 stays as it is.
 */
const inFolder = (folder: string, path: string) => (folder && !ANCHORED.test(path) ? `${folder}/${path}` : path);

/**
 * An empty url marks a file on disk, whose path is then its name; filesOf relies on this when it
 * compares files.
 */
export function videoFile(reference: string, id: string): UiFile {
  return { id, name: reference, url: isWeb(reference) ? reference : '', kind: 'video' };
}

export function generatedImages(part: ToolPart): UiFile[] {
  const name = toolName(part.tool);
  if (part.status !== 'completed' || !IMAGE_TOOL.test(name)) return [];
  const output = part.output ?? '';
  // The numbered lines of media_generate are taken whatever their address ends in. For other tools
  // only an address with a picture's ending counts, since their output may hold other links.
  const addresses =
    name === 'media_generate' ? [...output.matchAll(/^\d+\. (https:\/\/\S+)/gim)].map((match) => match[1]!) : (output.match(PICTURE_ADDRESS) ?? []);
  const caption = inputText(part, 'prompt').trim().slice(0, 500);
  // Repeats go before the cut, so they do not use up the eight places. Ids follow the position,
  // which keeps them the same as long as the output is the same.
  return unique(addresses)
    .slice(0, 8)
    .map((url, index) => ({
      id: `${part.id}:img${index}`,
      name: lastSegment(url, `image-${index + 1}.png`),
      url,
      kind: 'image' as const,
      ...(caption ? { caption } : {}),
    }));
}

/**
 * The step's status is not looked at, so finished creations can show while the step is still
 * running. One without an address is left out until it has one. The id comes from the creation, so
 * it does not shift when others join.
 */
export function creationFiles(part: ToolPart, creations: Creation[]): UiFile[] {
  return creations.flatMap(({ id, url }) => {
    if (!url) return [];
    const name = lastSegment(url, 'creation');
    const mediaType = mediaTypeOf(name);
    const kind = mediaType?.startsWith('image/') ? ('image' as const) : ('file' as const);
    return [{ id: `${part.id}:${id}`, name, url, kind, creation: id, ...(mediaType ? { mediaType } : {}) }];
  });
}

/**
 * For a command the names come from what was asked for, for other tools from what they answered.
 */
export function producedVideos(part: ToolPart): UiFile[] {
  let found: string[];
  if (COMMAND_TOOLS.has(toolName(part.tool))) {
    const command = inputText(part, 'command');
    // Who renders a film often takes pictures of it in the same breath.
    const targets = part.exit ? [] : command.split(/&&|;|\n/).map(videoTarget);
    // The folder is read from the whole command, because the split has put its cd into a piece of
    // its own.
    found = targets.filter((target) => VIDEO_FILE.test(target)).map((target) => inFolder(leadingFolder(command), target));
  } else {
    found = videoMentions(part.output ?? '');
  }
  return unique(found)
    .slice(0, 4)
    .map((reference, index) => videoFile(reference, `${part.id}:video${index}`));
}

/**
 * Looks in the command and in the last 8,000 characters of its output. A command with an exit code
 * other than zero yields nothing.
 */
export function producedImages(part: ToolPart): UiFile[] {
  if (!COMMAND_TOOLS.has(toolName(part.tool)) || part.exit) return [];
  const command = inputText(part, 'command');
  const inputs = new Set([...command.matchAll(/(?:^|\s)-i\s+(?:"([^"]*)"|'([^']*)'|(\S+))/g)].map((match) => match[1] ?? match[2] ?? match[3]));
  const folder = leadingFolder(command);
  const found = `${command}\n${(part.output ?? '').slice(-8_000)}`.match(PICTURE_PATH) ?? [];
  // Inputs are compared before the folder is added, because the set holds them as they were
  // written. After that, two spellings that lead to the same path count once.
  return unique(found.filter((path) => !inputs.has(path) && !path.includes('%')).map((path) => inFolder(folder, path)))
    .slice(0, 40)
    .map((name, index) => ({ id: `${part.id}:img${index}`, name, url: '', kind: 'image' as const }));
}

/** Pictures that come inside an answer are for the agent's eyes, such as those of a page check: there is no file to show. */
function returnedFiles(part: ToolPart): UiFile[] {
  // Takes the given name, then the decoded end of the address, then its raw end, and "file" when
  // all of these are empty.
  return (part.files ?? [])
    .filter(({ uri }) => !uri.startsWith('data:'))
    .map(({ uri, mime, name }) => ({
      id: `${part.id}:${uri}`,
      name: name || lastSegment(uri, uri.split(/[\\/]/).at(-1) ?? '') || 'file',
      url: '',
      mediaType: mime,
    }));
}

/** What they answer may name files, but they made none. */
const READING = new Set(['read', 'grep', 'glob', 'list', 'skill', 'document_read', 'web_fetch', 'web_search']);

/**
 * Gathers from the surest source to the least sure: what the step was told to write, what it
 * reports as saved, made or returned, and last what its text mentions. A later find is added only
 * if it is new.
 */
export function filesOf(part: ToolPart, creations: Creation[] = []): UiFile[] {
  const name = toolName(part.tool);
  const done = part.status === 'completed';
  const local = (path: string): UiFile => ({ id: `${part.id}:${path}`, name: path, url: '' });
  // The agent has named its results here, so the rest of the output is not searched: "see c.mp4"
  // adds nothing. Blank entries and those that are not text are dropped.
  if (done && name === 'deliverables') {
    const files = part.input?.files;
    const named = Array.isArray(files) ? files.filter((file): file is string => typeof file === 'string').map((file) => file.trim()) : [];
    return unique(named.filter(Boolean)).map(local);
  }
  const files: UiFile[] = [];
  if (done && (name === 'write' || name === 'edit') && inputPath(part)) files.push(local(inputPath(part)));
  if (done && DOCUMENT_TOOLS.has(name)) files.push(...unique(savedPaths(part)).map(local));
  // Known creations take the place of addresses read from the output, so the same picture does not
  // appear twice.
  files.push(...(creations.length > 0 ? creationFiles(part, creations) : generatedImages(part)), ...returnedFiles(part));
  // A running or failed step may already have creations or returned files; names found in its text
  // wait for completion.
  if (!done) return files;
  // Files on disk all share the empty url, so only real addresses are compared. It looks at the
  // list as it stands when called, so pictures are checked against the videos just added.
  const isNew = (file: UiFile) => !files.some((known) => known.name === file.name || (file.url !== '' && known.url === file.url));
  if (creations.length === 0 && !READING.has(name)) files.push(...producedVideos(part).filter(isNew));
  files.push(...producedImages(part).filter(isNew));
  return files;
}

/** The paths that a documents tool reports as "Saved: <path>". */
export const savedPaths = (part: ToolPart) => [...(part.output ?? '').matchAll(/^Saved: (.+)$/gm)].map((match) => match[1]!.trim()).filter(Boolean);

/** The placeholder frame of an image tool; nothing for any other tool. */
export function imageHint(part: ToolPart, usualWait?: number): ImageFrame | undefined {
  const name = toolName(part.tool);
  if (!IMAGE_TOOL.test(name)) return undefined;
  const input = part.input ?? {};
  // The first of these keys that is present wins, even when its value is unusable: anything but a
  // whole number gives 1.
  const count = Number(input.count ?? input.num_images ?? input.n ?? 1);
  const shape = String(input.aspect ?? input.aspectRatio ?? input.aspect_ratio ?? '');
  // A ratio such as 21:9 passes as it is, and a word such as "Wide" is looked up without regard to
  // case, giving 16:9. A usual wait above zero takes precedence over the fixed estimates.
  return {
    count: Number.isInteger(count) ? Math.min(4, Math.max(1, count)) : 1,
    aspect: /^\d{1,2}:\d{1,2}$/.test(shape) ? shape : Object.hasOwn(SHAPES, shape.toLowerCase()) ? SHAPES[shape.toLowerCase()]! : '1:1',
    etaMs: usualWait && usualWait > 0 ? usualWait : name === 'media_generate' ? 10_000 : 30_000,
  };
}

/** The web page or app that the last task wrote; what the application adds to a task belongs to it. */
export function lastTurnWebFile(history: readonly Message[]): string | undefined {
  // Without a message from a person this is -1, and the search then covers the whole history.
  const start = history.findLastIndex((message) => message.role === 'user' && !isHarnessNote(message.text));
  const written = history
    .slice(start + 1)
    .flatMap((message) => message.parts)
    .filter((part): part is ToolPart => part.kind === 'tool' && part.status === 'completed' && ['write', 'edit'].includes(toolName(part.tool)))
    .map(inputPath)
    .filter((path) => WEB_BUILD.test(path));
  // Files stand in the order they were written, so the first page wins over later ones; without a
  // page the first project file is used, or nothing.
  return written.find((path) => WEB_PAGE.test(path)) ?? written[0];
}
