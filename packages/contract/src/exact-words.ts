/** What a request for leave is really about, in the words that nobody could have chosen for it. */
import type { Approval } from './records';

/** Marks that turn the direction of writing, steer a terminal or take no room could make a command or a file's name read as another one. */
const UNSEEN = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]|(?![\n\t])\p{Cc}|[\u00ad\u115f\u1160\u200b\u2060-\u2064\u2800\u3164\ufeff\uffa0]/gu;
export const legible = (text: string): string => text.replace(UNSEEN, (mark) => `\\u${mark.charCodeAt(0).toString(16).padStart(4, '0')}`);

const textIn = (input: Record<string, unknown> | undefined, key: string) => (typeof input?.[key] === 'string' ? input[key] : '');

/** Exactly what would run, be fetched or be used outside the folder. Without the step's input, the request itself has to tell. */
export function exactWords({ action, resources, metadata }: Approval, input?: Record<string, unknown>): string {
  const command = metadata.command ?? textIn(input, 'command');
  switch (action) {
    case 'shell':
    case 'bash':
      return command || (resources[0] ?? '');
    case 'webfetch':
      return textIn(input, 'url') || (resources[0] ?? '');
    case 'external_directory':
      // An edit's own change is shown as if it were made once.
      return command || [...(metadata.places ?? resources), ...(input?.replaceAll === true ? ['replaceAll: true'] : [])].join('\n');
    default:
      // Slides and cells are no words to read through: what counts is where they go.
      if (/^agent-vantle-documents_(?:spreadsheet|presentation)_create$/.test(action)) return metadata.file?.path ?? '';
      // An app's tool is known by its own name alone.
      return [action.startsWith('agent-vantle-') ? '' : metadata.tool, metadata.input ?? command].filter(Boolean).join('\n');
  }
}
