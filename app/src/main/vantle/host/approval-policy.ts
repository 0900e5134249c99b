/**
 * What the agent may do without asking. The rules go to the engine; what the engine still asks, `decideApproval`
 * answers where the person's settings or words already have, and leaves to the person otherwise.
 */
import { homedir } from 'node:os';
import { isAbsolute, join, parse, relative, resolve, sep } from 'node:path';
import type { Approval, ApprovalDecision, ApprovalMode, ApprovalScope, ConnectorApproval } from '@agent-vantle/contract';
import type { Effect, PermissionMap } from '@agent-vantle/contract/wire';
import { RISKY_SHELL } from '@agent-vantle/engine-host/shell-patterns';
import { CUT_INPUT_TEXT } from '../normalize';
import type { GrantRecord, HostSettings } from './options';

export const APPROVAL_MODES: readonly ApprovalMode[] = ['ask', 'edit', 'full'];
export const CONNECTOR_APPROVALS: readonly ConnectorApproval[] = ['ask', 'allow', 'never'];
export const APPROVAL_SCOPES: readonly ApprovalScope[] = ['tool', 'connector', 'chat', 'folder', 'site'];

// --- rules for the engine --------------------------------------------------------------------

const MEDIA = 'agent-vantle-media';
const OPENERS = ['open', 'xdg-open', 'start', 'code', 'cmd /c start', 'cmd.exe /c start', 'Invoke-Item', 'ii'];
/** The application shows results itself; a command must not open windows behind its back. */
const OPEN_IN_APP = OPENERS.flatMap((command) => [`${command} *`, `*&& ${command} *`, `*; ${command} *`]);
const READING = ['git status*', 'git diff*', 'git log*', 'ls*', 'pwd'];
/** Commands that name an absolute path, the home folder or a drive. */
const OUTSIDE_PATHS = [
  '* /*',
  "*'/*",
  '*=/*',
  '* ~*',
  '*$HOME*',
  '*%USERPROFILE%*',
  '*$env:USERPROFILE*',
  '* ?:/*',
  '*"/*',
  '*"~*',
  '* ?:\\*',
  '*"?:\\*',
  '*"?:/*',
];

const every = (patterns: string[], effect: Effect) => Object.fromEntries(patterns.map((pattern) => [pattern, effect]));

/** The engine's permission entries for an approval mode. Order matters: a later match wins. */
export function approvalPermission(mode: unknown) {
  const asks = mode !== 'edit' && mode !== 'full';
  const write: 'ask' | 'allow' = asks ? 'ask' : 'allow';
  const shell: Record<string, Effect> = asks
    ? { '*': 'ask', ...every(READING, 'allow'), ...every(OPEN_IN_APP, 'deny') }
    : { '*': 'allow', ...every(OUTSIDE_PATHS, 'ask'), ...every(RISKY_SHELL, 'ask'), ...every(OPEN_IN_APP, 'deny') };
  return {
    shell,
    edit: write,
    write,
    [`${MEDIA}_media_search`]: 'allow',
    [`${MEDIA}_media_pick`]: 'allow',
    [`${MEDIA}_media_quota`]: 'allow',
    [`${MEDIA}_media_generate`]: mode === 'full' ? 'allow' : 'ask',
    [`${MEDIA}_compose_image`]: write,
    [`${MEDIA}_connector_upload`]: write,
  } satisfies PermissionMap;
}

/** Connectors that the person never allows: the engine refuses their tools by itself. */
export function connectorPermission(approvals: Record<string, unknown> = {}): PermissionMap {
  const never = Object.keys(approvals).filter((id) => /^[A-Za-z0-9_-]{1,64}$/.test(id) && approvals[id] === 'never');
  return Object.fromEntries(never.map((id) => [`${id}_*`, 'deny' as const]));
}

// --- commands --------------------------------------------------------------------------------

function wildcard(pattern: string): RegExp {
  const source = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '[^]*')
    .replaceAll('?', '.');
  return new RegExp(`^${source}$`);
}
const RISKY = RISKY_SHELL.map(wildcard);

export function riskyCommand(command: unknown): boolean {
  const text = typeof command === 'string' ? command.trim() : '';
  return RISKY.some((pattern) => pattern.test(text));
}

