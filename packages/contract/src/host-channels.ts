/** The shell's own requests and pushes: one row each. Answers are plain values. */
import {
  type AccountStatus,
  type Announcement,
  type DeviceLoginStart,
  type DeviceLoginUpdate,
  SIGNED_OUT,
  type SignOutResult,
  type UsageAlert,
} from './account';
import type { Application, CatalogBasis, CatalogEdit, CatalogView, ChangeAnswer } from './account-setup';
import { asked, type Bridge, type MembersOf, membersOf, type RequestOf } from './channel';
import type { EngineEvent, ToolNeed } from './events';
import { NATIVE_TEXTS } from './native-words';
import { bytes, fields, flag, listOf, maybeFlag, maybeNumber, maybeText, oneOf, record, textOf, untouched } from './reading';
import type { Appearance, AppState } from './records';
import { REMOTE_CHANNELS, type SignalMessage } from './remote';
import type { EngineApi, PtyPush, Unsubscribe } from './runtime-channels';

/** A success or one plain sentence that says why not. */
export type Outcome<T = object> = ({ ok: true } & T) | { ok: false; error?: string; canceled?: boolean; cancelled?: boolean };

/**
 * What `shell:updateState` answers. The type doesn't tie the other fields to `phase`: a `version`
 * or `percent` may stand beside any of them, so whoever shows this state has to look at `phase`
 * first. A field added here must be given in `NO_UPDATE` as well, unless it is optional.
 */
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

/**
 * Only `state` is promised. Whatever else comes with it is `unknown` and has to be checked before
 * it is used; a stranger who asks `shell:themeGet` gets `off` and nothing more.
 */
export interface AppearanceSyncStatus {
  state: string;
  [extra: string]: unknown;
}

/**
 * One entry of the answer to `skills:list`. Its `name` is the handle for what follows: the
 * requests that switch, remove, update or open a skill take that name, not `path`.
 */
export interface SkillRow {
  name: string;
  description: string;
  enabled: boolean;
  path?: string;
  /** Both a live and a parked copy exist; the row describes the live one. */
  conflict?: boolean;
  /** Shipped with the application, or the person's own. */
  source?: 'bundled' | 'user';
  /** The path it was installed from, and when. */
  origin?: string | null;
  installedAt?: string | null;
}

/**
 * Answered whole and changed in parts. The row of `remote:setSettings` has readers for `host`,
 * `control`, `webControl`, `awake` and `name`; a new field that pages may set needs its own reader
 * there, and the compiler won't ask for it because of the `as never` in that row.
 */
export interface RemoteSettings {
  host: boolean;
  control: boolean;
  webControl?: boolean;
  awake: boolean;
  /** When viewing was last allowed. */
  since?: number;
  controlAvailable: boolean;
  controlNote: string | null;
  screenAccess?: string;
  name: string;
  agentId: string;
  viewing: string | null;
}

/**
 * `agentId` is what `remote:wake` and `remote:connect` take to name a computer; `name` is passed
 * to the second one as well, but identifies nothing by itself.
 */
export interface RemoteDevice {
  agentId: string;
  name: string;
  platform: string;
  online: boolean;
  canWake: boolean;
  /**
   * A text, whereas `since` in `RemoteSettings` is a number: one has to be converted before the
   * two can be compared.
   */
  lastSeenAt: string | null;
}

/**
 * `dictation:settings` and `dictation:save` both answer with the whole of it, so a page can
 * replace what it holds by the answer to a save. The save itself takes any part of it.
 */
export interface DictationSettings {
  model: string;
  language: string;
  deviceId: string;
  shortcut: string;
  hinted: boolean;
  platform: string;
}

/** `cancelled` tells a cancelled operation from one that failed. */
export interface DictationFailure {
  /**
   * There is no `ok: false` here: an answer is a failure when it holds `error`. Neither
   * `DictationSettings` nor a transcript has a field of that name, and none may be added, or a
   * success could no longer be told from a failure.
   */
  error: string;
  cancelled?: boolean;
}

