/** The answer that the person's settings and words already give to what the agent asks leave for. */
import type { Approval } from '@agent-vantle/contract';
import { insideFolder } from '../../../inside';
import { CUT_INPUT_TEXT } from '../../normalize';
import type { HostSettings } from '../options';
import { onlyLooks, riskyCommand, runsUnasked } from './commands';
import { acceptsAutomatically, choiceFor, connectorOfAction, type PolicyConnector } from './connectors';
import { makesOnlyNew } from './new-files';
import { folderOf, leadsSomewhere, outsideScope, pathsIn, siteOf } from './places';
import { modeAllows } from './rules';

export type PolicySettings = Pick<HostSettings, 'approval' | 'connectorApproval' | 'toolGrants' | 'folderGrants' | 'siteGrants' | 'spendLimit'>;

/** What the host remembers of one chat for as long as it runs. */
export interface ChatPolicy {
  acceptAll: boolean;
  /** Actions allowed for the rest of the chat. */
  grants: Set<string>;
  /** Irreversible actions of connectors that were asked once, and "<id>:spend" for the first paid one. */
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
  /** The tool whose call asks, and its input. */
  tool?: string;
  input: Record<string, unknown> | null;
  exists(path: string): boolean;
}

export interface PolicyDecision {
  decision: 'once' | 'reject';
  /** With "mode" the step needs no mention: the approval mode lets it pass anyway. */
  scope: 'mode' | 'never' | 'outside' | 'folder' | 'site' | 'connector' | 'chat' | 'tool' | 'accept-all';
  mode: 'ask' | 'accept-all';
  connector?: string;
  /** Tells the agent why it was refused. */
  note?: string;
}

const OUTSIDE_NOTE =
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

const LOOKING_TOOLS = new Set(['read', 'glob', 'grep', 'list']);

/** Whether the step can only read: who asked to look somewhere has not asked to change anything there. */
function onlyReads(tool: string | undefined, input: Record<string, unknown> | null): boolean {
  if (tool && LOOKING_TOOLS.has(tool)) return true;
  const command = input?.command;
  return !!tool && isShell(tool) && typeof command === 'string' && command.length < CUT_INPUT_TEXT && onlyLooks(command);
}

type Request = Pick<Approval, 'action' | 'resources'> & Partial<Pick<Approval, 'metadata'>>;
type Answer = (decision: PolicyDecision['decision'], scope: PolicyDecision['scope'], note?: string) => PolicyDecision;

function decideFolder({ resources, metadata }: Request, { settings, chat, input, tool }: PolicyContext, answer: Answer): PolicyDecision | null {
  const places = metadata?.places ?? folderOf(resources);
  const verdict = chat.roots ? outsideScope(places, chat.roots, chat.askedOutside) : 'none';
  if (verdict === 'refuse') return answer('reject', 'outside', outsideNote(places, chat.roots ?? []));
  const granted = places.length > 0 && places.every((place) => settings.folderGrants?.some((grant) => insideFolder(place, grant)));
  if (verdict === 'inside' || granted || (verdict === 'asked' && onlyReads(tool, input))) return answer('once', 'folder');
  return chat.acceptAll ? answer('once', 'accept-all') : null;
}

function decideCommand(
  command: string,
  risky: boolean,
  { metadata }: Request,
  { settings, chat, exists }: PolicyContext,
  answer: Answer,
): PolicyDecision | null {
  if (chat.roots) {
    const paths = pathsIn(command);
    const places = paths.filter((path) => leadsSomewhere(path, exists));
    if (outsideScope(places, chat.roots, chat.askedOutside) === 'refuse') return answer('reject', 'outside', outsideNote(places, chat.roots));
    if (paths.length && settings.approval !== 'ask' && !risky) return answer('once', 'folder');
  }
  return runsUnasked(command) && !metadata?.starts?.length ? answer('once', 'mode') : null;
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
  if (action === 'external_directory') return decideFolder(request, context, answer);

  const command = isShell(action) ? commandOf(input, resources) : '';
  if (command === null) return null;
  // The engine names the single commands, too: the second line of a script is as risky as the first.
  const risky = isShell(action) && [command, ...resources].some(riskyCommand);
  const decided = isShell(action) ? decideCommand(command, risky, request, context, answer) : null;
  if (decided) return decided;
  if (modeAllows(settings.approval, action, resources) || makesOnlyNew(action, input, chat.roots?.[0], context.exists)) return answer('once', 'mode');

  const site = action.startsWith('agent-vantle-browser_') ? siteOf(input?.url) : '';
  if (site && settings.siteGrants?.includes(site)) return answer('once', 'site');
  if (approval === 'allow') return answer('once', 'connector');
  // A yes to commands was given for one that was seen: what can't be undone is asked for each time, as in every mode.
  if (risky) return null;
  if (chat.grants.has(action)) return answer('once', 'chat');
  if (settings.toolGrants?.includes(action)) return answer('once', 'tool');
  if (!chat.acceptAll) return null;
  const accepted = connector ? acceptsAutomatically(action, connectors, settings, chat, request.metadata?.destructive) : action !== 'doom_loop';
  return accepted ? answer('once', 'accept-all') : null;
}
