/** The shell's own request channels, one-way messages and pushes. Answers are plain values. */
import type { AccountStatus, Announcement, DeviceLoginStart, DeviceLoginUpdate, SignOutResult, UsageAlert } from './account';
import type { EngineEvent, ToolNeed } from './events';
import type { Appearance, AppState } from './records';
import type { EngineApi, PtyPush, Unsubscribe } from './runtime-channels';

/** A success or one plain sentence that says why not. */
export type Outcome<T = object> = ({ ok: true } & T) | { ok: false; error?: string; canceled?: boolean; cancelled?: boolean };

export interface UpdateState {
  phase: 'idle' | 'checking' | 'downloading' | 'ready' | 'installing' | 'current' | 'error';
  version: string | null;
  percent: number;
  checkedAt: number | null;
  interactive: boolean;
  error: string | null;
  errorKind: string | null;
  rollback: { version: string; url: string; failures: number } | null;
  installFailed: string | null;
  minClient: string | null;
}

export interface AppearanceSyncStatus {
  state: string;
  [extra: string]: unknown;
}

export interface SkillRow {
  name: string;
  description: string;
  enabled: boolean;
  source?: string;
  version?: string;
  builtin?: boolean;
  account?: boolean;
}

export interface RemoteSettings {
  host: boolean;
  control: boolean;
  webControl?: boolean;
  awake: boolean;
  controlAvailable: boolean;
  controlNote: string | null;
  screenAccess?: string;
  name: string;
  agentId: string;
  viewing: string | null;
}

export interface RemoteDevice {
  agentId: string;
  name: string;
  platform: string;
  online: boolean;
  canWake: boolean;
  lastSeenAt: string | null;
}

export interface DictationSettings {
  model: string;
  language: string;
  deviceId: string;
  shortcut: string;
  hinted: boolean;
  platform: string;
}

export interface ToolKitStatus {
  ready: boolean;
  missing: string[];
  phase?: 'idle' | 'installing' | 'ready' | 'failed';
  detail?: string;
  error?: string;
}

export interface GithubStatus {
  ok: boolean;
  connected?: boolean;
  login?: string | null;
  pending?: unknown;
  error?: string | null;
}

export interface SkillProposal {
  name: string;
  description: string;
  instructions: string;
}

type Servers = Record<string, unknown>;
type SkillInstall = Outcome<{ name: string }> & { exists?: boolean };