/**
 * The answer to both `tools:status` and `tools:install`, so the same code can show either. A
 * stranger gets `null` instead, which a page has to allow for before it reads a field.
 */
export interface ToolKitStatus {
  ready: boolean;
  missing: string[];
  /**
   * May be absent, and has a value that is also called `ready`. The field `ready` above is
   * required, so that is the one to decide by.
   */
  phase?: 'idle' | 'installing' | 'ready' | 'failed';
  detail?: string;
  error?: string;
}

/**
 * All four `github:*` requests answer with it, so a page can take any of these answers as the new
 * state. A refusal is a bare `{ ok: false }`: there `connected` is absent, which isn't the same as
 * an answer that says `false`.
 */
export interface GithubStatus {
  ok: boolean;
  connected?: boolean;
  login?: string | null;
  /** The person has to enter this code on GitHub's page. */
  pending?: { userCode: string; verificationUri: string; expiresAt: number } | null;
  error?: string | null;
}

/** One of the person's own tool servers. Pages see each value of `env` and `headers` as `********`, and may send it back so. */
export interface McpServerConfig {
  transport: 'stdio' | 'streamable-http';
  disabled: boolean;
  /** The app whose sign-in this server belongs to. */
  oauthProvider?: string;
  /**
   * The type doesn't tie these fields to `transport`: a `stdio` server without a `command`, or a
   * `streamable-http` one without a `url`, passes the compiler. Whoever starts a server has to
   * check for the field it needs.
   */
  command?: string;
  args?: string[];
  cwd?: string;
  url?: string;
  env?: Record<string, string>;
  headers?: Record<string, string>;
}

/**
 * One entry for each service in the answer to `mcp:oauth:status`. The three flags are independent
 * in the type, so a service may be `authorized` and `signingIn` at once, as when somebody signs in
 * anew.
 */
export interface SignInState {
  authorized: boolean;
  signingIn: boolean;
  expired: boolean;
  /** Connected through the person's account, where it is also removed. */
  account?: true;
}

/**
 * Not an `Outcome`, as its failure says more. A page should look at `superseded` and `code` before
 * it shows `error`, and can't count on any of them: a stranger gets a bare `{ ok: false }`.
 */
export type OAuthStart =
  | { ok: true; tools: number; activated: boolean }
  /** `superseded`: the person has started another sign-in; there is nothing to say. */
  | { ok: false; error?: string; code?: 'registration-refused'; reason?: string; superseded?: true };

/**
 * The whole argument of `skills:saveProposed`, whose row reads each field with a reader of its
 * own. A field added here needs one there, too.
 */
export interface SkillProposal {
  name: string;
  description: string;
  instructions: string;
  /** Of an imported skill: what it holds besides its instructions is saved, too. */
  folder?: string;
}

/** An element that the person picked on a page in the docked preview. */
export interface PreviewSelection {
  tag: string;
  selector: string;
  text: string;
  rect: { x: number; y: number; width: number; height: number };
}

/** The web page that the docked preview shows, and the element picked on it. */
export interface PreviewWebState {
  /**
   * The state reaches the preview in two ways under one name, `preview:webState`: asked for, where
   * the answer may be `null`, and pushed, where it is always an object. While `documentId` is
   * `null` there is nothing to send with `preview:feedback`, which takes a text.
   */
  documentId: string | null;
  source: string | null;
  status: 'loading' | 'ready' | 'error';
  selection: PreviewSelection | null;
}

/**
 * `type` tells the two apart. There is no `ltr`: a text that isn't marked as running from right to
 * left is `auto`.
 */
export type SlideBlock = { type: 'text'; text: string; dir: 'rtl' | 'auto' } | { type: 'image'; url: string; alt: string };

