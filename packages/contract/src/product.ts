/** Facts that several processes need to agree on word for word. */
import { SERVER_TOOLS } from './agent-tools';

export const PRODUCT_NAME = 'Agent Vantle';
export const DEEP_LINK_SCHEME = 'agentvantle';
export const APP_SCHEME = 'agentvantle-app';
export const APP_ORIGIN = `${APP_SCHEME}://app`;

declare const __AV_SITE_ORIGIN__: string | undefined;
declare const __AV_API_ORIGIN__: string | undefined;

/** Both origins are settings of the build (AV_SITE_ORIGIN, AV_API_ORIGIN); these are the values of a release. */
export const PRODUCTION_SITE: string = typeof __AV_SITE_ORIGIN__ === 'string' ? __AV_SITE_ORIGIN__ : 'https://agentvantle.example';
export const PRODUCTION_API: string = typeof __AV_API_ORIGIN__ === 'string' ? __AV_API_ORIGIN__ : 'https://api.agentvantle.example';

/** Pages of the web site that the window opens in the system browser. */
export const SITE_PATHS = {
  billing: '/dashboard/billing?topup=1',
  plans: '/pricing',
  dashboard: '/dashboard',
  support: '/dashboard/support',
  privacy: '/privacy',
  releases: '/downloads',
} as const;

/** A tool is named `<server id>_<tool>`. */
const BUILTIN_SERVERS = Object.keys(SERVER_TOOLS).map((name) => `agent-vantle-${name}`);

/** The tool's own name: without the prefix of a built-in server. */
export function toolName(tool: string): string {
  const server = BUILTIN_SERVERS.find((id) => tool.startsWith(`${id}_`));
  return server ? tool.slice(server.length + 1) : tool;
}

/** The model relay's refusals. The window recognises them as whole sentences, so they stand here once. */
export const RELAY_SENTENCES = {
  tooLarge: 'This conversation is too large to send. Start a new chat or remove some attachments.',
  contextLength: 'Context length exceeded: this conversation is larger than the gateway accepts. It will be compacted and retried once.',
  incomplete: 'The request arrived incomplete. Check your connection and send it again.',
  allowance: 'Your Agent Vantle allowance for this period is used up. Top up or upgrade to continue.',
  trial: 'Your free trial allowance is used up. Choose a plan to continue.',
  boost: 'Your Vantle Boost allowance for this month is used up. Top up or switch model to continue.',
  model: 'This model is not included in your plan.',
  premium: 'Premium models need your approval before use.',
  suspended: 'This account is suspended. Contact Agent Vantle support.',
  signIn: 'Sign in to Agent Vantle again.',
  busy: 'The Agent Vantle gateway is busy. Retrying shortly.',
  temporary: 'The Agent Vantle gateway had a temporary problem.',
  refused: 'Agent Vantle refused this request.',
} as const;

/** The sentences of failed engine calls; the window translates exactly these. */
export const HOST_ERRORS = {
  noSpace: 'There is no space left on the disk. Free some, then try again.',
  diskFull: 'The disk is full, so not every file could be put back. Free some space, then undo again.',
  starting: 'Agent Vantle is still starting. Try again in a few seconds.',
  restarting: 'Agent Vantle is restarting its assistant. Try again in a few seconds.',
  gone: 'That item no longer exists.',
  tooLong: 'The answer grew too long and breaks off here. Ask for the rest in a new message.',
  attachment: 'An attached file could not be read. Remove it and send your message again.',
  refused: 'Agent Vantle could not accept this request. Send it again, or start a new chat if it keeps happening.',
  newer: 'This chat was continued with a newer version of Agent Vantle. Update to go on with it.',
  notSent: 'Your message could not be sent. Nothing was lost: send it again in a moment, and restart Agent Vantle if it keeps happening.',
  failed: 'Agent Vantle could not finish that. Try again in a moment, and restart Agent Vantle if it keeps happening.',
} as const;