export interface HostRequests {
  'workspace:pick': () => string | null;
  'attachment:prepare': (value: { name: string; bytes: Uint8Array }) => { path?: string; error?: string };
  'dictation:settings': () => DictationSettings;
  'dictation:save': (settings: Partial<DictationSettings>) => unknown;
  'dictation:prepare': () => Outcome;
  'dictation:permission': () => Outcome;
  'dictation:transcribe': (audio: Uint8Array) => { text?: string; error?: string; cancelled?: boolean };
  'dictation:cancel': () => Outcome;
  'mcp:oauth:start': (id: string) => Outcome<{ tools: number; activated: boolean }>;
  'mcp:oauth:status': () => Outcome<{ services: Record<string, { authorized: boolean; signingIn: boolean; expired: boolean }> }>;
  'mcp:oauth:cancel': (id: string) => Outcome;
  'mcp:oauth:disconnect': (id: string) => Outcome<{ activated: boolean }>;
  'mcp:test': (name: string) => Outcome<{ tools: string[] }>;
  'mcp:get': () => Outcome<{ mcpServers: Servers; activated: boolean }>;
  'mcp:save': (document: { mcpServers: Servers }) => Outcome<{ activated: boolean }>;
  'connect-banner': (dismiss: boolean) => { ok: boolean; show: boolean };
  'github:status': () => GithubStatus;
  'github:start': () => Outcome;
  'github:cancel': () => Outcome;
  'github:disconnect': () => Outcome;
  'preview:open': (source: string, sessionId?: string) => Outcome<{ kind: string }>;
  'preview:close': () => Outcome;
  'preview:pick': () => Outcome<{ kind: string }>;
  'preview:suspend': () => Outcome;
  'preview:resume': () => Outcome;
  'preview:supports': (path: string) => boolean;
  'preview:openExternal': (path: string) => Outcome;
  'file:thumbnail': (source: string) => string | null;
  'file:image': (address: string) => string | null;
  'file:reveal': (path: string) => undefined | { ok: false };
  'file:download': (source: string, sessionId: string | undefined, saveAs: boolean) => Outcome<{ file?: string }>;
  'files:resolve': (names: string[], hints: string[], sessionId?: string) => { files: unknown[] };
  'skill:inspect': (path: string) => Outcome<{ name: string; description: string; kind: string; exists: boolean }>;
  'skill:install': (path: string, replace: boolean) => SkillInstall;
  'skill:discard': (path: string) => Outcome;
  'skills:list': () => SkillRow[];
  'skills:setEnabled': (name: string, enabled: boolean) => Outcome;
  'skills:remove': (name: string) => Outcome;
  'skills:update': (name: string) => Outcome;
  'skills:openFolder': (name: string) => Outcome;
  'skills:installPickFolder': () => SkillInstall;
  'skills:installPickFile': () => SkillInstall;
  'skills:saveProposed': (proposal: SkillProposal) => SkillInstall;
  'setup:openExternal': (address: string) => void;
  'device:start': () => DeviceLoginStart;
  'device:cancel': () => { ok: boolean; cancelled: boolean };
  'device:current': () => { userCode: string; verifyUrl: string; expiresAt: number } | null;
  'account:status': () => AccountStatus;
  'account:signOut': (options: { removeData: boolean }) => SignOutResult;
  'account:linkGithub': () => Outcome;
  'catalog:view': () => Outcome;
  'catalog:refresh': () => Outcome;
  'catalog:change': (request: unknown) => Outcome;
  'catalog:resolve': (request: unknown) => Outcome;
  'catalog:authorize': (request: unknown) => Outcome;
  'app:openSettings': () => { ok: boolean };
  'announcements:feed': () => { items: Announcement[] };
  'remote:settings': () => RemoteSettings | null;
  'remote:setSettings': (patch: Partial<RemoteSettings>) => RemoteSettings | null;
  'remote:wake': (agentId: string) => Outcome<{ neighbours: number }> & { message?: string };
  'remote:permission': (kind: 'accessibility' | 'screen' | 'relaunch') => boolean;
  'remote:devices': () => RemoteDevice[];
  'remote:connect': (agentId: string, name: string) => string | null;
  'shell:themeGet': () => { appearance: Appearance; sync: AppearanceSyncStatus };
  'shell:themeSet': (choice: { appearance?: Appearance }) => Outcome;
  'shell:appearanceSyncResolve': (choice: { choice: string; accountId?: string; revision?: number }) => Outcome;
  'shell:toolsStatus': () => { installed: boolean; home: string };
  'shell:toolsFetch': () => { installed: boolean };
  'tools:status': (id: string) => ToolKitStatus | null;
  'tools:install': (id: string) => ToolKitStatus | null;
  'tools:ready': (sessionId: string, id: string) => boolean;
  'shell:browserStatus': () => { connected: boolean; approved: boolean; extensionId: string | null; extension: unknown };
  'shell:browserForget': () => unknown;
  'shell:engineRestart': () => Outcome;
  'shell:version': () => { app: string; engine: string };
  'shell:prefsGet': () => { hideThinking: boolean; notifications: boolean; updateCheck: 'prompt' | 'never' };
  'shell:prefsSet': (patch: { hideThinking?: boolean; notifications?: boolean; updateCheck?: 'prompt' | 'never' }) => { ok: boolean };
  'shell:updateState': () => UpdateState;
  'shell:updateRestart': () => Outcome;
  'shell:updateCheck': () => Outcome;
  'shell:openLogs': () => Outcome;
}

export type HostChannel = keyof HostRequests;

/** What the main process pushes to the main window. */
export interface Pushes {
  'vantle:event': EngineEvent;
  'vantle:pty': PtyPush;
  'vantle:app': AppState;
  'device:update': DeviceLoginUpdate;
  'shell:usageAlert': UsageAlert;
  'tools:progress': { id: string; line: string };
  'tools:background': ToolNeed;
  'dictation:progress': { state: 'downloading'; received: number; total: number } | { state: 'checking' };
  'dictation:cancelled': undefined;
}