/** What the docked preview's page draws. */
export interface RenderPayload {
  /**
   * The one field that is sure to be there. Which of the others come with which kind isn't fixed
   * by the type, so code that branches on `kind` still has to allow for a missing `url`, `html` or
   * `slides`.
   */
  kind: 'error' | 'pdf' | 'image' | 'video' | 'audio' | 'web' | 'markdown' | 'docx' | 'presentation' | 'text' | 'unsupported';
  file?: string | null;
  name?: string;
  size?: number;
  message?: string;
  url?: string;
  documentId?: string;
  html?: string;
  /** Where relative links of the html lead. */
  baseUrl?: string;
  text?: string;
  label?: string;
  limitation?: string;
  slides?: { blocks: SlideBlock[] }[];
}

/**
 * The values stay `unknown` on purpose of the type: the reader of `mcp:save` only casts what the
 * page sent, and a cast checks nothing when the program runs. The handler has to look at each
 * server before it treats it as a `McpServerConfig`.
 */
type Servers = Record<string, unknown>;
/** `kept`: the folder that holds what was replaced or removed. */
type Kept = { kept?: string };
/**
 * `exists` stands outside the `Outcome`, so it can come with a failure as well as with a success.
 * `skill:install` takes a `replace` flag for the case that the name is already in use.
 */
type SkillInstall = Outcome<{ name: string } & Kept> & { exists?: boolean };
/**
 * A patch for `shell:prefsSet`, where each field may be left out. `shell:prefsGet` answers with
 * the same three, all of them present, so a new preference has to be added in both rows and here.
 */
type Prefs = { hideThinking?: boolean; notifications?: boolean; updateCheck?: 'prompt' | 'never' };
type Rectangle = { x: number; y: number; width: number; height: number };

/**
 * Shared by many rows, and not for ids alone: names of skills and servers, computers, tool kits
 * and the kind of a `preview:webAction` go through it. Another number here changes all of them at
 * once.
 */
const id = textOf(200);
/**
 * Should keep the same number as `id`: a session's id is read by that one in `tools:ready`, and by
 * this one in `preview:open`, `file:download` and `files:resolve`.
 */
const maybeId = maybeText(200);
/**
 * Says nothing about whether the text is a path or whether a file is there: the same reader serves
 * the web addresses of `setup:openExternal` and the names in `files:resolve`. That is for the
 * handlers to find out.
 */
const path = textOf();
/**
 * Goes through the words of `NATIVE_TEXTS`, not through the keys that the page sent, so a key
 * outside that list is dropped and the list bounds the size of the result. It may be incomplete or
 * empty: whoever uses it needs a text of their own for each word that is absent.
 */
const nativeWords = (value: unknown): Record<string, string> => {
  const given = record(value);
  // Maps and filters in one pass: a word with a text gives one pair, any other an empty list,
  // which vanishes. A text of 1,500 characters is cut to its first 1,000; a number is left out,
  // not turned into a text.
  return Object.fromEntries(NATIVE_TEXTS.flatMap((word) => (typeof given[word] === 'string' ? [[word, given[word].slice(0, 1000)]] : [])));
};

/**
 * Both the state at rest and the refusal of `shell:updateState`. It is one shared object, so make
 * a copy to start from: a change in place would also change what a stranger gets.
 */
export const NO_UPDATE: UpdateState = {
  phase: 'idle',
  version: null,
  percent: 0,
  checkedAt: null,
  interactive: false,
  error: null,
  errorKind: null,
  rollback: null,
  installFailed: null,
  minClient: null,
};

/**
 * One refusal for all six `dictation:*` requests. It has no `cancelled`, so a page takes it for a
 * failure with a sentence to show.
 */
const NO_DICTATION: DictationFailure = { error: 'Dictation is available only in the app composer.' };

/**
 * Needs `false as const`: widened to `boolean`, `ok` could be `true` as well, and the object would
 * no longer fit the `Outcome` of the five `catalog:*` rows that share it.
 */
const NO_CATALOG = { ok: false as const, error: 'Account tools are unavailable in this window.' };

