// The desktop's own file dialogs, where their programs are installed.
import { spawn } from 'node:child_process';
import { resolve as resolvePath } from 'node:path';
import type { PickerSettings } from '../../panel/notes';

/**
 * ["png", "jpg"] becomes "*.png *.jpg", while "*" stays as it is.
 */
const patterns = (extensions: string[]) => extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`)).join(' ');

/**
 * Each value is joined to its option by "=", so a title such as "--help" is not read as an option.
 * The start gets exactly one slash at its end: "/work" becomes "/work/", which names the folder's
 * inside rather than an entry called "work".
 */
function zenityArguments({ kind, title, start, name, folders, multiple, filters }: PickerSettings): string[] {
  return [
    '--file-selection',
    `--title=${title}`,
    `--filename=${start.replace(/\/?$/, '/')}${name}`,
    ...(kind === 'save' ? ['--save', '--confirm-overwrite'] : []),
    ...(folders ? ['--directory'] : []),
    ...(multiple ? ['--multiple', '--separator=\n'] : []),
    ...filters.map((filter) => `--file-filter=${filter.name} | ${patterns(filter.extensions)}`),
  ];
}

function kdialogArguments({ kind, title, start, name, folders, multiple, filters }: PickerSettings): string[] {
  const place = `${start.replace(/\/?$/, '/')}${name}`;
  // One line for each filter, such as "Images (*.png *.jpg)", all in a single argument. It is left
  // out when folders are chosen.
  const kinds = filters.map((filter) => `${filter.name} (${patterns(filter.extensions)})`).join('\n');
  const action = kind === 'save' ? '--getsavefilename' : folders ? '--getexistingdirectory' : '--getopenfilename';
  return ['--title', title, ...(multiple ? ['--multiple', '--separate-output'] : []), action, place, ...(kinds && !folders ? [kinds] : [])];
}

/** What it wrote; undefined when the program is missing or fails, empty when the person cancelled. */
function run(program: string, args: string[], signal: AbortSignal): Promise<string | undefined> {
  return new Promise((resolve) => {
    // Aborting the signal ends the program, which takes its dialog off the screen.
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'], signal });
    let output = '';
    // Decoding in the stream keeps a character whole when its bytes arrive in two chunks.
    child.stdout.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
    // A program that isn't installed shows up here, as does an abort. A close event that may
    // follow finds the promise already settled.
    child.on('error', () => resolve(undefined));
    // Waits for close rather than exit, since output may still be on its way when the program
    // ends.
    child.on('close', (code) => resolve(code === 0 ? output : code === 1 ? '' : undefined));
  });
}

/** Undefined where the desktop has no such dialog. */
export async function askSystem(settings: PickerSettings, signal: AbortSignal, env: NodeJS.ProcessEnv = process.env): Promise<string[] | undefined> {
  // These programs choose either files or folders.
  if (process.platform !== 'linux' || (settings.files && settings.folders)) return undefined;
  const programs: [string, string[]][] = [
    ['zenity', zenityArguments(settings)],
    ['kdialog', kdialogArguments(settings)],
  ];
  // On KDE kdialog is asked first, and zenity remains as the second choice.
  if (/KDE/.test(env.XDG_CURRENT_DESKTOP ?? '')) programs.reverse();
  for (const [program, args] of programs) {
    const output = await run(program, args, signal);
    // An aborted run looks just like a failed one. Checked before the next line, it ends the
    // search; otherwise the second program or our own picker would open for a question that is
    // already settled.
    if (signal.aborted) return [];
    if (output === undefined) continue;
    // Removes just the one line break that the program adds, so a name that contains line breaks
    // survives when a single path is asked for.
    const text = output.replace(/\n$/, '');
    // The empty output of a cancelled dialog is filtered out and leaves an empty list.
    return (settings.multiple ? text.split('\n') : [text]).filter(Boolean).map((path) => resolvePath(path));
  }
  // No program could be used, so the caller shows its own picker.
  return undefined;
}
