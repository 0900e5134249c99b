/** The system's own programs for a folder or a file. */
import { execFile, spawn } from 'node:child_process';
import { basename, extname } from 'node:path';
import { promisify } from 'node:util';
import { POWERSHELL, windowsProgram } from '@agent-vantle/system/programs';

const run = promisify(execFile);
/**
 * A program that hangs is stopped after four seconds, which then counts as no answer.
 */
const LIMITS = { timeout: 4000, maxBuffer: 64 * 1024, windowsHide: true };

export function openTerminal(folder: string, platform: NodeJS.Platform = process.platform): void {
  // On Windows, `start` takes its first quoted text as the window title, hence the empty pair. The
  // arguments go through verbatim so that these quotes survive.
  const [command, args, options]: [string, string[], object] =
    platform === 'win32'
      ? [windowsProgram('cmd.exe'), ['/c', 'start "" %ComSpec% /K'], { windowsVerbatimArguments: true, windowsHide: false }]
      : platform === 'darwin'
        ? ['open', ['-a', 'Terminal', folder], {}]
        : ['x-terminal-emulator', [], {}];
  // The folder is handed over as the working directory, which only macOS also gets as an argument.
  // The platform's options come last so that they can override the shared ones.
  const child = spawn(command, args, { cwd: folder, detached: true, stdio: 'ignore', ...options });
  // A system without that terminal has nothing to show; the folder itself stays one click away.
  child.on('error', () => {});
  // Together with `detached` this lets the app quit while the terminal stays open.
  child.unref();
}

/**
 * The user's own choice comes before the system-wide one. A plain application name is printed
 * alone; otherwise the open command comes first and its program's description second. Names
 * beginning with "@" point to a resource and are passed over.
 */
const WINDOWS_SCRIPT = `
$ext = $env:AV_EXTENSION
$choice = (Get-ItemProperty -ErrorAction SilentlyContinue "HKCU:\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\FileExts\\$ext\\UserChoice").ProgId
if (-not $choice) { $choice = (Get-ItemProperty -ErrorAction SilentlyContinue "Registry::HKEY_CLASSES_ROOT\\$ext").'(default)' }
if (-not $choice) { exit }
$name = (Get-ItemProperty -ErrorAction SilentlyContinue "Registry::HKEY_CLASSES_ROOT\\$choice\\Application").ApplicationName
if ($name -and -not $name.StartsWith('@')) { $name; exit }
$command = (Get-ItemProperty -ErrorAction SilentlyContinue "Registry::HKEY_CLASSES_ROOT\\$choice\\shell\\open\\command").'(default)'
$command
if ($command -match '^"([^"]+)"' -or $command -match '^(.+?\\.exe)') { if (Test-Path $Matches[1]) { (Get-Item $Matches[1]).VersionInfo.FileDescription } }
`;

const MAC_SCRIPT = `
on run argv
  use framework "AppKit"
  set found to current application's NSWorkspace's sharedWorkspace()'s URLForApplicationToOpenURL:(current application's NSURL's fileURLWithPath:(item 1 of argv))
  if found is missing value then return ""
  return (found's lastPathComponent()) as text
end run
`;

/** The program's name in the two lines that Windows gives: its open command and its description. */
function windowsAppName(output: string): string {
  const lines = output
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
  if (lines.length === 0) return '';
  // A single line without ".exe" is taken as the application name, not a command.
  if (lines.length === 1 && !/\.exe/i.test(lines[0])) return lines[0].slice(0, 60);
  const described = (lines[1] ?? '').replace(/\s+/g, ' ');
  // Overlong descriptions and ones that just say "app" or "application" give way to the program's
  // file name.
  if (described && described.length <= 60 && !/^(app|application)$/i.test(described)) return described;
  // Backslashes become slashes so that `basename` works on any platform: "C:\Tools\viewer.exe"
  // "%1" gives "viewer".
  const program = basename((/^"([^"]+)"|^(.+?\.exe)/i.exec(lines[0])?.slice(1).find(Boolean) ?? '').replaceAll('\\', '/')).replace(/\.exe$/i, '');
  // These two only host or choose other programs, so their names would tell the user nothing.
  return /^(rundll32|openwith)$/i.test(program) ? '' : program;
}

/**
 * Answers by platform and extension, kept while the process runs. Empty ones are kept too, so a
 * failed lookup is not repeated.
 */
const known = new Map<string, string>();

/** The display name of the program that opens such a file, or "". */
export async function defaultAppName(file: string, platform: NodeJS.Platform = process.platform): Promise<string> {
  const extension = extname(file).toLowerCase();
  // The extension ends up in registry paths within the script, so only a dot and up to twelve
  // letters or digits get through.
  if (!/^\.[a-z0-9]{1,12}$/.test(extension)) return '';
  const key = `${platform}${extension}`;
  const before = known.get(key);
  if (before !== undefined) return before;
  let name = '';
  try {
    if (platform === 'win32') {
      const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', WINDOWS_SCRIPT];
      // The extension travels as an environment variable, which leaves the script text the same
      // for every file.
      name = windowsAppName((await run(POWERSHELL, args, { ...LIMITS, env: { ...process.env, AV_EXTENSION: extension } })).stdout);
    } else if (platform === 'darwin') {
      name = (await run('/usr/bin/osascript', ['-e', MAC_SCRIPT, file], LIMITS)).stdout.trim().replace(/\.app$/, '');
    }
  } catch {
    // No answer counts as no known program.
  }
  known.set(key, name);
  return name;
}