/** Every channel of the shell: its bridge names, how its arguments are read, and the answer for a stranger. */
export const HOST_CHANNELS = {
  'workspace:pick': asked<() => string | null>()('pickWorkspace', [], null),
  'attachment:prepare': asked<(value: { name: string; bytes: Uint8Array }) => { path?: string; error?: string }>()(
    'attachmentPrepare',
    [fields<{ name: string; bytes: Uint8Array }>({ name: path, bytes })],
    { error: 'Untrusted attachment request.' },
  ),
  'dictation:settings': asked<() => DictationSettings | DictationFailure>()('dictationSettings', [], NO_DICTATION),
  'dictation:save': asked<(settings: Partial<DictationSettings>) => DictationSettings | DictationFailure>()(
    'dictationSave',
    [
      fields<Partial<DictationSettings>>({
        model: maybeText(40),
        language: maybeText(10),
        deviceId: untouched,
        shortcut: maybeText(60),
        hinted: maybeFlag,
        // Whatever a page sends as `platform` is read as undefined. A page may therefore send back
        // the whole settings that it was given, and this field still can't be set from there.
        platform: () => undefined,
      }),
    ],
    NO_DICTATION,
  ),
  'dictation:prepare': asked<() => { ok: true } | DictationFailure>()('dictationPrepare', [], NO_DICTATION),
  'dictation:permission': asked<() => { ok: true } | DictationFailure>()('dictationPermission', [], NO_DICTATION),
  /** `silence`: nobody spoke, so nothing was recognised. */
  'dictation:transcribe': asked<(audio: Uint8Array) => { text: string; latencyMs?: number; silence?: true } | DictationFailure>()(
    'dictationTranscribe',
    [untouched],
    NO_DICTATION,
  ),
  'dictation:cancel': asked<() => { ok: true } | DictationFailure>()('dictationCancel', [], NO_DICTATION),
  'mcp:oauth:start': asked<(id: string) => OAuthStart>()('mcpOAuthStart', [id], { ok: false }),
  'mcp:oauth:status': asked<() => Outcome<{ services: Record<string, SignInState> }>>()('mcpOAuthStatus', [], { ok: false }),
  'mcp:oauth:cancel': asked<(id: string) => Outcome>()('mcpOAuthCancel', [id], { ok: false }),
  'mcp:oauth:disconnect': asked<(id: string) => Outcome<{ activated: boolean }>>()('mcpOAuthDisconnect', [id], { ok: false }),
  'mcp:test': asked<(name: string) => Outcome<{ tools: string[] }>>()('mcpTest', [id], { ok: false }),
  'mcp:get': asked<() => Outcome<{ mcpServers: Record<string, McpServerConfig>; activated: boolean }>>()('mcpGet', [], { ok: false }),
  /** `renamed`: a server's new name to its former one, whose masked secrets it keeps. */
  'mcp:save': asked<(document: { mcpServers: Servers }, renamed?: Record<string, string>) => Outcome<{ activated: boolean }>>()(
    'mcpSave',
    // What is no list of servers must reach its handler, which refuses it: read as an empty one it would remove them all.
    [
      (value) => ({ mcpServers: record(value).mcpServers as Servers }),
      (value) => Object.fromEntries(Object.entries(record(value)).flatMap(([name, former]) => (typeof former === 'string' ? [[name, former]] : []))),
    ],
    { ok: false },
  ),
  'connect-banner': asked<(dismiss?: boolean) => { ok: boolean; show: boolean }>()('connectBanner', [flag], { ok: false, show: false }),
  'github:status': asked<() => GithubStatus>()('githubStatus', [], { ok: false }),
  'github:start': asked<() => GithubStatus>()('githubStart', [], { ok: false }),
  'github:cancel': asked<() => GithubStatus>()('githubCancel', [], { ok: false }),
  'github:disconnect': asked<() => GithubStatus & { revoked?: boolean }>()('githubDisconnect', [], { ok: false }),
  'preview:open': asked<(source: string, sessionId?: string) => Outcome<{ kind: string }>>()('previewOpen', [path, maybeId], { ok: false }),
  'preview:close': asked<() => Outcome>()({ app: 'previewClose', preview: 'close' }, [], { ok: false }),
  'preview:pick': asked<() => Outcome<{ kind: string }>>()('previewPick', [], { ok: false }),
  'preview:suspend': asked<() => Outcome>()('previewSuspend', [], { ok: false }),
  'preview:resume': asked<() => Outcome>()('previewResume', [], { ok: false }),
  'preview:supports': asked<(path: string) => boolean>()('previewSupports', [path], false),
  'preview:openExternal': asked<(path: string) => Outcome>()({ app: 'fileOpenExternal', preview: 'openExternal' }, [path], { ok: false }),
  'file:thumbnail': asked<(source: string) => string | null>()('fileThumbnail', [path], null),
  'file:image': asked<(address: string) => string | null>()('fileImage', [path], null),
  'file:reveal': asked<(path: string) => undefined | { ok: false }>()({ app: 'fileReveal', preview: 'reveal' }, [path], { ok: false }),
  'file:download': asked<(source: string, sessionId?: string, saveAs?: boolean) => Outcome<{ file?: string }>>()(
    { app: 'fileDownload', preview: 'download' },
    [path, maybeId, flag],
    { ok: false },
  ),
  'files:resolve': asked<(names: string[], hints: string[], sessionId?: string) => { files: unknown[] }>()(
    'filesResolve',
    [listOf(path), listOf(path), maybeId],
    { files: [] },
  ),
  'skill:inspect': asked<(path: string) => Outcome<{ name: string; description: string; kind: string; exists: boolean }>>()('skillInspect', [path], {
    ok: false,
  }),
  'skill:install': asked<(path: string, replace: boolean) => SkillInstall>()('skillInstall', [path, flag], { ok: false }),
  'skill:discard': asked<(path: string) => Outcome>()('skillDiscard', [path], { ok: false }),
  'skills:list': asked<() => SkillRow[]>()('skillsList', [], []),
  'skills:setEnabled': asked<(name: string, enabled: boolean) => Outcome>()('skillsSetEnabled', [id, flag], { ok: false }),
  'skills:remove': asked<(name: string) => Outcome<Kept>>()('skillsRemove', [id], { ok: false }),
  'skills:update': asked<(name: string) => Outcome>()('skillsUpdate', [id], { ok: false }),
  'skills:openFolder': asked<(name: string) => Outcome>()('skillsOpenFolder', [id], { ok: false }),
  'skills:installPickFolder': asked<() => SkillInstall>()('skillsInstallPickFolder', [], { ok: false }),
  'skills:installPickFile': asked<() => SkillInstall>()('skillsInstallPickFile', [], { ok: false }),
  'skills:saveProposed': asked<(proposal: SkillProposal) => SkillInstall>()(
    'skillsSaveProposed',
    [fields<SkillProposal>({ name: textOf(200), description: textOf(4096), instructions: textOf(65_536), folder: maybeText() })],
    { ok: false },
  ),
  'setup:openExternal': asked<(address: string) => void>()('openExternal', [path], undefined),
  'device:start': asked<() => DeviceLoginStart>()('deviceLoginStart', [], { ok: false, error: 'Not available here.' }),
  'device:cancel': asked<() => { ok: boolean; cancelled: boolean }>()('deviceLoginCancel', [], { ok: false, cancelled: false }),
  'device:current': asked<() => { userCode: string; verifyUrl: string; expiresAt: number } | null>()('deviceLoginCurrent', [], null),
  /** What this computer knows of the account, without asking the service. */
  'account:known': asked<() => AccountStatus>()('accountKnown', [], SIGNED_OUT),
  'account:status': asked<() => AccountStatus>()('accountStatus', [], SIGNED_OUT),
  'account:signOut': asked<(options?: { removeData?: boolean }) => SignOutResult>()(
    'accountSignOut',
    [(value) => ({ removeData: Boolean(record(value).removeData) })],
    { ok: false },
  ),
  'account:linkGithub': asked<() => Outcome>()('accountLinkGithub', [], { ok: false }),
  'catalog:view': asked<() => Outcome<CatalogView>>()('catalogView', [], NO_CATALOG),
  'catalog:refresh': asked<() => Outcome<CatalogView>>()('catalogRefresh', [], NO_CATALOG),
  'catalog:change': asked<(request: CatalogBasis & { item: CatalogEdit }) => Outcome<CatalogView & { result: ChangeAnswer }>>()(
    'catalogChange',
    [untouched],
    NO_CATALOG,
  ),
  'catalog:resolve': asked<(request: CatalogBasis & { itemId: string; choice: 'local' | 'remote' }) => Outcome<CatalogView & { result: ChangeAnswer }>>()(
    'catalogResolve',
    [untouched],
    NO_CATALOG,
  ),
  'catalog:authorize': asked<(request: CatalogBasis & { itemId: string }) => Outcome<CatalogView & { result: Application }>>()(
    'catalogAuthorize',
    [untouched],
    NO_CATALOG,
  ),
  'app:nativeWords': asked<(words: Record<string, string>) => { ok: boolean }>()('nativeWords', [nativeWords], { ok: false }),
  'app:openSettings': asked<() => { ok: boolean }>()('openSettings', [], { ok: false }),
  'announcements:feed': asked<() => { items: Announcement[] }>()('announcementsFeed', [], { items: [] }),
  'remote:settings': asked<() => RemoteSettings | null>()('remoteSettings', [], null),
  'remote:setSettings': asked<(patch: Partial<RemoteSettings>) => RemoteSettings | null>()(
    'remoteSetSettings',
    [
      fields<Partial<RemoteSettings>>({
        host: maybeFlag,
        control: maybeFlag,
        webControl: maybeFlag,
        awake: maybeFlag,
        // A name of 250 characters keeps its first 200, and one that is no text becomes undefined
        // rather than failing the request. An empty text stays an empty text, so the handler can
        // tell it from a name that wasn't sent.
        name: (name: unknown) => (typeof name === 'string' ? name.slice(0, 200) : undefined),
      } as never),
    ],
    null,
  ),
  'remote:wake': asked<(agentId: string) => Outcome<{ neighbours: number }> & { message?: string }>()('remoteWake', [id], {
    ok: false,
    message: 'Choose a computer.',
  }),
  'remote:permission': asked<(kind: 'accessibility' | 'screen' | 'relaunch') => boolean>()(
    'remotePermission',
    [(kind) => (kind === 'screen' || kind === 'relaunch' ? kind : 'accessibility')],
    false,
  ),
  'remote:devices': asked<() => RemoteDevice[]>()('remoteDevices', [], []),
  'remote:connect': asked<(agentId: string, name: string) => string | null>()('remoteConnect', [id, id], null),
  'shell:themeGet': asked<() => { appearance: Appearance; sync: AppearanceSyncStatus }>()('themeGet', [], { appearance: 'system', sync: { state: 'off' } }),
  'shell:themeSet': asked<(choice: { appearance?: Appearance }) => Outcome>()(
    'themeSet',
    [fields<{ appearance?: Appearance }>({ appearance: oneOf(['system', 'light', 'dark']) })],
    { ok: false },
  ),
  'shell:appearanceSyncResolve': asked<(choice?: 'local' | 'remote', about?: { accountId?: string; revision?: number }) => Outcome>()(
    'appearanceSyncResolve',
    [oneOf(['local', 'remote']), fields<{ accountId?: string; revision?: number }>({ accountId: maybeText(200), revision: maybeNumber() })],
    { ok: false },
  ),
  'shell:toolsStatus': asked<() => { installed: boolean; home: string }>()('toolsStatus', [], { installed: false, home: '' }),
  'shell:toolsFetch': asked<() => { installed: boolean }>()('toolsFetch', [], { installed: false }),
  'tools:status': asked<(id: string) => ToolKitStatus | null>()('toolStatus', [id], null),
  'tools:install': asked<(id: string) => ToolKitStatus | null>()('toolInstall', [id], null),
  'tools:ready': asked<(sessionId: string, id: string) => boolean>()('toolReady', [id, id], false),
  'shell:browserStatus': asked<() => { connected: boolean; approved: boolean; extensionId: string | null; extension: unknown; store?: boolean }>()(
    'browserStatus',
    [],
    {
      connected: false,
      approved: false,
      extensionId: null,
      extension: null,
    },
  ),
  'shell:browserForget': asked<() => unknown>()('browserForget', [], { ok: false }),
  'shell:engineRestart': asked<() => Outcome>()('engineRestart', [], { ok: false }),
  'shell:version': asked<() => { app: string; engine: string }>()('appVersion', [], { app: '', engine: '' }),
  'shell:prefsGet': asked<() => { hideThinking: boolean; notifications: boolean; updateCheck: 'prompt' | 'never' }>()('prefsGet', [], {
    hideThinking: true,
    notifications: true,
    updateCheck: 'prompt',
  }),
  'shell:prefsSet': asked<(patch: Prefs) => { ok: boolean }>()(
    'prefsSet',
    [fields<Prefs>({ hideThinking: maybeFlag, notifications: maybeFlag, updateCheck: oneOf(['prompt', 'never']) })],
    { ok: false },
  ),
  'shell:updateState': asked<() => UpdateState>()('updateState', [], NO_UPDATE),
  'shell:updateRestart': asked<() => Outcome>()('updateRestart', [], { ok: false }),
  'shell:updateCheck': asked<() => Outcome>()('updateCheck', [], { ok: false }),
  'shell:openLogs': asked<() => Outcome>()('openLogs', [], { ok: false }),
  'drafts:keep': asked<(kept: string) => Outcome>()('keepDrafts', [textOf(2_000_000)], { ok: false }),
  'drafts:kept': asked<() => string>()('keptDrafts', [], ''),
  'preview:webState': asked<() => PreviewWebState | null>()({ preview: 'webState' }, [], null),
  'preview:webBounds': asked<(bounds: Rectangle) => { ok: boolean }>()({ preview: 'webBounds' }, [untouched], { ok: false }),
  'preview:webAction': asked<(kind: string, value?: unknown) => { ok: boolean }>()({ preview: 'webAction' }, [id, untouched], { ok: false }),
  'preview:feedback': asked<(feedback: { documentId: string; comment: string }) => Outcome>()(
    { preview: 'feedback' },
    [fields<{ documentId: string; comment: string }>({ documentId: id, comment: textOf(2001) })],
    { ok: false },
  ),
  ...REMOTE_CHANNELS,
};

