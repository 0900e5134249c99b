/** Runs what the agent built in a project folder, so that the person sees it live without running a command. One preview at a time. */

import { existsSync } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { AppState } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import { freePort } from '@agent-vantle/engine-host/launch';
import { inside } from '../../../base/inside';
import type { Reporter } from '../../error-reporter';
import type { Orphans } from '../../orphans';
import { deliveredElsewhere } from '../../vantle/files/chat-files';
import { detect, type Found, lacksPackages, type Manifest, serverScript, WEB_FILE } from './detect';
import type { PageScripts } from './page-scripts';
import { addressIn, portArgs, reachable } from './ports';
import { childEnv, commandsOf, createPrograms, installCommand, npmCommand, type PackageTools, type Programs } from './programs';
import { HEADER, type StaticServer, serveStatic, TOKEN } from './static-server';

/**
 * Only what is shown gets cut to this many lines; the programs keep a longer log of their own.
 */
const MAX_LOG = 40;
/**
 * The failure message in runServer spells this out as two minutes, so the two have to change
 * together.
 */
const PATIENCE_MS = 120_000;
const PAUSE_MS = 300;
/** A server may answer a moment before it says where its pages are. */
const SAYS_WHERE_MS = 1500;
/**
 * Tried in this order, and the message for a build without a page names the same three.
 */
const BUILD_FOLDERS = ['dist', 'build', 'out'];

/**
 * One attempt to show a project. Its `state` is changed in place by `set` and carries no log,
 * which `stateOf` adds when the state is handed out.
 */
interface Preview {
  /**
   * Kind and folder, such as `node:/work/shop`. Two pages below the same static root share a key,
   * and so share one server.
   */
  key: string;
  programs: Programs;
  server?: StaticServer;
  state: AppState;
}

export interface AppPreviewOptions {
  tools: PackageTools;
  /**
   * Asked each time a static server opens, not once for all.
   */
  scripts: () => PageScripts;
  orphans: Orphans;
  report: Reporter['report'];
  /** Whether programs of a project may run without asking the person. */
  mayRun: () => boolean;
  /** Keeps what the person has agreed to, one text for each app and its commands. */
  agreed: { has(text: string): boolean; add(text: string): void };
  /**
   * Called for each change of state and each batch of output, but only while the preview is the
   * current one.
   */
  onState: (state: AppState) => void;
}

export interface StartOptions {
  /** The person has agreed to the commands that were shown. */
  confirm?: boolean;
  /**
   * Ends a preview of the same project that is still running, instead of handing it back.
   */
  restart?: boolean;
}

const addressOf = (port: number, root: string, entry: string) =>
  `http://127.0.0.1:${port}/${relative(root, entry).split(sep).map(encodeURIComponent).join('/')}`;