/** The bridge's host members and the channel that each asks. */
export const HOST_MEMBERS = {
  pickWorkspace: 'workspace:pick',
  attachmentPrepare: 'attachment:prepare',
  dictationSettings: 'dictation:settings',
  dictationSave: 'dictation:save',
  dictationPrepare: 'dictation:prepare',
  dictationPermission: 'dictation:permission',
  dictationTranscribe: 'dictation:transcribe',
  dictationCancel: 'dictation:cancel',
  mcpOAuthStart: 'mcp:oauth:start',
  mcpOAuthStatus: 'mcp:oauth:status',
  mcpOAuthCancel: 'mcp:oauth:cancel',
  mcpOAuthDisconnect: 'mcp:oauth:disconnect',
  mcpTest: 'mcp:test',
  mcpGet: 'mcp:get',
  mcpSave: 'mcp:save',
  connectBanner: 'connect-banner',
  githubStatus: 'github:status',
  githubStart: 'github:start',
  githubCancel: 'github:cancel',
  githubDisconnect: 'github:disconnect',
  previewOpen: 'preview:open',
  previewClose: 'preview:close',
  previewPick: 'preview:pick',
  previewSuspend: 'preview:suspend',
  previewResume: 'preview:resume',
  previewSupports: 'preview:supports',
  fileOpenExternal: 'preview:openExternal',
  fileThumbnail: 'file:thumbnail',
  fileImage: 'file:image',
  fileReveal: 'file:reveal',
  fileDownload: 'file:download',
  filesResolve: 'files:resolve',
  skillInspect: 'skill:inspect',
  skillInstall: 'skill:install',
  skillDiscard: 'skill:discard',
  skillsList: 'skills:list',
  skillsSetEnabled: 'skills:setEnabled',
  skillsRemove: 'skills:remove',
  skillsUpdate: 'skills:update',
  skillsOpenFolder: 'skills:openFolder',
  skillsInstallPickFolder: 'skills:installPickFolder',
  skillsInstallPickFile: 'skills:installPickFile',
  skillsSaveProposed: 'skills:saveProposed',
  openExternal: 'setup:openExternal',
  deviceLoginStart: 'device:start',
  deviceLoginCancel: 'device:cancel',
  deviceLoginCurrent: 'device:current',
  accountStatus: 'account:status',
  accountSignOut: 'account:signOut',
  accountLinkGithub: 'account:linkGithub',
  catalogView: 'catalog:view',
  catalogRefresh: 'catalog:refresh',
  catalogChange: 'catalog:change',
  catalogResolve: 'catalog:resolve',
  catalogAuthorize: 'catalog:authorize',
  openSettings: 'app:openSettings',
  announcementsFeed: 'announcements:feed',
  remoteSettings: 'remote:settings',
  remoteSetSettings: 'remote:setSettings',
  remoteWake: 'remote:wake',
  remotePermission: 'remote:permission',
  remoteDevices: 'remote:devices',
  remoteConnect: 'remote:connect',
  themeGet: 'shell:themeGet',
  themeSet: 'shell:themeSet',
  appearanceSyncResolve: 'shell:appearanceSyncResolve',
  toolsStatus: 'shell:toolsStatus',
  toolsFetch: 'shell:toolsFetch',
  toolStatus: 'tools:status',
  toolInstall: 'tools:install',
  toolReady: 'tools:ready',
  browserStatus: 'shell:browserStatus',
  browserForget: 'shell:browserForget',
  engineRestart: 'shell:engineRestart',
  appVersion: 'shell:version',
  prefsGet: 'shell:prefsGet',
  prefsSet: 'shell:prefsSet',
  updateState: 'shell:updateState',
  updateRestart: 'shell:updateRestart',
  updateCheck: 'shell:updateCheck',
  openLogs: 'shell:openLogs',
} as const satisfies Record<string, HostChannel>;

type HostRequestApi = {
  [M in keyof typeof HOST_MEMBERS]: (
    ...args: Parameters<HostRequests[(typeof HOST_MEMBERS)[M]]>
  ) => Promise<ReturnType<HostRequests[(typeof HOST_MEMBERS)[M]]>>;
};

/** The whole bridge object that the main window's page finds as `agentVantle`. */
export type HostApi = Omit<HostRequestApi, 'accountSignOut' | 'connectBanner' | 'fileDownload' | 'previewOpen'> & {
  accountSignOut(options?: { removeData?: boolean }): Promise<SignOutResult>;
  connectBanner(dismiss?: boolean): Promise<{ ok: boolean; show: boolean }>;
  fileDownload(source: string, sessionId?: string, saveAs?: boolean): Promise<Outcome<{ file?: string }>>;
  previewOpen(source: string, sessionId?: string): Promise<Outcome<{ kind: string }>>;
  droppedPath(file: File): string;
  onDeviceLogin(handler: (update: DeviceLoginUpdate) => void): void;
  onUsageAlert(handler: (alert: UsageAlert) => void): Unsubscribe;
  onToolProgress(handler: (id: string, line: string) => void): Unsubscribe;
  onToolBackground(handler: (need: ToolNeed) => void): Unsubscribe;
  onDictationProgress(handler: (progress: Pushes['dictation:progress']) => void): Unsubscribe;
  onDictationCancelled(handler: () => void): Unsubscribe;
  engine: EngineApi;
  platform: string;
};