/**
 * Taken from the table itself, the rows of `REMOTE_CHANNELS` included: a new row is a new channel
 * without another list to keep.
 */
export type HostChannel = keyof typeof HOST_CHANNELS;
/**
 * Gets back the function type that each row was given through `asked`, so that `remote:devices` is
 * `() => RemoteDevice[]` here. Arguments and answers in the bridge types below come from it; to
 * change them, change the row.
 */
export type HostRequests = { [C in HostChannel]: RequestOf<(typeof HOST_CHANNELS)[C]> };

/** What the main process pushes to pages, and the bridge members that listen. */
export interface Pushes {
  'vantle:event': EngineEvent;
  'vantle:pty': PtyPush;
  'vantle:app': AppState;
  'device:update': DeviceLoginUpdate;
  'shell:usageAlert': UsageAlert;
  'tools:progress': { id: string; line: string };
  'tools:background': ToolNeed;
  'dictation:progress': { state: 'checking' | 'downloading' | 'ready'; received: number; total: number };
  'dictation:cancelled': undefined;
  'preview:render': RenderPayload;
  'preview:webState': PreviewWebState;
  'remote:signal': SignalMessage;
  'remote:locked': boolean;
}

/** Pushes go to the main window unless they stand here. */
export const PUSHED_ELSEWHERE: { readonly [C in keyof Pushes]?: Bridge } = {
  'preview:render': 'preview',
  'preview:webState': 'preview',
  'remote:signal': 'remote',
  'remote:locked': 'remote',
};

