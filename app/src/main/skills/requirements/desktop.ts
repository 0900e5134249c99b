/** How a skill's tools are checked, asked about and installed on this computer. */
import { execFile } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { findProgram, pathFolders } from '@agent-vantle/system/programs';
import type { BrowserWindow, Dialog, MessageBoxOptions } from 'electron';
import type { Downloads } from '../../programs/downloads';
import type { Engines } from '../../programs/engines';
import type { Media, MediaToolPaths } from '../../programs/media';
import { type Approve, fileCache, type RequirementDeps } from './ensure';
import { type Requirements, toolsFor } from './rules';

/**
 * One minute for a check. A program that hangs past it is killed and counts as not working, so a
 * single tool cannot hold up `ensure` for good.
 */
const CHECK_MS = 60_000;
/**
 * Python's `sys.exit` takes a boolean as a number: a module that is not found gives `True`, so
 * exit code 1, and one that is found gives `False`, so 0. `run` then reads the exit code as its
 * answer.
 */
const FIND_MODULE = 'import importlib.util, sys; sys.exit(importlib.util.find_spec(sys.argv[1]) is None)';

export function createRequirementDeps({ media, engines, downloads }: { media: Media; engines: Engines; downloads: Downloads }): RequirementDeps {
  const windows = media.platform === 'win32';

  /** In a folder of the application's own: the working folder may be a stranger's project, and Python imports from it. */
  function run(program: string, args: string[]): Promise<boolean> {
    // The folder must exist before it can serve as `cwd`, because a missing working folder makes
    // the start itself fail and a good tool would look absent.
    mkdirSync(media.shimDir, { recursive: true });
    // `media.env()` is spread last, so its values win over the person's own under the same name.
    // SIGKILL ends a program that would ignore a milder signal at the timeout.
    const options = { env: { ...process.env, ...media.env() }, cwd: media.shimDir, timeout: CHECK_MS, killSignal: 'SIGKILL', windowsHide: true } as const;
    // The promise never rejects: a non-zero exit, a timeout and a program that does not exist all
    // arrive as `error` and become false.
    return new Promise((resolve) => {
      try {
        execFile(program, args, options, (error) => resolve(!error));
      } catch {
        // Some arguments, such as a string with a null byte in it, make `execFile` throw at once
        // instead of calling back.
        resolve(false);
      }
    });
  }
  // The cast lets any command name in; a name without an entry gives undefined, which becomes
  // null, and callers then fall back to the search path.
  const managed = (command: string) => media.resolveBinaries()[command as keyof MediaToolPaths] ?? null;
  // While there is no Python yet, each question put to it is answered with false, so `ensure`
  // counts the module as missing rather than failing.
  const python = (...args: string[]) => {
    const program = media.pythonBin();
    return program ? run(program, args) : Promise.resolve(false);
  };

  // Searches with the same environment that `run` passes on, so that what is found here is also
  // what would start there.
  const hasProgram = (command: string) => managed(command) !== null || findProgram(command, pathFolders({ ...process.env, ...media.env() })) !== null;
  /** A command that a Python package brings lies beside the application's Python, where no search path leads. */
  function offerCommand(command: string): void {
    const program = media.pythonBin();
    const file = program && join(dirname(program), command);
    // The shim is made only for a command that cannot be found otherwise, so one that the person
    // already has under that name keeps its place.
    if (!windows && file && existsSync(file) && !hasProgram(command)) media.installShimFor(command, file);
  }

  return {
    exec(command, args) {
      // This has to come before the run: just after a pip install, the check that `ensure` makes
      // would otherwise not find the package's command.
      offerCommand(command);
      return run(managed(command) ?? command, args);
    },
    // An import runs the module's code, so `ensure` asks this only when it may run things. The
    // name becomes part of the Python source, which is why `MODULE` in the rules admits nothing
    // but word characters and dots.
    importable: (module) => python('-c', `import ${module}`),
    hasProgram,
    // Looking for a module inside a package would run the package.
    hasModule: (module) => python('-I', '-c', FIND_MODULE, module.split('.')[0]!),
    // A failure leaves here as a rejection; `ensure` catches it and lists it as the reason for
    // that one tool.
    async install(source, onLine) {
      if (source.via === 'video-tools') {
        await media.ensure(onLine);
        await engines.ensureRenderEngines(onLine);
      } else if (source.via === 'pip') {
        const program = media.pythonBin();
        if (!program) throw new Error("the app's Python is not ready yet (Settings, Video tools)");
        // Package `whisper[cpu]` with version `1.2` becomes `whisper[cpu]==1.2`, which pip meets
        // with that version or not at all.
        await media.run(program, ['-m', 'pip', 'install', '--disable-pip-version-check', `${source.package}==${source.version}`], {}, onLine);
      } else if (source.via === 'npm') {
        const node = await engines.ensureNode(onLine);
        // `npm cache add` only puts the package into npm's cache; it changes no project and adds
        // no global command.
        await engines.runNode(node, node.npmCli, ['cache', 'add', `${source.package}@${source.version}`], onLine);
      } else if (source.via === 'download') {
        // On Windows `cutter` becomes `cutter.exe`, while `Cutter.EXE` keeps its name.
        const name = windows && !source.bin.toLowerCase().endsWith('.exe') ? `${source.bin}.exe` : source.bin;
        const program = join(media.shimDir, name);
        await downloads.fetchFile(source, program);
        // A file written by a download is normally not executable, and without this bit the check
        // that follows could not start it. Windows has no such bit.
        if (!windows) chmodSync(program, 0o755);
      } else throw new Error(`install source ${(source as { via: string }).via} is not allowed`);
    },
    cache: fileCache(media.managed('skill-requirements.json')),
  };
}

