/** What the agent is told about connected apps. */
import type { ConnectorView } from '@agent-vantle/contract';
import type { Has } from '../instructions/abilities';
import type { Connector } from './list';

/**
 * 'disconnected' and 'failed' are outages that the application works on by itself, while after
 * 'removed' and 'expired' the tools stay away until the person acts.
 */
export type ConnectorNews = 'connected' | 'reconnected' | 'disconnected' | 'failed' | 'removed' | 'expired';

/**
 * Null and an empty list both give an empty string, which callers can test for. With a count of 8,
 * ten tools give eight names and ", ...", and exactly eight give no dots.
 */
const firstTools = (tools: string[] | null, count: number) =>
  tools?.length ? `${tools.slice(0, count).join(', ')}${tools.length > count ? ', ...' : ''}` : '';

/** How the image app works that most people connect. */
const MAGNIFIC =
  "With Magnific, make one `images_generate` call: the prompt (the person's own words when they are already detailed), count 1 unless they want more, the aspect ratio they asked for, no resolution unless they ask for a size, and no mode unless they name a model, whose exact slug you look up once with `images_models_list`. " +
  'After every generation or edit call `creations_wait` with the new identifiers before you reply, and again while they are still processing, at most four times. Never call `creations_show`, and never start a new generation for one that is queued or processing. ' +
  "To use a file of this computer, call `creations_request_upload` with its type, then `connector_upload` with the file's path and the `proxyUploadUrl`, then `creations_finalize_upload`, and use the identifier of the new creation. " +
  'The application shows each finished creation as a card: describe the result and its settings in one or two sentences, without its address or identifier.';

/**
 * The id is what tool names begin with, and the name is what the person knows, so a note carries
 * both. The cases cover the whole union without a default: a new kind of news needs its own case
 * here, or the function would end without a string.
 */
export function newsNote({ id, name }: Connector, news: ConnectorNews, tools: string[] | null, reason: string | null): string {
  const own = `its tools (names beginning "${id}_")`;
  const listed = firstTools(tools, 8);
  const available = `${own} are available${listed ? `: ${listed}` : ''}`;
  // A null or empty reason leaves out the brackets too. The two outage notes are the ones that use
  // it.
  const because = reason ? ` (${reason})` : '';
  switch (news) {
    case 'connected':
      // The long guide goes out with the first connection and is not repeated when the app comes
      // back.
      return `${name} is connected now: ${available}. Use them when the task needs it.${id === 'magnific' ? ` ${MAGNIFIC}` : ''}`;
    case 'reconnected':
      return `${name} is back: ${available}. The step that needed it can be tried again.`;
    case 'disconnected':
      return (
        `${name} stopped working${because}: ${own} are unavailable, and the application is reconnecting it in the background. ` +
        'Do not call its tools until a note says it is back. Go on with other steps, wait, or tell the person.'
      );
    case 'failed':
      return (
        `${name} could not start${because}: ${own} are unavailable, and the application keeps trying. ` +
        'Do not call its tools until a note says it is back. Tell the person when the task needs it.'
      );
    case 'removed':
      return `The person disconnected ${name}: ${own} are gone for the rest of the task. Do not call them: go on without it, or tell the person what could not be done.`;
    case 'expired':
      return (
        `The sign-in of ${name} expired or was revoked: ${own} cannot run until the person reconnects it, for which the application shows them a button. ` +
        'Do not retry its tools: go on without them, or wait.'
      );
  }
}

/**
 * Gives the part of an app's line after its name. As in the notes above, the id and an underscore
 * are the beginning of its tool names.
 */
function stateLine({ id, status, tools, error }: ConnectorView, isNamed: boolean): string {
  switch (status) {
    case 'connected': {
      // Tool names take room in the prompt, so they are listed just for an app that the message
      // names. Otherwise, and when the list is null or empty, the agent is pointed to `more_tools`
      // with the id.
      if (!isNamed || !tools?.length) return `connected; \`more_tools\` with "${id}" brings its tools where you don't have them yet`;
      // The number is the full count, while the names stop at 12: with 30 tools the line says 30,
      // then twelve names and dots.
      return `connected; its tools are named ${id}_ and the tool's name (${tools.length}: ${firstTools(tools, 12)})`;
    }
    case 'no-tools':
      return 'connected, but it offers no tools right now';
    case 'expired':
      return 'its sign-in expired; the person must reconnect it in Settings > Connectors before its tools work';
    case 'starting':
      return `starting; its tools (named ${id}_ and the tool's name) appear in a moment`;
    case 'failed':
      // An empty error text falls back to the word 'failed' as well, so the brackets are not left
      // empty.
      return `not working (${error || 'failed'}); the application is reconnecting it`;
  }
}

/** The state of all connected apps, for a prompt. An app that the message names has its tools at once, as the note names them. */
export function appsNote(views: ConnectorView[], connectors: Connector[], isNamed: (id: string) => boolean, has: Has): string {
  // Media tools are offered as the application's own just when the agent has them. With neither,
  // the sentence below names `code` alone; with both it reads "media_generate, media_search,
  // code".
  const own = (['media_generate', 'media_search'] as const).filter(has);
  // Without apps the prompt gets nothing, not even the heading.
  if (!views.length) return '';
  // Aliases come from the connector with the same id, since the view is not read for them. A view
  // without such a connector shows its plain name.
  const label = ({ id, name }: ConnectorView) => {
    const aliases = connectors.find((connector) => connector.id === id)?.aliases ?? [];
    return aliases.length ? `${name} (also called ${aliases.join(', ')})` : name;
  };
  // The guide is worth its length when the app can be used now and the message asks for it.
  // Otherwise this is false, and the filter at the end drops the entry.
  const hasMagnific = views.some(({ id, status }) => id === 'magnific' && status === 'connected' && isNamed(id));
  return [
    'Connected apps, as the application checked them for this message:',
    ...views.map((view) => `- ${label(view)}: ${stateLine(view, isNamed(view.id))}`),
    "A connected app works with the person's own account and credits, and which app to use is their choice: use one when the person names it or asks for " +
      "what only it can do, and otherwise the application's own tools (" +
      `${[...own, 'code'].join(', ')}). Never ask the person to connect an app, ` +
      'never stop a job because one is not connected, and never say that an app is not connected when it is listed as connected.',
    hasMagnific && MAGNIFIC,
  ]
    .filter(Boolean)
    .join('\n');
}