/** The bridge's host members and the channel that each asks. */
export const HOST_MEMBERS = membersOf(HOST_CHANNELS, 'app');
/**
 * Holds only rows with a `preview` name. `preview:close` is `previewClose` in `HOST_MEMBERS` and
 * `close` here, both asking the same channel, while `preview:pick`, which has a name for the main
 * window alone, is absent. Names must be unique within a bridge: of two equal ones, the later row
 * would win.
 */
export const PREVIEW_MEMBERS = membersOf(HOST_CHANNELS, 'preview');
/**
 * None of the rows written out in this table has a `remote` name, so what stands here comes from
 * `REMOTE_CHANNELS`.
 */
export const REMOTE_MEMBERS = membersOf(HOST_CHANNELS, 'remote');

/**
 * Goes from a member to its channel and from there to the request, keeps the arguments and puts
 * the answer in a promise. `previewSupports` leads to `preview:supports` and so becomes `(path:
 * string) => Promise<boolean>`.
 */
type Asks<Members> = {
  /**
   * The condition lets the compiler look the channel up in `HostRequests`; a member that leads to
   * no host channel becomes `never` and can't be called.
   */
  [M in keyof Members]: Members[M] extends HostChannel
    ? (...args: Parameters<HostRequests[Members[M]]>) => Promise<ReturnType<HostRequests[Members[M]]>>
    : never;
};

