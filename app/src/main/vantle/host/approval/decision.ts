/** The answer that the person's settings and words already give to what the agent asks leave for. */
import type { Approval, PlaceUse } from '@agent-vantle/contract';
import { FOR_GOOD } from '@agent-vantle/contract/wire';
import { lookIn } from '@agent-vantle/shell-words';
import { isShared } from '@agent-vantle/system/own-folder';
import { insideFolder } from '../../../../base/inside';
import { CUT_INPUT_TEXT } from '../../normalize';
import { acceptsAutomatically, choiceFor, connectorOfAction, isWanted, lookingUpIn, onlyLooksUp, type PolicyConnector } from './connectors';
import { folderOf, siteOf } from './places';
import type { ChatPolicy, PolicySettings } from './policy';
import { modeAllows } from './rules';
import { makesOnlyNew } from './written-files';

export interface PolicyContext {
  settings: PolicySettings;
  connectors: PolicyConnector[];
  chat: ChatPolicy;
  /** The tool whose call asks, and its input. */
  tool?: string;
  input: Record<string, unknown> | null;
  exists(path: string): boolean;
  /** The person has just allowed this very call, for the folder that it needs, and saw what it does there. */
  isSeen?: boolean;
}

export interface PolicyDecision {
  decision: 'once' | 'reject';
  /** With "mode" the step needs no mention: the approval mode lets it pass anyway. */
  scope: 'mode' | 'never' | 'folder' | 'site' | 'connector' | 'chat' | 'tool' | 'accept-all';
  mode: 'ask' | 'accept-all';
  connector?: string;
  /** Tells the agent why it was refused. */
  note?: string;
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

const LOOKING_TOOLS = new Set(['read', 'glob', 'grep', 'list']);

/** Whether the step can only read: who lets the agent look somewhere has not asked for changes there. */
export function onlyReads(tool: string | undefined, input: Record<string, unknown> | null): boolean {
  if (tool && LOOKING_TOOLS.has(tool)) return true;
  const command = input?.command;
  return !!tool && isShell(tool) && typeof command === 'string' && command.length < CUT_INPUT_TEXT && lookIn(command) !== null;
}

type Request = Pick<Approval, 'action' | 'resources'> & Partial<Pick<Approval, 'metadata'>>;
type Answer = (decision: PolicyDecision['decision'], scope: PolicyDecision['scope'], note?: string) => PolicyDecision;

/** The places that a step wants outside the folder; none where that can't be told: "*" stands for a command that may lead anywhere. */
export const outsidePlaces = ({ resources, metadata }: Omit<Request, 'action'>): string[] =>
  resources.includes('*') || resources.length >= CUT_RESOURCES ? [] : (metadata?.places ?? folderOf(resources));

/** Whether only the beginning of a step's input may be known. */
export const isCut = (input: Record<string, unknown> | null): boolean =>
  Object.values(input ?? {}).some((value) => typeof value === 'string' && value.length >= CUT_INPUT_TEXT);

/** The same step at the same places; null where that can't be told. */
export function stepKey(tool: string | undefined, input: Record<string, unknown> | null, places: string[]): string | null {
  return input && places.length > 0 && !isCut(input) ? JSON.stringify([tool, input, places]) : null;
}

/** What a step does with each of its places. */
export function usesOf({ metadata }: Pick<Request, 'metadata'>, places: string[], tool: string | undefined, input: Record<string, unknown> | null): PlaceUse[] {
  const reads = onlyReads(tool, input);
  return places.map((_, index) => (reads ? 'read' : (metadata?.uses?.[index] ?? 'change')));
}

function decideFolder(request: Request, { settings, chat, input, tool }: PolicyContext, answer: Answer): PolicyDecision | null {
  const places = outsidePlaces(request);
  const uses = usesOf(request, places, tool, input);
  const roots = [...(chat.roots ?? []), ...(settings.folderGrants ?? [])];
  const isIn = (place: string, folders: string[]) => folders.some((folder) => insideFolder(place, folder));
  const isOpen = (place: string, index: number) =>
    roots.some((folder) => insideFolder(place, folder) && !isShared(place, folder)) ||
    (uses[index] !== 'change' && isIn(place, chat.appRoots ?? [])) ||
    (uses[index] === 'read' && (isIn(place, chat.readable) || chat.read.has(place)));
  const isAgain = uses.every((use) => use === 'read') && chat.read.has(stepKey(tool, input, places) ?? '');
  if (places.length > 0 && (isAgain || places.every(isOpen))) return answer('once', 'folder');
  return chat.acceptAll ? answer('once', 'accept-all') : null;
}

export const letsChange = ({ approval }: PolicySettings) => approval === 'edit' || approval === 'full';

const UPLOAD = 'agent-vantle-media_connector_upload';
/** Of a long address only the beginning is known. */
export const addressKey = (url: unknown): string => String(url).slice(0, CUT_INPUT_TEXT);

/** The engine asks by itself about the folders that a command would leave the chat's for. */
function decideCommand(command: string, risky: boolean, { settings, isSeen }: PolicyContext, answer: Answer): PolicyDecision | null {
  if (lookIn(command) !== null || (isSeen && !risky)) return answer('once', 'mode');
  return letsChange(settings) && !risky ? answer('once', 'mode') : null;
}

/** The answer that the person's settings and words already give, or null to ask them. */
export function decideApproval(request: Request, context: PolicyContext): PolicyDecision | null {
  const { settings, connectors, chat, input } = context;
  const { action, resources } = request;
  const connector = connectorOfAction(action, connectors);
  const approval = connector ? choiceFor(connector, settings.connectorApproval) : undefined;
  const answer: Answer = (decision, scope, note) => ({
    decision,
    scope,
    mode: chat.acceptAll ? 'accept-all' : 'ask',
    ...(connector && { connector: connector.id }),
    ...(note && { note }),
  });

  if (connector && approval === 'never') return answer('reject', 'never', neverNote(connector.name));
  // Whatever is set: a page that the agent reads must not open an app that nobody thought of here.
  if (connector && !isWanted(connector, chat)) return null;
  if (action === 'external_directory') return decideFolder(request, context, answer);

  const command = isShell(action) ? commandOf(input, resources) : '';
  if (command === null) return null;
  // The engine has followed the command, and names what it would take away.
  const risky = isShell(action) && (!resources.length || resources.some((resource) => resource.startsWith(FOR_GOOD)));
  const decided = isShell(action) ? decideCommand(command, risky, context, answer) : null;
  if (decided) return decided;
  // Of an edit, the card for the folder shows one place only.
  if (action === 'edit' && context.tool === 'write' && context.isSeen) return answer('once', 'mode');
  // A page by its path is the project's own; an address reaches any service on this computer.
  if (action === 'agent-vantle-browser_page_check' && input && !input.url) return answer('once', 'mode');
  if (action === UPLOAD) {
    // Whoever lets everything pass has not named where their files go.
    if (!chat.uploads?.has(addressKey(input?.url))) return null;
    if (letsChange(settings)) return answer('once', 'mode');
  }
  if (modeAllows(settings.approval, action, resources) || makesOnlyNew(action, input, chat.roots?.[0], context.exists)) return answer('once', 'mode');

  const site = action.startsWith('agent-vantle-browser_') ? siteOf(input?.url) : '';
  if (site && settings.siteGrants?.includes(site)) return answer('once', 'site');
  if (approval === 'allow') return answer('once', 'connector');
  // A yes to commands was given for one that was seen: what can't be undone is asked for each time, as in every mode.
  if (risky) return null;
  if (chat.grants.has(action)) return answer('once', 'chat');
  if (connector && chat.grants.has(lookingUpIn(connector)) && onlyLooksUp(action, connector, request.metadata)) return answer('once', 'chat');
  if (settings.toolGrants?.includes(action)) return answer('once', 'tool');
  if (!chat.acceptAll) return null;
  const accepted = connector ? acceptsAutomatically(action, connectors, settings, chat, request.metadata) : action !== 'doom_loop';
  return accepted ? answer('once', 'accept-all') : null;
}
