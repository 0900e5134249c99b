/** Decides in which way the agent works on a request: as chosen by the person, as the chat has worked so far, or by the request's words. */
import { type Ability, paragraph } from './host/instructions/persona-text';
import { MODE_WORDS, OUTCOME_WORDS, type Outcome } from './modes/request-words';
import { MODE_IDS, MODE_TABLE, type ModeId, type Surface } from './modes/table';

export { OUTCOMES, type Outcome } from './modes/request-words';
export { MODE_IDS, MODE_TABLE, type ModeId, type Surface } from './modes/table';

const SCANNED = 4000;

export interface ModeDecision {
  primary: ModeId;
  /** Another mode that this one request looks like. */
  temporary: ModeId | null;
  source: 'chosen' | 'auto' | 'default';
}

export const isModeId = (value: unknown): value is ModeId => (MODE_IDS as readonly unknown[]).includes(value);

export function requestedOutcome(text: string): Outcome {
  const start = text.slice(0, SCANNED);
  return OUTCOME_WORDS.find(({ words }) => words.test(start))?.outcome ?? 'write_copy';
}

export function detectMode(text: string): ModeId | null {
  const start = text.slice(0, SCANNED);
  let best: { mode: ModeId | null; score: number } = { mode: null, score: 0 };
  for (const { mode, words, sign } of MODE_WORDS) {
    const score = (start.match(words)?.length ?? 0) + (sign?.test(start) ? 4 : 0);
    if (score > best.score) best = { mode, score };
  }
  if (best.mode !== 'video') return best.mode;
  // Words about a video are not yet a video.
  const outcome = requestedOutcome(start);
  if (outcome === 'design_spec') return 'design';
  return outcome === 'write_copy' || outcome === 'storyboard_text' ? 'content' : 'video';
}

export function decideMode(
  text: string,
  chosen: ModeId | null,
  current: ModeId | null,
  surface: Surface = 'web',
  detected: ModeId | null = detectMode(text),
): ModeDecision {
  const fits = (mode: ModeId | null): mode is ModeId => mode !== null && MODE_TABLE[mode].surfaces.includes(surface);
  const besides = (primary: ModeId) => (detected === primary ? null : detected);
  if (chosen) return { primary: chosen, temporary: besides(chosen), source: 'chosen' };
  if (current !== 'general' && fits(current)) return { primary: current, temporary: besides(current), source: 'auto' };
  if (fits(detected)) return { primary: detected, temporary: null, source: 'auto' };
  return { primary: 'general', temporary: detected, source: 'default' };
}

/** `has` tells which tools and skills the agent has; without it, all. */
export function modeHint({ primary, temporary }: ModeDecision, surface: Surface = 'web', has: (ability: Ability) => boolean = () => true): string {
  const main = MODE_TABLE[primary];
  const aside = temporary && MODE_TABLE[temporary];
  return [
    paragraph(main.workflow, has),
    aside && paragraph(aside.workflow, has),
    aside && `This request is ${aside.label} work inside a ${main.label} conversation: do it, then carry on in ${main.label}.`,
    surface === 'web' && (primary === 'video' || temporary === 'video') && 'Rendering video happens in the desktop app.',
  ]
    .filter(Boolean)
    .join('\n');
}
