/** Which of the files that a turn wrote is worth a card. */
import type { UiFile } from '../rows';

const baseName = (path: string): string => path.split(/[\\/]/).at(-1)!;

const plainPath = (name: string): string => name.replace(/[\\/]+/g, '/').replace(/^(?:\.\/)+/, '');

/** One file has one key: its path from the chat's folder, or its address without what changes with each reading. */
export const fileKey = ({ name, url }: UiFile): string => (url ? url.split('?')[0]! : plainPath(name));

const isTail = (short: string, long: string) => `/${long}`.endsWith(`/${short}`);

/** Whether two spellings may mean one file: in a text or a program's output the folders before it are often left out. */
export function maybeSameFile(a: string, b: string): boolean {
  const [one, other] = [plainPath(a), plainPath(b)];
  return isTail(one, other) || isTail(other, one);
}

/** Programs name files from wherever they run: such a name is no second file beside the one whose whole path is known. */
const isSpelledOut = (file: UiFile, files: readonly UiFile[]) =>
  !file.url && file.kind !== undefined && files.some((other) => !other.url && fileKey(other) !== fileKey(file) && isTail(fileKey(file), fileKey(other)));

/** What was found on the web and then saved, or the other way round: the later one counts. */
const isTakenOver = (file: UiFile, later: readonly UiFile[]) => later.some((other) => !other.url !== !file.url && maybeSameFile(other.name, file.name));

/** Each file once, where it was finished: in the last row that has it. */
export function eachFileOnce<Row extends { files: UiFile[] }>(rows: readonly Row[]): Row[] {
  const all = rows.flatMap(({ files }) => files);
  const last = new Map(rows.flatMap((row) => row.files.map((file) => [fileKey(file), row] as const)));
  return rows.map((row) => {
    const own = new Map(row.files.map((file) => [fileKey(file), file]));
    const isLeft = ([key, file]: [string, UiFile]) => last.get(key) === row && !isSpelledOut(file, all) && !isTakenOver(file, all.slice(all.indexOf(file) + 1));
    return { ...row, files: [...own].filter(isLeft).map(([, file]) => file) };
  });
}

/** Files of one name get their folder beside it. */
export function tellApart(files: readonly UiFile[], among = files): UiFile[] {
  const isAlone = ({ name }: UiFile) => among.filter((other) => baseName(other.name) === baseName(name)).length < 2;
  return files.map((file) => {
    const folder = plainPath(file.name).split('/').slice(0, -1).join('/');
    return file.url || !folder || isAlone(file) ? file : { ...file, folder };
  });
}

/** Files that serve a program, not a reader. Tested on a base name. */
export const NEVER_SHOWN_FILE = /\.(?:jsonl?|ndjson|ya?ml|toml|ini|env|lock|log|map|tsbuildinfo)$|^(?:\.ds_store|thumbs\.db|package-lock\.json)$/i;