/** The whole bridge object that the main window's page finds as `agentVantle`. */
export type HostApi = Asks<MembersOf<typeof HOST_CHANNELS, 'app'>> & {
  /**
   * From here on the members have no row in the table, so they are written by hand, and the bridge
   * has to provide each one itself. This one answers at once, without a promise.
   */
  droppedPath(file: File): string;
  /**
   * Gives nothing back to stop listening with, unlike the listeners below, so a page should
   * register it once and not with every view it opens.
   */
  onDeviceLogin(handler: (update: DeviceLoginUpdate) => void): void;
  onUsageAlert(handler: (alert: UsageAlert) => void): Unsubscribe;
  /**
   * The push `tools:progress` is one object, `{ id, line }`, but the handler takes its two fields
   * as separate arguments; the bridge has to take them apart.
   */
  onToolProgress(handler: (id: string, line: string) => void): Unsubscribe;
  /**
   * The same `ToolNeed` also travels as the event `tool.needed` on `vantle:event`. This listener
   * is for the separate push `tools:background`.
   */
  onToolBackground(handler: (need: ToolNeed) => void): Unsubscribe;
  /**
   * Typed by the entry in `Pushes`, so a change to the push shows up in the handlers when they are
   * compiled.
   */
  onDictationProgress(handler: (progress: Pushes['dictation:progress']) => void): Unsubscribe;
  onDictationCancelled(handler: () => void): Unsubscribe;
  /**
   * The runtime's members sit one level down, under this key, and not beside those of the shell.
   */
  engine: EngineApi;
  platform: string;
};

/** The docked preview's bridge object, `avPreview`. */
export type PreviewApi = Asks<MembersOf<typeof HOST_CHANNELS, 'preview'>> & {
  /**
   * Takes the push `preview:render`, which `PUSHED_ELSEWHERE` directs to this bridge instead of
   * the main window.
   */
  onRender(handler: (payload: RenderPayload) => void): void;
  /**
   * Tells of states as they are pushed; the one that holds at the start can be asked for with
   * `webState`.
   */
  onWebState(handler: (state: PreviewWebState) => void): void;
};

/** The remote-access windows' bridge object, `avRemote`. */
export type RemoteApi = Asks<MembersOf<typeof HOST_CHANNELS, 'remote'>> & {
  /**
   * Like `onLocked`, it returns no way to stop listening. Both pushes need their entries in
   * `PUSHED_ELSEWHERE`: without them they would count as meant for the main window.
   */
  onSignal(handler: (message: SignalMessage) => void): void;
  onLocked(handler: (locked: boolean) => void): void;
};
