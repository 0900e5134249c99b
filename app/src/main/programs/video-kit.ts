/** The kit for editing real footage: checked with the shipped script, installed and mended in one run that everybody shares. */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import type { ToolKitStatus } from '@agent-vantle/contract';
import { messageOf, record } from '@agent-vantle/contract/reading';
import { readCommand } from '@agent-vantle/shell-words';
import type { Reporter } from '../error-reporter';
import { type Downloads, type Log, UNREACHED } from './downloads';
import type { Engines } from './engines';
import { type Media, tilde } from './media';
import { GET_PIP, MAC_FFMPEG_SOURCES, WINDOWS_PYTHON } from './sources';

/**
 * Keys of the health report whose failure makes repairFfmpeg act; they have to match the names
 * that the script prints.
 */
const FFMPEG_ITEMS = ['ffmpeg', 'ffprobe', 'ffmpeg_filters'];

const VIDEO_PACKAGES = {
  // Later releases of av no longer fit this faster-whisper.
  windows: ['numpy==1.26.4', 'faster-whisper==1.1.1', 'requests==2.32.3', 'opencv-python==4.10.0.84', 'av<19'],
  others: ['numpy>=1.26', 'faster-whisper>=1.1.1', 'requests>=2.31', 'opencv-python>=4.9,<5'],
};

export interface FfmpegUsed {
  source: 'managed' | 'system';
  path: string;
}

export interface VideoKitStatus extends ToolKitStatus {
  checks: Record<string, unknown>;
  ffmpeg: FfmpegUsed;
  detail: string;
}

/**
 * Sums up the checks in one line. For ffmpeg one fault is named: not running comes first, then its
 * filters, then ffprobe. If both the filters and ffprobe fail, only the filters are mentioned.
 */
export function videoDetail(checks: Record<string, unknown>, { source, path }: FfmpegUsed): string {
  // A check that the report does not contain is not a failure; only an explicit false in "ok" is.
  const failed = (key: string) => key in checks && record(checks[key]).ok === false;
  const detail = (key: string) => String(record(checks[key]).detail ?? '');
  let ffmpeg = failed('ffprobe') ? 'ffprobe does not run' : 'ok';
  if (failed('ffmpeg')) ffmpeg = 'does not run';
  else if (failed('ffmpeg_filters')) ffmpeg = `filters ${detail('ffmpeg_filters')}`;
  const missing = ['numpy', 'faster_whisper', 'opencv'].filter(failed);
  const python = missing.length > 0 ? `missing ${missing.join(', ')}` : 'ok';
  return tilde(`ffmpeg (${source}, ${path}): ${ffmpeg}. Python ${detail('python')}: ${python}.`);
}

export interface VideoKitOptions {
  media: Media;
  engines: Engines;
  downloads: Downloads;
  report: Reporter['report'];
}

