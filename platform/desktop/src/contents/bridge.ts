// Puts the layer's scripts and the window's bridge script into a page, and carries notes between them and the main process.
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { arch, platform } from 'node:process';
import type { Session } from '../chromium/connection';
import type { FromPage, ToPage } from '../page/notes';
import { createJoiner, cut } from '../pieces';
import { fromStandIn, toStandIn } from '../schemes';
import { decode, encode } from '../values';

const WORLD = 'Electron Isolated Context';
const QUEUE_LIMIT = 1000;

export interface BridgeOptions {
  preload: string | undefined;
  holdClose: boolean;
  onNote(note: FromPage): void;
}

export interface Bridge {
  /** Resolves when the next document will have the scripts. */
  install(target: Session): Promise<unknown>;
  /** Frames with a process of their own have no bridge, but the same rules for keys, microphone, camera and screen. */
  guard(frame: Session): void;
  post(note: ToPage): void;
  /** The paths of files that the page holds; empty for one that never lay on disk. */
  filePaths(id: number, count: number): Promise<string[]>;
}

const scripts = new Map<string, string>();
function script(name: string): string {
  const text = scripts.get(name) ?? readFileSync(new URL(`./${name}.js`, import.meta.url), 'utf8');
  scripts.set(name, text);
  return text;
}

const wrap = (source: string) => `(() => {${source}\n})();`;

export function createBridge({ preload, holdClose, onNote }: BridgeOptions): Bridge {
  const secret = randomBytes(12).toString('hex');
  const [mine, theirs, binding, keys] = [`${secret}-bridge`, `${secret}-page`, `av${secret}`, `av${secret}keys`];
  let target: Session | undefined;
  let context: number | undefined;
  let speaker: number | undefined;
  const waiting: ToPage[] = [];
  const joiner = createJoiner(receive);

  const call = (name: string, args: unknown[], returnByValue = true) =>
    target!.send('Runtime.callFunctionOn', {
      functionDeclaration: `(...args) => ${name}(...args)`,
      executionContextId: context,
      arguments: args.map((value) => ({ value })),
      returnByValue,
    });

  function deliver(note: ToPage) {
    for (const piece of cut(encode(note, toStandIn))) {
      call('avReceive', [piece]).catch(() => {
        // The document went away with its listeners; nobody is left to tell.
      });
    }
  }

  function receive(text: string) {
    const note = decode(text, fromStandIn) as FromPage;
    // The empty first document tells of its window only; whoever says more can be answered.
    if (note.kind !== 'window' && note.kind !== 'title') context = speaker;
    if (note.kind === 'ready') {
      deliver({ kind: 'hello' });
      for (const item of waiting.splice(0)) deliver(item);
    }
    onNote(note);
  }

  const add = (session: Session, source: string, worldName?: string) =>
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: wrap(source), worldName });

  function hearKeys(session: Session) {
    session.on('Runtime.bindingCalled', ({ name, payload }) => name === keys && onNote({ kind: 'key', ...JSON.parse(payload) }));
    return session.send('Runtime.addBinding', { name: keys, executionContextName: WORLD });
  }

  return {
    guard(frame) {
      frame.post('Runtime.enable');
      const scripts = [
        hearKeys(frame),
        add(frame, `${script('main-world')};page.start('', '');`),
        add(frame, `${script('bridge-world')};page.start(${JSON.stringify({ keys })});`, WORLD),
      ];
      Promise.all(scripts).catch(() => {
        // The frame went away at once.
      });
    },
    install(session) {
      target = session;
      session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
        if (name !== binding) return;
        // A new document never continues what the last one began.
        if (executionContextId !== speaker) joiner.reset();
        speaker = executionContextId;
        joiner.add(payload);
      });
      session.on('Runtime.executionContextsCleared', () => {
        context = undefined;
      });
      session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
        if (executionContextId === context) context = undefined;
      });
      const bound = session.send('Runtime.addBinding', { name: binding, executionContextName: WORLD });
      const layer = add(session, `${script('main-world')};page.start(${JSON.stringify(theirs)}, ${JSON.stringify(mine)});`);
      const settings = {
        mine,
        theirs,
        binding,
        keys,
        holdClose,
        process: { platform, arch, type: 'renderer', contextIsolated: true, versions: process.versions, env: {}, argv: [] },
      };
      const start = (second: string) => add(session, `${script('bridge-world')};page.start(${JSON.stringify(settings)}${second});`, WORLD);
      const bridge = start(preload === undefined ? '' : `, function (require, module, exports, process) {${readFileSync(preload, 'utf8')}\n}`);
      return Promise.all([bound, hearKeys(session), layer, bridge]);
    },
    post(note) {
      if (context !== undefined) deliver(note);
      else if (note.kind === 'push' && waiting.length < QUEUE_LIMIT) waiting.push(note);
    },
    async filePaths(id, count) {
      return Promise.all(
        Array.from({ length: count }, async (_, index) => {
          const { result } = await call('avHeldFile', [id, index], false);
          const { path } = await target!.send('DOM.getFileInfo', { objectId: result.objectId });
          return path as string;
        }),
      );
    },
  };
}