const PATH_IN_TEXT =
  /(?<=^|[\s"'=(,])(?:(~|\$HOME|%USERPROFILE%|\$env:USERPROFILE)(?=[/\\\s"'`]|$)[^\s"'`;|&<>]*|[A-Za-z]:[/\\][^\s"'`;|&<>]*|\/(?:[^/\s"'`;|&<>][^\s"'`;|&<>]*)?)/g;

/** The absolute paths written in a command or a message. */
export function pathsIn(text: unknown, home: string = homedir()): string[] {
  if (typeof text !== 'string') return [];
  return [...text.matchAll(PATH_IN_TEXT)]
    .map(([path, token]) => (token ? home + path.slice(token.length) : path).replace(/[),.;:]+$/, ''))
    .filter((path) => isAbsolute(path));
}

/**
 * A message without what the person only passes on: the quoted passage of an answer at its start, and the transcript of
 * a conversation on the web. Both may repeat what some web page said, and that gives the agent leave for nothing.
 */
export const ownWords = (message: string): string =>
  message.replace(/^(?:>[^\n]*(?:\n|$))+/, '').replace(/--- transcript start ---[\s\S]*--- transcript end ---/, '');

/**
 * The places that a person's message opens to the agent: also paths with spaces, in quotes. A lone "/" or "~" is a sign
 * in a sentence ("yes / no", "~ 5 pages"), not leave to use the whole disk.
 */
export function placesNamedIn(message: string, home: string = homedir()): string[] {
  const quoted = [...message.matchAll(/(["'`])(.+?)\1/g)].map(([, , path = '']) => path.replace(/^~(?=[/\\])/, home));
  const written = message.replace(/(?<=^|\s)~(?=\s|$)/g, '');
  return [...pathsIn(written, home), ...quoted].filter((path) => isAbsolute(path) && resolve(path) !== parse(path).root);
}

const OUTSIDE_PLACES = [
  'my\\s+(?:computer|pc|laptop|mac|disk|drive|files)',
  'downloads',
  'desktop',
  'documents',
  'home\\s+folder',
  'other\\s+(?:folders|projects)',
  'outside\\s+(?:this|the)\\s+folder',
  'everywhere',
  'whole\\s+(?:disk|drive|computer)',
].join('|');
const ASKS_OUTSIDE = [
  new RegExp(`\\b(?:search|look|find|check|browse|scan)\\b[^.?!\\r\\n]{0,40}?\\b(?:${OUTSIDE_PLACES})\\b`, 'i'),
  /خارج\s+(?:هذا\s+)?المجلد/,
  /في (?:جهازي|حاسوبي|الكمبيوتر)/,
  /\bsur mon (?:ordinateur|pc)\b/i,
  /\ben dehors du dossier\b/i,
];

/** Whether the person asks the agent to look beyond the chat's folder. */
export const asksOutside = (text: unknown): boolean => typeof text === 'string' && ASKS_OUTSIDE.some((pattern) => pattern.test(text));

// --- places ----------------------------------------------------------------------------------

/** True for the folder itself and everything below it; ".." is followed before comparing. */
export function insideFolder(path: string, folder: string): boolean {
  const way = relative(resolve(folder), resolve(path));
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

export type Verdict = 'none' | 'inside' | 'asked' | 'refuse';

export function outsideScope(paths: string[], roots: string[], asked: boolean): Verdict {
  if (!paths.length) return 'none';
  if (paths.every((path) => roots.some((root) => insideFolder(path, root)))) return 'inside';
  return asked ? 'asked' : 'refuse';
}

/**
 * Whether a path in a command may lead somewhere. "/api/users" in a search leads nowhere, and what is thrown away goes
 * nowhere; the system's programs may be started. The engine asks by itself when a command changes something there, and
 * about "/" wherever it is more than a division.
 */
export function leadsSomewhere(path: string, exists: (path: string) => boolean): boolean {
  if (/^\/(?:dev\/(?:null|zero|u?random|tty|std(?:in|out|err))|(?:usr\/)?(?:local\/)?s?bin\/[^/]+)$/.test(path)) return false;
  const top = /^\/[^/]*/.exec(path)?.[0];
  return top === undefined || (top !== '/' && (/[*?[{$\\]/.test(top) || exists(top)));
}

/** The folders behind an approval's resource patterns; that of "/*" is the whole disk. */
export function folderOf(resources: string[]): string[] {
  return resources.map((resource) => resource.replace(/(?<!^|^[A-Za-z]:)[/\\]\*+$/, '').replace(/\*.*$/s, '')).filter((path) => isAbsolute(path));
}

/** A web address's host, without a leading "www."; empty when it is none. */
export function siteOf(address: unknown): string {
  if (typeof address !== 'string' || !URL.canParse(address)) return '';
  return new URL(address).hostname.toLowerCase().replace(/^www\./, '');
}

export interface RootSources {
  connectedFolders?(): string[];
  lastFolder?(): string | null | undefined;
  appRoots?(): string[];
  folderGrants: string[];
  /** Paths that the person wrote in the chat or attached to it. */
  named: string[];
  temporary: { folder: string; entries(): string[] };
}

const OWN_TEMPORARY = /^(?:av-|agent-vantle|agentvantle|vantle)/i;

/** Where a chat may work unasked; null when its folder is not known. */
export function rootsOf(folder: string | null | undefined, sources: RootSources): string[] | null {
  if (!folder) return null;
  const read = <T>(source: (() => T) | undefined, fallback: T): T => {
    try {
      return source?.() ?? fallback;
    } catch {
      // One unreadable source narrows what runs unasked; it must not block the decision.
      return fallback;
    }
  };
  const { folder: temporary, entries } = sources.temporary;
  return [
    folder,
    ...read(sources.connectedFolders, []).filter((connected) => insideFolder(folder, connected)),
    ...[read(sources.lastFolder, null)].filter((last): last is string => !!last),
    ...read(sources.appRoots, []),
    ...sources.folderGrants,
    ...read(entries, [])
      .filter((name) => OWN_TEMPORARY.test(name))
      .map((name) => join(temporary, name)),
    ...sources.named,
  ];
}

// --- connectors ------------------------------------------------------------------------------

export interface PolicyConnector {
  id: string;
  name: string;
  paid?: boolean;
}

/** Of `mail` and `mail_team`, the tool `mail_team_send` belongs to the second. */
export function connectorOfAction<T extends { id: string }>(action: string, connectors: T[]): T | null {
  const fitting = connectors.filter(({ id }) => action.startsWith(`${id}_`));
  return fitting.reduce<T | null>((longest, each) => (longest && longest.id.length >= each.id.length ? longest : each), null);
}

const words = (list: string) => new Set(list.split(' '));
const IRREVERSIBLE = words(
  'delete remove destroy drop trash send email post publish share pay purchase buy charge checkout order transfer cancel_subscription',
);
const SPENDS = words(
  'generate upscale animate extend relight reimagine restyle expand variations retouch tts music sfx soundfx dubbing speak vfx modify ' +
    'change_camera remove_background replace_background skin_enhancer to_svg generate_svg retexture rig remesh run create_design autofill',
);

function names(tool: string, vocabulary: Set<string>): boolean {
  const parts = tool.toLowerCase().split('_');
  return parts.some((word, index) => vocabulary.has(word) || vocabulary.has(`${word}_${parts[index + 1]}`));
}
export const isIrreversible = (tool: string) => names(tool, IRREVERSIBLE);
export const spendsCredits = (tool: string) => names(tool, SPENDS);

/** The cost that a simulation names. */
export function creditsIn(text: unknown): number | undefined {
  if (typeof text !== 'string') return undefined;
  const found = /"(?:total(?:_?credits)?|credits|cost)"\s*:\s*(\d+(?:\.\d+)?)/i.exec(text) ?? /(\d+(?:,\d{3})*(?:\.\d+)?)\s*credits?\b/i.exec(text);
  return found ? Number(found[1]?.replaceAll(',', '')) : undefined;
}

// --- decisions -------------------------------------------------------------------------------

export type PolicySettings = Pick<HostSettings, 'approval' | 'connectorApproval' | 'toolGrants' | 'folderGrants' | 'siteGrants' | 'spendLimit'>;

/** What the host remembers of one chat for as long as it runs. */
export interface ChatPolicy {
  acceptAll: boolean;
  /** Actions allowed for the rest of the chat, and "connector:<id>". */
  grants: Set<string>;
  /** Connectors whose first irreversible step was asked, and "<id>:spend" for the first paid one. */
  onceAsked: Set<string>;
  /** The person asked to look outside the folder. */
  askedOutside: boolean;
  /** Credits of the latest cost simulation. */
  credits?: number;
  roots: string[] | null;
}

export interface PolicyContext {
  settings: PolicySettings;
  connectors: PolicyConnector[];
  chat: ChatPolicy;
  /** The input of the tool call that asks. */
  input: Record<string, unknown> | null;
  exists(path: string): boolean;
}

export interface PolicyDecision {
  decision: 'once' | 'reject';
  scope: 'never' | 'outside' | 'folder' | 'site' | 'connector' | 'chat' | 'tool' | 'accept-all';
  mode: 'ask' | 'accept-all';
  connector?: string;
  /** Tells the agent why it was refused. */
  note?: string;
}

export const OUTSIDE_NOTE =
  "This step is outside this chat's folder: ask the person, or use a path they gave you. " +
  "Otherwise work with the files of the chat's folder and the project folder around it.";

/** Names the places: the agent may not have meant them as such, in a text it writes for instance. */
function outsideNote(places: string[], roots: string[]): string {
  const outside = places.filter((place) => !roots.some((root) => insideFolder(place, root)));
  return `${OUTSIDE_NOTE} Outside is: ${[...new Set(outside)].slice(0, 3).join(', ').slice(0, 500)}`;
}

const neverNote = (name: string) =>
  `The person set ${name} to Never allow, so this step was refused. Do not try it again: go on without ${name}, or tell the person that you need it.`;

const isShell = (action: string) => action === 'shell' || action === 'bash';

/** The normaliser keeps this much of a requested resource, and so many of them. */
const CUT_RESOURCE = 4000;
const CUT_RESOURCES = 50;

/** The whole command, or null when only its beginning is known: the dangerous part may be the rest. */
function commandOf(input: Record<string, unknown> | null, resources: string[]): string | null {
  if (resources.length >= CUT_RESOURCES) return null;
  const asked = resources.join(' ');
  const command = input?.command;
  if (typeof command !== 'string') return asked.length < CUT_RESOURCE ? asked : null;
  if (command.length !== CUT_INPUT_TEXT) return command;
  return asked.length < CUT_RESOURCE && asked.length >= command.length && asked.startsWith(command) ? asked : null;
}

/** The answer that the person's settings and words already give, or null to ask them. */
export function decideApproval(
  request: Pick<Approval, 'action' | 'resources'> & Partial<Pick<Approval, 'metadata'>>,
  { settings, connectors, chat, input, exists }: PolicyContext,
): PolicyDecision | null {
  const { action, resources } = request;
  const command = isShell(action) ? commandOf(input, resources) : '';
  const connector = connectorOfAction(action, connectors);
  const approval = connector ? settings.connectorApproval?.[connector.id] : undefined;
  const answer = (decision: PolicyDecision['decision'], scope: PolicyDecision['scope'], note?: string): PolicyDecision => ({
    decision,
    scope,
    mode: chat.acceptAll ? 'accept-all' : 'ask',
    ...(connector && { connector: connector.id }),
    ...(note && { note }),
  });

  if (connector && approval === 'never') return answer('reject', 'never', neverNote(connector.name));

  if (command === null) return null;
  // The engine names the single commands, too: the second line of a script is as risky as the first.
  const risky = isShell(action) && [command, ...resources].some(riskyCommand);
  if (isShell(action) && chat.roots) {
    const paths = pathsIn(command);
    const places = paths.filter((path) => leadsSomewhere(path, exists));
    const verdict = outsideScope(places, chat.roots, chat.askedOutside);
    if (verdict === 'refuse') return answer('reject', 'outside', outsideNote(places, chat.roots));
    const runsFreely = settings.approval === 'edit' || settings.approval === 'full';
    if (paths.length && runsFreely && !risky) return answer('once', 'folder');
  }

  if (action === 'external_directory') {
    const places = request.metadata?.places ?? folderOf(resources);
    const verdict = chat.roots ? outsideScope(places, chat.roots, chat.askedOutside) : 'none';
    if (verdict === 'refuse') return answer('reject', 'outside', outsideNote(places, chat.roots ?? []));
    const granted = places.length > 0 && places.every((place) => settings.folderGrants?.some((grant) => insideFolder(place, grant)));
    if (verdict === 'inside' || granted) return answer('once', 'folder');
    return chat.acceptAll ? answer('once', 'accept-all') : null;
  }

  const site = action.startsWith('agent-vantle-browser_') ? siteOf(input?.url) : '';
  if (site && settings.siteGrants?.includes(site)) return answer('once', 'site');
  if (approval === 'allow') return answer('once', 'connector');
  if (chat.grants.has(action)) return answer('once', 'chat');
  if (connector && chat.grants.has(`connector:${connector.id}`) && !isIrreversible(toolOf(action, connector))) return answer('once', 'chat');
  if (settings.toolGrants?.includes(action)) return answer('once', 'tool');
  if (!chat.acceptAll) return null;
  const accepted = connector ? acceptsAutomatically(action, connectors, settings, chat) : acceptAllCovers(action, risky);
  return accepted ? answer('once', 'accept-all') : null;
}

const toolOf = (action: string, connector: PolicyConnector) => action.slice(connector.id.length + 1);

/** Under accept-all: the first irreversible and the first paid step of a connector in a chat are still asked. */
export function acceptsAutomatically(
  action: string,
  connectors: PolicyConnector[],
  settings: Pick<PolicySettings, 'connectorApproval' | 'spendLimit'>,
  chat: Pick<ChatPolicy, 'onceAsked' | 'credits'>,
): boolean {
  const connector = connectorOfAction(action, connectors);
  if (!connector) return false;
  const approval = settings.connectorApproval?.[connector.id];
  if (approval === 'never') return false;
  if (approval === 'allow') return true;

  const tool = toolOf(action, connector);
  const firstTime = (entry: string) => !chat.onceAsked.has(entry) && !!chat.onceAsked.add(entry);
  if (isIrreversible(tool) && firstTime(connector.id)) return false;
  const limit = settings.spendLimit ?? 0;
  const affordable = limit > 0 && Number.isFinite(chat.credits) && (chat.credits as number) <= limit;
  return !(connector.paid && spendsCredits(tool) && !affordable && firstTime(`${connector.id}:spend`));
}

export const acceptAllCovers = (action: string, risky: boolean): boolean => action !== 'doom_loop' && !risky;

// --- the person's answer ---------------------------------------------------------------------

export function denialNote(action: string | undefined, who = 'The person'): string {
  const step = action?.slice(0, 100) || 'a tool step';
  return `${who} denied this step (${step}). Do not retry it or work around it: go on without it, or ask the person for an alternative.`;
}

export interface ReplyPlan {
  /** What the engine is told. */
  answer: ApprovalDecision;
  /** New entries of the chat's grants. */
  chatGrants: string[];
  /** New settings of the host. */
  settings: Partial<PolicySettings>;
  /** For the runtime to store. */
  grant: GrantRecord | null;
}

const joined = (list: string[] = [], added: string[], limit: number) => [...new Set([...list, ...added])].slice(-limit);

/** What follows from the person's answer, beyond the engine hearing it. `request` is undefined when the host does not remember it. */
export function planReply(
  decision: ApprovalDecision,
  scope: ApprovalScope | undefined,
  request: Pick<Approval, 'action' | 'resources'> | undefined,
  { settings, connectors, input }: Pick<PolicyContext, 'settings' | 'connectors' | 'input'>,
): ReplyPlan {
  const plain: ReplyPlan = { answer: decision, chatGrants: [], settings: {}, grant: null };
  if (!request) return plain;
  const { action } = request;
  const connector = connectorOfAction(action, connectors);

  if (decision === 'once' && connector) {
    const rest = isIrreversible(toolOf(action, connector)) ? [] : [`connector:${connector.id}`];
    return { ...plain, chatGrants: [action, ...rest] };
  }
  if (decision !== 'always' || !scope) return plain;

  const once: ReplyPlan = { ...plain, answer: 'once' };
  switch (scope) {
    case 'chat':
      return { ...once, chatGrants: [action] };
    case 'tool':
      return { ...once, settings: { toolGrants: joined(settings.toolGrants, [action], 200) }, grant: { kind: 'tool', action } };
    case 'connector': {
      if (!connector) return plain;
      const connectorApproval = { ...settings.connectorApproval, [connector.id]: 'allow' as const };
      return { ...once, settings: { connectorApproval }, grant: { kind: 'connector', id: connector.id } };
    }
    case 'folder': {
      const folders = folderOf(request.resources);
      return folders.length ? { ...once, settings: { folderGrants: joined(settings.folderGrants, folders, 100) }, grant: { kind: 'folder', folders } } : once;
    }
    case 'site': {
      const site = siteOf(input?.url);
      return site ? { ...once, settings: { siteGrants: joined(settings.siteGrants, [site], 200) }, grant: { kind: 'site', site } } : once;
    }
  }
}

// --- account ---------------------------------------------------------------------------------

const ACCOUNT_MESSAGES: Record<string, string> = {
  weekly_quota_exceeded: 'Your allowance for this period is used up. Top up or upgrade to keep going.',
  trial_quota_exceeded: 'Your free trial allowance is used up. Choose a plan to keep going.',
  boost_monthly_quota_exceeded: 'Your Vantle Boost allowance for this month is used up. Top up or switch model.',
  model_not_permitted: 'This model is not included in your plan.',
  premium_consent_required: 'This task needs your approval to use a premium model.',
  account_suspended: 'This account is suspended. Contact Agent Vantle support.',
  invalid_api_key: 'Sign in to Agent Vantle again.',
  request_size_exceeded: 'This conversation is too large to send. Compact it and try again.',
};

/** The sentence for an account problem that the model relay reports. */
export const accountMessage = (code: string): string =>
  Object.hasOwn(ACCOUNT_MESSAGES, code) ? (ACCOUNT_MESSAGES[code] as string) : 'Your account needs attention.';
