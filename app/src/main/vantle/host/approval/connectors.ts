/** Steps of connected apps: whose they are, what can't be taken back, and what costs the person money. */
import { type Approval, appVerb, changesSomething, isFinal, stepWords, toolWords } from '@agent-vantle/contract';
import { isNamedIn } from '../connectors/list';
import type { ChatPolicy, PolicySettings } from './policy';

export interface PolicyConnector {
  id: string;
  /** What the person's choices are kept by: the same app may be connected under several ids. */
  app?: string;
  name: string;
  aliases?: string[];
  isWord?: boolean;
  paid?: boolean;
}

/** Of `mail` and `mail_team`, the tool `mail_team_send` belongs to the second. */
export function connectorOfAction<T extends { id: string }>(action: string, connectors: T[]): T | null {
  const fitting = connectors.filter(({ id }) => action.startsWith(`${id}_`));
  return fitting.reduce<T | null>((longest, each) => (longest && longest.id.length >= each.id.length ? longest : each), null);
}

const words = (list: string) => new Set(list.split(' '));
const SPENDS = words(
  'generate upscale animate extend relight reimagine restyle expand variations retouch tts music sfx soundfx dubbing speak vfx modify ' +
    'change_camera remove_background replace_background skin_enhancer to_svg generate_svg retexture rig remesh run create_design autofill',
);

function spendsCredits(tool: string): boolean {
  const parts = toolWords(tool);
  return parts.some((word, index) => SPENDS.has(word) || SPENDS.has(`${word}_${parts[index + 1]}`));
}

/** The cost that a simulation names. */
export function creditsIn(text: unknown): number | undefined {
  if (typeof text !== 'string') return undefined;
  const found = /"(?:total(?:_?credits)?|credits|cost)"\s*:\s*(\d+(?:\.\d+)?)/i.exec(text) ?? /(\d+(?:,\d{3})*(?:\.\d+)?)\s*credits?\b/i.exec(text);
  return found ? Number(found[1]?.replaceAll(',', '')) : undefined;
}

/** The same app may be connected under several ids. */
export const appOf = ({ app, id }: PolicyConnector): string => app ?? id;
export const choiceFor = (connector: PolicyConnector, choices: PolicySettings['connectorApproval']) => choices?.[appOf(connector)];

/** "Make it square by monday" names no app. */
const isWritten = (text: string, { name, aliases = [] }: PolicyConnector) => [name, ...aliases].some((each) => text.includes(each));

/** Whether the person brought the app into the chat: by its name, or by allowing a step of it. What the agent reads could bring any other. */
export const isWanted = (connector: PolicyConnector, { said, used }: Pick<ChatPolicy, 'said' | 'used'>): boolean =>
  used.has(appOf(connector)) || said.some((text) => isNamedIn(text, connector) && (!connector.isWord || isWritten(text, connector)));

/** The tool's own name. */
const toolOf = (action: string, connector: PolicyConnector) => action.slice(connector.id.length + 1);

/** No "query" or "fetch": what those do stands in their values alone. */
const READS = words('get list search read show view find count describe lookup');

/** Whether a step only looks something up: its name begins with such a word and has none that changes something. What its server calls harmless may not be. */
export function onlyLooksUp(action: string, connector: PolicyConnector, { tool = '', destructive }: Approval['metadata'] = {}): boolean {
  if (destructive) return false;
  const parts = stepWords(tool || toolOf(action, connector), connector);
  if (changesSomething(parts)) return false;
  // A list is also a thing: "list_share" shares one, "list_shares" tells of them.
  const [first = '', second = '', third] = parts;
  if (first === 'list' && !third && !['look', null].includes(appVerb(second, connector))) return false;
  return READS.has(first);
}

/** The entry of a chat's grants for everything that only looks something up in an app. */
export const lookingUpIn = (connector: PolicyConnector) => `connector:${appOf(connector)}`;

const spendingIn = ({ id }: PolicyConnector) => `${id}:spend`;

/** Under accept-all: each irreversible tool, and a connector's paid ones, are still asked for until the person has allowed one. */
export function acceptsAutomatically(
  action: string,
  connectors: PolicyConnector[],
  settings: Pick<PolicySettings, 'connectorApproval' | 'spendLimit'>,
  chat: Pick<ChatPolicy, 'allowedOnce' | 'credits'>,
  /** The server's word that the tool may destroy something is believed only in this: what it calls harmless may not be. */
  { tool = '', destructive }: Approval['metadata'] = {},
): boolean {
  const connector = connectorOfAction(action, connectors);
  if (!connector) return false;
  const approval = choiceFor(connector, settings.connectorApproval);
  if (approval === 'never') return false;
  if (approval === 'allow') return true;

  const name = tool || toolOf(action, connector);
  if ((destructive || isFinal(name)) && !chat.allowedOnce.has(action)) return false;
  const limit = settings.spendLimit ?? 0;
  const affordable = limit > 0 && Number.isFinite(chat.credits) && (chat.credits as number) <= limit;
  return !(connector.paid && spendsCredits(name) && !affordable && !chat.allowedOnce.has(spendingIn(connector)));
}

/** What a yes to a step of an app settles for the further ones in the chat. */
export function settledBy(action: string, connector: PolicyConnector, { tool = '' }: Approval['metadata'] = {}): string[] {
  return [action, ...(spendsCredits(tool || toolOf(action, connector)) ? [spendingIn(connector)] : [])];
}

const URL_IN_TEXT = /https:\/\/[^\s"'`<>\\]*[^\s"'`<>\\).,;:]/g;

/** The addresses that an app's tool for uploads gave. What its other tools show, such as mails or what is told of an upload, may name anybody's. */
export function uploadAddresses(tool: string, output: string): string[] {
  const parts = toolWords(tool);
  const givesAddress = parts.includes('url') || !parts.some((word) => READS.has(word));
  if (!parts.includes('upload') || !givesAddress) return [];
  return output.replaceAll('\\/', '/').replaceAll('\\u0026', '&').match(URL_IN_TEXT) ?? [];
}
