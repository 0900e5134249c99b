/** What a request and the agent's steps say about a film job. */
import { MAKING_ABROAD, WRITING, within } from '../../modes/request-words';

const SCANNED = 4000;
const FOOTAGE = /\.(?:mp4|mov|m4v|webm|mkv|avi)$/i;
const VERBS = 'make|create|edit|render|produce|cut|build|generate|assemble|animate|turn';
const FILMS = 'video|reel|clip|short|promo|slideshow|trailer|explainer|episode|animation|montage';

const MAKING = new RegExp([`\\b(?:${VERBS})\\b${within(60, WRITING)}\\b(?:${FILMS})s?\\b(?!\\s+${WRITING})`, ...MAKING_ABROAD].join('|'), 'i');

/** `chosen`: the person has set the chat to video work. */
export const makesVideo = (text: string, { chosen = false, files = [] }: { chosen?: boolean; files?: readonly string[] } = {}): boolean =>
  chosen || files.some((file) => FOOTAGE.test(file)) || MAKING.test(text.slice(0, SCANNED));

const PAID = new RegExp(
  [
    '(?:^|_)(?:images_(?:generate|upscale|remove_background|expand|relight|restyle|variations)',
    'video_(?:generate|upscale|speak|extend|music|soundfx|dubbing)|audio_(?:tts|music_generate|sfx_generate)|models3d_generate)$',
  ].join('|'),
);

/** Paid operations that came before their cost was looked up, each once. */
export function uncostedSpends(tools: string[]): string[] {
  const own = tools.filter((tool) => tool.startsWith('magnific_')).map((tool) => tool.slice('magnific_'.length));
  const simulated = own.findIndex((name) => name.endsWith('simulate_cost'));
  return [...new Set(own.slice(0, simulated < 0 ? undefined : simulated).filter((name) => PAID.test(name)))];
}