export function createAppPreview({ tools, scripts, orphans, report, mayRun, agreed, onState }: AppPreviewOptions) {
  // Work that goes on after an `await` may belong to a preview that has been replaced. It has to
  // compare itself with this, or ask `programs.stopped`, before it acts.
  let current: Preview | null = null;
  /** Until the programs of the last preview have ended. */
  let leaving: Promise<void> = Promise.resolve();
  // Ports of the static servers opened here. A project's own dev server is not listed, so its
  // requests get no token.
  const ports = new Set<number>();

  const stateOf = ({ state, programs }: Preview): AppState => ({ ...state, log: programs.lines(MAX_LOG) });

  function publish(preview: Preview): void {
    if (preview === current) onState(stateOf(preview));
  }

  function set(preview: Preview, change: Partial<AppState>): void {
    // Looks at the old phase, so it has to come before the assignment below. A preview that has
    // failed already is not reported a second time.
    if (change.phase === 'failed' && preview.state.phase !== 'failed') {
      report({ kind: 'preview_failure', code: `preview_${preview.state.kind}`, message: change.message || 'The preview failed.' });
    }
    Object.assign(preview.state, change);
    publish(preview);
  }

  const fail = (preview: Preview, message: string) => set(preview, { phase: 'failed', message });

  // Doesn't wait for the programs to end: `leaving` holds that, and `startNode` waits for it.
  // Clearing `current` first keeps the last output of ending programs from being published.
  function stop(): void {
    if (!current) return;
    const { programs, server } = current;
    current = null;
    if (server) ports.delete(server.port);
    server?.close();
    leaving = programs.stop();
  }

  async function serve(preview: Preview, root: string, entry: string, isElsewhere = false): Promise<void> {
    const server = await serveStatic(root, scripts(), isElsewhere);
    // `stop` may have run while the server was opening. It could not close a server that
    // `preview.server` did not name yet, so that is done here.
    if (preview.programs.stopped) return server.close();
    preview.server = server;
    ports.add(server.port);
    set(preview, { phase: 'ready', url: addressOf(server.port, root, entry), message: '' });
  }

  async function buildAndServe(preview: Preview, dir: string): Promise<void> {
    set(preview, { phase: 'starting', message: 'Building the app…' });
    const code = await preview.programs.run({ ...npmCommand(tools, ['run', 'build']), label: 'app build', env: childEnv(dir, tools.node) });
    // A build that was ended also gives a code other than 0. Without this line it would be
    // reported as a failed build, since `set` reports even for a preview that is no longer
    // current.
    if (preview.programs.stopped) return;
    if (code !== 0) return fail(preview, 'The build failed.');
    // A folder counts only with an `index.html` in it, so an empty `dist` doesn't hide a finished
    // `build`.
    const output = BUILD_FOLDERS.map((name) => join(dir, name)).find((folder) => existsSync(join(folder, 'index.html')));
    if (!output) return fail(preview, 'The build made no index.html in dist, build or out.');
    await serve(preview, output, join(output, 'index.html'));
  }

  // The server is offered a free port in its arguments or its environment, but may choose another.
  // So an address read from its output goes before the offered one.
  async function runServer(preview: Preview, dir: string, script: string): Promise<void> {
    const { programs } = preview;
    set(preview, { phase: 'starting', message: 'Starting the app…' });
    const port = await freePort();
    let address: string | null = null;
    let ended = false;
    const program = script + portArgs(script, port);
    const onLine = (line: string) => {
      address ??= addressIn(line);
    };
    // Not awaited, because it settles only when the server ends; the loop below asks for an answer
    // meanwhile. It also covers a server that ends long after it was ready. The shell is needed
    // since a script is a command line, not a program with arguments.
    void programs.run({ program, args: [], shell: true, label: 'app server', env: childEnv(dir, tools.node, port), onLine }).then(async (code) => {
      ended = true;
      // A server that ends since another runs for the project says where that one is.
      const running = address && (await reachable(address));
      // Asking the address takes time, in which another preview may have started.
      if (preview !== current) return;
      if (running) set(preview, { phase: 'ready', url: running, message: '' });
      else fail(preview, `The app stopped (exit code ${code}).`);
    });
    const deadline = Date.now() + PATIENCE_MS;
    // Once the server has ended, the handler above decides what to tell, and this loop keeps out
    // of it.
    while (Date.now() < deadline && !programs.stopped && !ended) {
      let url = await reachable(address ?? `http://127.0.0.1:${port}/`);
      // The server answers but has named no address yet. A site below `/docs/` may answer at `/`
      // too, so it gets a moment to say where its pages are.
      for (const end = Date.now() + SAYS_WHERE_MS; url && !address && Date.now() < end; ) await wait(PAUSE_MS);
      // The named address has to answer itself. If it doesn't, `url` is null again and the loop
      // goes on asking there.
      if (url && address) url = await reachable(address);
      if (url) {
        if (!ended && !programs.stopped) set(preview, { phase: 'ready', url, message: '' });
        return;
      }
      await wait(PAUSE_MS);
    }
    if (!programs.stopped && !ended) fail(preview, 'The app did not answer within two minutes.');
  }

  async function startNode(preview: Preview, dir: string, pkg: Manifest): Promise<void> {
    const { programs } = preview;
    // The programs of the last preview may still hold a port or a lock in the same folder.
    await leaving;
    if (lacksPackages(dir, pkg)) {
      set(preview, { phase: 'installing', message: 'Installing packages…' });
      const code = await programs.run({ ...installCommand(dir, tools), label: 'app install', env: childEnv(dir, tools.node) });
      if (programs.stopped) return;
      if (code !== 0) return fail(preview, 'Could not install the packages.');
    }
    const script = serverScript(pkg);
    await (script === undefined ? buildAndServe(preview, dir) : runServer(preview, dir, script));
  }

  // Falls back to a delivered page only when an HTML file was asked for and the project has no
  // static page for it. The root is then that page's own folder, which `start` recognises by its
  // differing from the chosen one.
  function find(root: string, file: string | undefined): { root: string; found: Found } {
    const found = detect(root, file);
    if (file && WEB_FILE.test(file) && !(found?.kind === 'static' && inside(root, found.entry))) {
      const delivered = deliveredElsewhere(file);
      if (delivered) return { root: dirname(delivered), found: { kind: 'static', entry: delivered } };
    }
    // A page outside the project that nobody delivered is none of this chat's.
    if (!found || (found.kind === 'static' && !inside(root, found.entry))) throw new Error('No web page or app was found in this folder.');
    return { root, found };
  }

  // A static page is ready when this returns. An app comes back as `starting` or `confirm`, and
  // the rest arrives through `onState`.
  async function start(folder: string, file?: string, { confirm = false, restart = false }: StartOptions = {}): Promise<AppState> {
    if (!isAbsolute(folder) || !existsSync(folder)) throw new Error('Choose a project folder first.');
    const { root, found } = find(resolve(folder), file || undefined);
    const dir = found.kind === 'node' ? found.dir : root;
    const key = `${found.kind}:${dir}`;

    // A preview of the same project is kept, and for a static one just the page changes. After
    // `failed` or `confirm` it begins anew, which is how a yes gets any further.
    if (current?.key === key && !restart && !['failed', 'confirm'].includes(current.state.phase)) {
      if (found.kind === 'static' && current.server) set(current, { url: addressOf(current.server.port, root, found.entry) });
      return stateOf(current);
    }
    // Has to be read before `stop` clears `current`. Where no commands were shown it stays
    // undefined, which equals no list, so a `confirm` alone agrees to nothing.
    const shown = current?.key === key ? current.state.commands : undefined;
    stop();
    const preview: Preview = {
      key,
      programs: createPrograms({ dir, orphans, onOutput: () => publish(preview) }),
      state: { root, dir, kind: found.kind, phase: 'starting', url: null, message: '' },
    };
    current = preview;

    if (found.kind === 'static') {
      await serve(preview, root, found.entry, root !== resolve(folder)).catch((error) => {
        // Only if it is still the current one, or a late error would end its successor.
        if (preview === current) stop();
        throw error;
      });
    } else {
      const commands = commandsOf(dir, found.pkg, tools);
      // For example `["/work/shop","vite"]`. Another folder, a changed script or packages that
      // must be installed again make another text, and the person is asked again.
      const text = JSON.stringify([dir, ...commands]);
      // The yes was given to what the person saw: the project may have changed since.
      if (confirm && JSON.stringify(shown) === JSON.stringify(commands)) agreed.add(text);
      if (!mayRun() && !agreed.has(text)) {
        set(preview, { phase: 'confirm', message: 'To show this app, these commands of the project have to run on your computer:', commands });
      } else {
        // Not awaited, since installing may take minutes. The error itself goes to the log, and
        // the person reads a plain message.
        startNode(preview, dir, found.pkg).catch((error) => {
          preview.programs.note(messageOf(error));
          if (!preview.programs.stopped) fail(preview, 'The app could not be started.');
        });
      }
    }
    return { ...preview.state, log: [] };
  }

  const portOf = (address: string): number | null => {
    const url = URL.canParse(address) ? new URL(address) : null;
    return url?.protocol === 'http:' && url.hostname === '127.0.0.1' ? Number(url.port) : null;
  };

  return {
    start,
    stop,
    state: () => current && stateOf(current),
    // Null adds no header. Once `stop` has removed a port, whatever listens there next is not
    // given the token.
    headerFor: (address: string): Record<string, string> | null => (ports.has(portOf(address) ?? -1) ? { [HEADER]: TOKEN } : null),
    /** Whether a frame that shows a page of the project may go on to another address of this computer. */
    mayLeadTo: (from: string, to: string): boolean => !ports.has(portOf(from) ?? -1) || portOf(to) === portOf(current?.state.url ?? ''),
  };
}

export type AppPreview = ReturnType<typeof createAppPreview>;