/** The command with which the agent runs Python where it needs a skill's packages: its own `python3` is the person's, which lacks them. */
const SKILL_PYTHON = 'skill-python';

/**
 * Gives the command name only if Python is there and at least one tool for this system comes from
 * pip or is checked by an import; otherwise undefined. The shim is put in place before the name is
 * returned, so the name can be used at once.
 */
export function pythonFor({ tools }: Requirements, media: Pick<Media, 'pythonBin' | 'installShimFor'>): string | undefined {
  const program = media.pythonBin();
  if (!program || !toolsFor({ tools }).some(({ install, verify }) => install.via === 'pip' || (verify && 'python' in verify))) return undefined;
  media.installShimFor(SKILL_PYTHON, program);
  return SKILL_PYTHON;
}

/** What a skill writes of itself stays on one line, and never hides what is really installed. */
const LONGEST_TITLE = 40;
/**
 * Each run of control, format and separator characters becomes one space, so line breaks and marks
 * that reverse the text are gone before the length is measured. The cut is trimmed again to leave
 * no space before the ellipsis.
 */
const brief = (title: string) => {
  const line = title.replace(/[\p{C}\p{Z}]+/gu, ' ').trim();
  return line.length > LONGEST_TITLE ? `${line.slice(0, LONGEST_TITLE).trim()}…` : line;
};

export function createApprover(dialog: Pick<Dialog, 'showMessageBox'>, getWindow: () => BrowserWindow | null): Approve {
  return async (skill, tools) => {
    // A line reads `• Cutter 1.2 (pip: whisper[cpu]), checked by running: cutter --version`. Only
    // the title is shortened; source, package, version and check appear whole, since they are what
    // the person agrees to.
    const lines = tools.map(({ title, version, via, package: name, check }) => {
      const what = `• ${brief(title)}${version ? ` ${version}` : ''} (${via}${name ? `: ${name}` : ''})`;
      return check ? `${what}, checked by running: ${check}` : what;
    });
    const question: MessageBoxOptions = {
      type: 'question',
      buttons: ['Install', 'Not now'],
      defaultId: 0,
      cancelId: 1,
      noLink: true,
      message: `The skill "${brief(skill)}" needs these tools on this computer`,
      detail: `${lines.join('\n')}\n\nAgent Vantle installs exactly these versions from the sources the skill names.`,
    };
    // Asked for at the time of the question, as the window may be gone by then; without one the
    // dialog opens on its own.
    const window = getWindow();
    const { response } = await (window ? dialog.showMessageBox(window, question) : dialog.showMessageBox(question));
    // Only the first button agrees. Dismissing the dialog gives `cancelId`, which is 1, and so
    // counts as a refusal.
    return response === 0;
  };
}
