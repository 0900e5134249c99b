/** The bridge's members: each asks one channel and sends only what the channel takes. */
import type { HostApi, Pushes, Unsubscribe } from '@agent-vantle/contract';
import { ENGINE_MEMBERS, HOST_MEMBERS } from '@agent-vantle/contract';

export interface ChannelClient {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  on(channel: string, listener: (event: unknown, payload: unknown) => void): unknown;
  removeListener(channel: string, listener: (event: unknown, payload: unknown) => void): unknown;
}

type Shape = (...args: unknown[]) => unknown[];

const isRecord = (value: unknown): value is Record<string, unknown> => value !== null && typeof value === 'object';
const text = (value: unknown) => String(value ?? '');
const textOf = (value: unknown) => String(value);
const optional = (value: unknown) => (typeof value === 'string' ? value : undefined);
const flag = (value: unknown) => value === true;
const texts = (value: unknown) => (Array.isArray(value) ? value.map(text) : []);
const orEmpty = (value: unknown) => value ?? {};
const picked = (value: unknown, keys: string[]) =>
  isRecord(value) ? Object.fromEntries(keys.filter((key) => key in value).map((key) => [key, value[key]])) : {};

const one: Shape = (value) => [text(value)];
const nothing: Shape = () => [];
const asIs: Shape = (...args) => args;

/** Members that send their arguments in another form than the page gives them. */
const HOST_SHAPES: Partial<Record<keyof typeof HOST_MEMBERS, Shape>> = {
  mcpOAuthStart: one,
  mcpOAuthCancel: one,
  mcpOAuthDisconnect: one,
  connectBanner: (dismiss) => [flag(dismiss)],
  previewOpen: (source, chat) => [text(source), optional(chat)],
  previewSupports: one,
  fileOpenExternal: one,
  fileThumbnail: one,
  fileImage: one,
  fileReveal: one,
  fileDownload: (source, chat, saveAs) => [text(source), optional(chat), flag(saveAs)],
  filesResolve: (names, hints, chat) => [texts(names), texts(hints), optional(chat)],
  skillInspect: one,
  skillInstall: (path, replace) => [text(path), flag(replace)],
  skillDiscard: one,
  skillsSetEnabled: (name, enabled) => [text(name), flag(enabled)],
  skillsRemove: one,
  skillsUpdate: one,
  skillsOpenFolder: one,
  accountSignOut: (options) => [{ removeData: isRecord(options) && Boolean(options.removeData) }],
  remoteSetSettings: (patch) => [picked(patch, ['host', 'control', 'webControl', 'awake', 'name'])],
  remoteWake: one,
  remotePermission: (kind) => [kind === 'screen' || kind === 'relaunch' ? kind : 'accessibility'],
  remoteConnect: (agent, name) => [text(agent), text(name)],
  themeSet: (choice) => [picked(choice, ['appearance'])],
  appearanceSyncResolve: (choice, about) => [{ choice: choice === 'local' || choice === 'remote' ? choice : '', ...picked(about, ['accountId', 'revision']) }],
  toolStatus: (id) => [textOf(id)],
  toolInstall: (id) => [textOf(id)],
  toolReady: (chat, id) => [textOf(chat), textOf(id)],
  prefsSet: (patch) => [isRecord(patch) ? patch : {}],
};

