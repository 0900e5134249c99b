// The desktop's own file dialogs, where their programs are installed.
import { spawn } from 'node:child_process';
import { basename } from 'node:path';
import type { PickerSettings } from '../../panel/notes';

const patterns = (extensions: string[]) => extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`)).join(' ');

export function zenityArguments({ kind, title, start, name, folders, multiple, filters }: PickerSettings): string[] {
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

export function kdialogArguments({ kind, title, start, name, folders, multiple, filters }: PickerSettings): string[] {
  const place = `${start.replace(/\/?$/, '/')}${name}`;
  const kinds = filters.map((filter) => `${filter.name} (${patterns(filter.extensions)})`).join('\n');
  const action = kind === 'save' ? '--getsavefilename' : folders ? '--getexistingdirectory' : '--getopenfilename';
  return ['--title', title, ...(multiple ? ['--multiple', '--separate-output'] : []), action, place, ...(kinds && !folders ? [kinds] : [])];
}

/** Undefined when the program is missing or fails; no paths when the person cancelled. */
function run(program: string, args: string[], signal: AbortSignal): Promise<string[] | undefined> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'], signal });
    let output = '';
    child.stdout.on('data', (text) => {
      output += text;
    });
    child.on('error', () => resolve(signal.aborted ? [] : undefined));
    child.on('close', (code) => resolve(code === 0 ? output.split('\n').filter(Boolean) : code === 1 ? [] : undefined));
  });
}

export async function askSystem(settings: PickerSettings, signal: AbortSignal, env: NodeJS.ProcessEnv = process.env): Promise<string[] | undefined> {
  // These programs choose either files or folders, and take messages from nobody.
  if (process.platform !== 'linux' || (settings.files && settings.folders)) return undefined;
  const zenity = () => run('zenity', zenityArguments(settings), signal);
  const kdialog = () => run('kdialog', kdialogArguments(settings), signal);
  const inOrder = /KDE/.test(env.XDG_CURRENT_DESKTOP ?? '') ? [kdialog, zenity] : [zenity, kdialog];
  for (const ask of inOrder) {
    const paths = await ask();
    if (paths) return paths.map((path) => (basename(path) ? path.replace(/(.)\/$/, '$1') : path));
  }
  return undefined;
}