export function createVideoKit({ media, engines, downloads, report }: VideoKitOptions) {
  const { managed, run, pythonBin, platform } = media;
  const windows = platform === 'win32';

  function ffmpegUsed(): FfmpegUsed {
    const { ffmpeg } = media.resolveBinaries();
    // The separator at the end keeps a neighbour folder out: with a tools home of "/x/tools", a
    // program in "/x/tools-old" counts as the system's.
    return { source: ffmpeg?.startsWith(media.toolsHome + sep) ? 'managed' : 'system', path: ffmpeg ? tilde(ffmpeg) : 'ffmpeg on PATH' };
  }

  /** Whether a command calls a program that the kit would bring. One in a loop or before a "|" fails without an exit code. */
  function lacksFor(command: string, failed: boolean): boolean {
    const reading = readCommand(command);
    // After a success only the first word of each part counts: "grep ffmpeg notes.txt" gives
    // "grep", so nothing is lacking. If the command failed or could not be read, its whole text is
    // searched, and the same line matches when no ffmpeg is found.
    const called = failed || !reading ? command : reading.map(({ written }) => written[0]).join('\n');
    // Tested before ffmpeg: a command that names both a video script and ffmpeg is decided by
    // Python alone.
    if (/\b(?:videotools|film\.py|qa_check)\b/.test(called)) return !pythonBin();
    return /\bff(?:mpeg|probe)\b/.test(called) && !media.resolveBinaries().ffmpeg;
  }

  async function videoStatus(): Promise<VideoKitStatus> {
    const ffmpeg = ffmpegUsed();
    // Used when the health script gave no result. It names only a Python item as missing, so
    // repairFfmpeg hands such a status back untouched.
    const notReady = (missing: string, error?: string): VideoKitStatus => ({
      ready: false,
      missing: [missing],
      checks: {},
      ffmpeg,
      // The computer may have what a task used; only the app's own kit lacks it.
      detail: '',
      ...(error !== undefined && { error }),
    });
    const python = pythonBin();
    if (!python) return notReady('python');
    try {
      // The shipped skills are checked to the byte: nothing may be written beside them.
      const extra = { WHISPER_MODELS: media.modelsDir, PYTHONDONTWRITEBYTECODE: '1' };
      const output = await run(python, [media.videotoolsScript, 'health', '--no-model'], extra);
      // Only the last line is read as JSON, so notices printed before it do no harm. Empty output
      // makes the parse throw, which ends in the catch below as missing Python packages.
      const checks = record(JSON.parse(output.trim().split(/\r?\n/).at(-1) ?? ''));
      // "ready" is the script's overall verdict and not a check, and a failing "node" is not
      // listed. The verdict is passed on as it is, so the kit can be unready with an empty list.
      const missing = Object.keys(checks).filter((key) => key !== 'ready' && key !== 'node' && record(checks[key]).ok === false);
      return { ready: checks.ready === true, missing, checks, ffmpeg, detail: videoDetail(checks, ffmpeg) };
    } catch (error) {
      return notReady('python packages', tilde(messageOf(error)));
    }
  }

  async function ensureMacFfmpeg(log: Log, force = false): Promise<void> {
    const sources = MAC_FFMPEG_SOURCES[media.arch === 'arm64' ? 'arm64' : 'amd64'];
    for (const name of ['ffmpeg', 'ffprobe'] as const) {
      const program = managed(`ffmpeg/bin/${name}`);
      // Each program is judged on its own, so a run that stopped after ffmpeg goes on with
      // ffprobe. This looks only at whether the file exists; a copy that is there but does not
      // work needs force.
      if (existsSync(program) && !force) continue;
      log(`Fetching ${name}...`);
      await downloads.fetchArchive(sources[name], managed('ffmpeg/bin'), { label: name, log });
      chmodSync(program, 0o755);
      // Checked by its digest; without a mark there is nothing to take off.
      await run('/usr/bin/xattr', ['-d', 'com.apple.quarantine', program]).catch(() => {});
    }
  }

  // Acts only on a failed ffmpeg check and then measures again, so the caller gets the state after
  // the repair. On platforms other than macOS and Windows the status comes back as it was.
  async function repairFfmpeg(log: Log, status: VideoKitStatus): Promise<VideoKitStatus> {
    if (!status.missing.some((item) => FFMPEG_ITEMS.includes(item))) return status;
    if (platform === 'darwin') {
      log("Your ffmpeg lacks what the video tools need: fetching the app's own copy...");
      // A copy that is already there must be fetched with force, or the existence test in
      // ensureMacFfmpeg would keep the very file that may have failed.
      await ensureMacFfmpeg(log, existsSync(managed('ffmpeg/bin/ffmpeg')));
    } else if (windows) {
      if (existsSync(managed('ffmpeg/bin/ffmpeg.exe'))) {
        log("The app's ffmpeg lacks what the video tools need: fetching it again...");
        try {
          // Windows refuses to delete a program that is running. The old status is then returned,
          // and media.ensure is not reached with a half-removed folder.
          rmSync(managed('ffmpeg'), { recursive: true });
        } catch (error) {
          log(`Could not replace ffmpeg (${tilde(messageOf(error))}). Close any video work, then press Retry.`);
          return status;
        }
      }
      await media.ensure(log);
    } else return status;
    log('Checking the tools...');
    return videoStatus();
  }

  /** The embeddable Python leaves its packages out until its path file names them. */
  function openPackages(folder: string): void {
    // Turns "#import site" into "import site" and adds the packages folder as a line of its own.
    // The addition is made at each call, so this runs only right after a fresh unpacking.
    for (const name of readdirSync(folder).filter((file) => file.endsWith('._pth'))) {
      const file = join(folder, name);
      writeFileSync(file, `${readFileSync(file, 'utf8').replace(/^#[ \t]*import site/m, 'import site')}\r\nLib\\site-packages\r\n`);
    }
  }

  /** The bootstrap script brings the pip that it was published with. */
  async function fetchPip(python: string, script: string, log: Log): Promise<void> {
    await downloads.fetchFile(GET_PIP, script);
    // The script passes its arguments on to pip, so this requirement decides which pip is
    // installed.
    await run(python, [script, '--no-warn-script-location', 'pip==24.0'], {}, log);
  }

  /** An install that was stopped, or a system's new Python, can leave an interpreter without it. */
  const hasPip = (python: string | null) =>
    python !== null &&
    run(python, ['-m', 'pip', '--version']).then(
      () => true,
      () => false,
    );

  async function preparePythonOnWindows(log: Log): Promise<void> {
    const [folder, python] = [managed('python'), managed('python/python.exe')];
    if (await hasPip(pythonBin())) return;
    // An interpreter that is there but lacks pip skips the download and gets only pip, which also
    // keeps the path file from being extended twice.
    if (!existsSync(python)) {
      log('Fetching Python...');
      await downloads.fetchArchive(WINDOWS_PYTHON, folder, { label: 'Python', log });
      openPackages(folder);
    }
    log('Fetching pip...');
    await fetchPip(python, join(folder, 'get-pip.py'), log);
  }

  async function preparePython(log: Log): Promise<void> {
    if (await hasPip(pythonBin())) return;
    // The system's Python comes first; uv is asked only when there is none.
    const python = media.systemPython() ?? (await engines.uvPython(log));
    if (!python) throw new Error('Python 3 could not be prepared. Press Install again.');
    log('Creating a private Python environment...');
    const venv = managed('venv');
    // Reached only when no interpreter with a working pip was found, so whatever is left of an
    // earlier environment is removed and not built upon.
    rmSync(venv, { recursive: true, force: true });
    try {
      await run(python, ['-m', 'venv', venv]);
    } catch {
      // Some systems leave pip out of their Python.
      rmSync(venv, { recursive: true, force: true });
      await run(python, ['-m', 'venv', '--without-pip', venv]);
      await fetchPip(join(venv, 'bin', 'python'), managed('get-pip.py'), log);
    }
  }

  /** Without a connection pip tries for a while, and then only says that there is no such package. */
  async function installPackages(python: string, packages: readonly string[], log: Log): Promise<void> {
    let unreached = false;
    // Stands between pip and the log: pip's retry lines become one plain sentence, and the fact is
    // remembered. If pip recovers and succeeds, the flag has no effect; if it fails, the caller
    // gets the connection message in place of pip's own error.
    const tell = (line: string) => {
      if (!line.includes('after connection broken')) return log(line);
      unreached = true;
      log('Waiting for the internet connection...');
    };
    try {
      await run(python, ['-m', 'pip', 'install', '--no-warn-script-location', '--disable-pip-version-check', ...packages], {}, tell);
    } catch (error) {
      throw unreached ? new Error(UNREACHED) : error;
    }
  }

  // On Windows ffmpeg is set up before Python. Elsewhere it is left until after the health check,
  // where repairFfmpeg fetches a copy on macOS if the one in use falls short. Python has to come
  // before the packages, and the packages before the check that imports them.
  async function install(log: Log): Promise<VideoKitStatus> {
    if (windows) {
      log('Checking ffmpeg...');
      await media.ensure(log);
      await preparePythonOnWindows(log);
    } else await preparePython(log);
    const python = pythonBin();
    if (!python) throw new Error('Python 3 could not be prepared. Press Install again.');
    log('Installing numpy, faster-whisper and OpenCV (about 300 MB)...');
    await installPackages(python, windows ? VIDEO_PACKAGES.windows : VIDEO_PACKAGES.others, log);
    // The scripts look here: a first transcription may come before the models are fetched.
    mkdirSync(media.modelsDir, { recursive: true });
    media.writeVideoShim();
    log('Checking the tools...');
    const status = await repairFfmpeg(log, await videoStatus());
    // Not awaited: the kit's status is returned while the engines still install, and a step that
    // fails is reported without failing the kit.
    void engines.ensureAll(
      python,
      () => {},
      (step, error) => {
        // The home path is shortened before the cut, so the 300 characters are spent on the
        // message.
        const detail = tilde(messageOf(error)).slice(0, 300);
        report({ kind: 'other', code: 'video_engines_failed', message: `A video engine did not install: ${step}`, detail });
      },
    );
    return status;
  }

  let installing: Promise<VideoKitStatus> | null = null;
  function installVideoKit(log: Log): Promise<VideoKitStatus> {
    // Whoever calls during an install gets the same promise, and progress goes only to the first
    // caller's log. Clearing it at the end, after a failure too, lets the next call start afresh.
    installing ??= install(log).finally(() => {
      installing = null;
    });
    return installing;
  }

  return { videoStatus, lacksFor, ensureMacFfmpeg, repairFfmpeg, installVideoKit };
}

export type VideoKit = ReturnType<typeof createVideoKit>;