const ENGINE_SHAPES: Partial<Record<keyof typeof ENGINE_MEMBERS, Shape>> = {
  listSessions: (options) => [orEmpty(options)],
  createSession: (options) => [orEmpty(options)],
  prompt: (prompt) => [orEmpty(prompt)],
  flagSession: (chat, patch) => [chat, orEmpty(patch)],
  runThumbnail: (options) => [orEmpty(options)],
  runCapture: (rect) => [orEmpty(rect)],
  setAcceptAll: (chat, on) => [chat, flag(on)],
  ptyCreate: (options) => [orEmpty(options)],
  connectorRetry: one,
  connectorTest: one,
  pickFolder: (options) => {
    const { app, connect } = picked(options, ['app', 'connect']);
    return [app === true ? { app: true } : connect === false ? { connect: false } : {}];
  },
  zipFiles: (folder, files, name, options) => [folder, files, name, picked(options, ['into']).into === 'project' ? { into: 'project' } : {}],
  saveFileCopy: (folder, file, choose) => [folder, file, flag(choose)],
  appStart: (folder, hint, options) => {
    const { confirm, restart } = picked(options, ['confirm', 'restart']);
    return [folder, hint, { confirm: flag(confirm), restart: flag(restart) }];
  },
  models: (force) => [flag(force)],
  topicCheck: (check) => [isRecord(check) ? { title: text(check.title), recent: texts(check.recent), request: text(check.request) } : {}],
  voice: (step, body) => [textOf(step), isRecord(body) ? body : {}],
  reverseWebsite: one,
  saveSettings: (patch) => [orEmpty(patch)],
  reportError: (report) => [
    isRecord(report) ? { message: text(report.message), detail: text(report.detail), sessionId: text(report.sessionId), code: text(report.code) } : {},
  ],
};

/** Members without an argument in the channel table must not leak what a caller passes along, such as a click event. */
const WITHOUT_ARGUMENTS = new Set<string>(
  [
    'pickWorkspace dictationSettings dictationPrepare dictationPermission dictationCancel mcpOAuthStatus mcpGet githubStatus githubStart githubCancel',
    'githubDisconnect previewClose previewPick previewSuspend previewResume skillsList skillsInstallPickFolder skillsInstallPickFile deviceLoginStart',
    'deviceLoginCancel deviceLoginCurrent accountStatus accountLinkGithub catalogView catalogRefresh openSettings announcementsFeed remoteSettings',
    'remoteDevices themeGet toolsStatus toolsFetch browserStatus browserForget engineRestart appVersion prefsGet updateState updateRestart updateCheck',
    'openLogs state restart connectors recentFolders connectedFolders appStop appState reverseEnable settings installBrowserExtension',
  ].flatMap((names) => names.split(' ')),
);

export function buildApi(client: ChannelClient, pathOf: (file: File) => string, platform: string): HostApi {
  const requests = (members: Record<string, string>, shapes: Record<string, Shape | undefined>) =>
    Object.fromEntries(
      Object.entries(members).map(([member, channel]) => {
        const shape = shapes[member] ?? (WITHOUT_ARGUMENTS.has(member) ? nothing : asIs);
        return [member, (...args: unknown[]) => client.invoke(channel, ...shape(...args))];
      }),
    );

  function listen<Channel extends keyof Pushes>(channel: Channel, handler: (payload: Pushes[Channel]) => void): Unsubscribe {
    const listener = (_event: unknown, payload: unknown) => handler(payload as Pushes[Channel]);
    client.on(channel, listener);
    return () => {
      client.removeListener(channel, listener);
    };
  }

  const api: Partial<HostApi> = {
    droppedPath(file) {
      try {
        return pathOf(file);
      } catch {
        // Not a file of this computer.
        return '';
      }
    },
    onDeviceLogin: (handler) => void listen('device:update', handler),
    onUsageAlert: (handler) => listen('shell:usageAlert', handler),
    onToolProgress: (handler) => listen('tools:progress', ({ id, line }) => handler(textOf(id), textOf(line))),
    onToolBackground: (handler) =>
      listen('tools:background', ({ id, title, purpose, size }) => {
        if (typeof id === 'string') handler({ id, title: text(title), purpose: text(purpose), size: text(size) });
      }),
    onDictationProgress: (handler) => listen('dictation:progress', handler),
    onDictationCancelled: (handler) => listen('dictation:cancelled', () => handler()),
    platform,
  };
  const engine = {
    ...requests(ENGINE_MEMBERS, ENGINE_SHAPES),
    onEvent: (handler: (event: Pushes['vantle:event']) => void) => listen('vantle:event', handler),
    onPty: (handler: (push: Pushes['vantle:pty']) => void) => listen('vantle:pty', handler),
    onApp: (handler: (state: Pushes['vantle:app']) => void) => listen('vantle:app', handler),
  };
  return { ...requests(HOST_MEMBERS, HOST_SHAPES), ...api, engine } as HostApi;
}
