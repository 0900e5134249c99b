/** The plan of a film, as the agent keeps it in the chat's folder, and what it must settle before anything is built. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, record } from '@agent-vantle/contract/reading';

export const PLAN = 'work/video-plan.json';

export const TYPES = [
  ...['talking-head', 'podcast-clip', 'ai-story', 'promo-product', 'real-estate'],
  ...['explainer', 'ad-ugc', 'tutorial-screen', 'event-recap', 'photo-slideshow'],
];

/** Written by the agent: nothing in it has a sure type. */
export type VideoPlan = Record<string, unknown>;

/**
 * In seconds, for plans that set no `max_static_s` in `profile_numbers`.
 */
const LONGEST_STATIC_S = 6;
const CUE_TOLERANCE_S = 0.3;
const STATIC_TECHNIQUE = /static|\bcaptions? only\b/i;
const STATIC_ELEMENT = /\b(?:label|chip|list|thumbnail)\b/i;
/**
 * One such word anywhere excuses the whole description, as in "no label, just the loaf".
 */
const NEGATION = /\b(?:not|never|no)\b/i;
/**
 * Pieces of a regular expression, not plain words: `pop(?:s|ping)?` takes "pops" and "popping",
 * while the word boundaries added below keep out "popular".
 */
const MOTION_WORDS = [
  ...['anim[a-z]*', 'fl(?:y|ies|ying)', 'pop(?:s|ping)?', 'slid(?:es?|ing)', 'zooms?', 'grows?', 'scales?', 'bounces?', 'reveals?', 'draws?'],
  ...['typ(?:es?|ing)', 'counts?', 'ticks?', 'highlights?', 'lights? up', 'glows?', 'flips?', 'spins?', 'wipes?', 'morphs?', 'enters?'],
  ...['appears?', 'builds?', 'stamps?', 'drops?', 'shakes?'],
];
/**
 * Has no `g` flag on purpose of use with `test`: with it, the expression would remember its last
 * position and skip matches in the next cue.
 */
const MOTION = new RegExp(`\\b(?:${MOTION_WORDS.join('|')})\\b`, 'i');

/**
 * Measures without the blanks at both ends, so a text of spaces counts as missing.
 */
export const isText = (value: unknown, shortest = 1): value is string => typeof value === 'string' && value.trim().length >= shortest;
/**
 * Converts nothing: the text "4", NaN and Infinity are all refused, which makes later arithmetic
 * on the value sound.
 */
export const isNumber = (value: unknown): value is number => Number.isFinite(value);
/**
 * Anything but a list becomes an empty one. Bad entries are kept in their places, so the positions
 * in the messages match the file.
 */
export const rows = (value: unknown): Record<string, unknown>[] => (Array.isArray(value) ? value.map(record) : []);

export function readPlan(folder: string): VideoPlan | null {
  try {
    const plan: unknown = JSON.parse(readFileSync(join(folder, PLAN), 'utf8'));
    return isRecord(plan) ? plan : null;
  } catch {
    // Missing or damaged: the agent is told to write it.
    return null;
  }
}

/** What the plan says of its film, without what building it adds. */
export const filmIn = (plan: VideoPlan | null): string => (plan ? JSON.stringify([plan.brief, plan.type, plan.concept, plan.look, plan.beats, plan.cues]) : '');

/** The sentences whose test holds. */
const failing = (tests: [boolean, string][]): string[] => tests.flatMap(([fails, sentence]) => (fails ? [sentence] : []));

/**
 * Without a brief, one problem is enough; its fields are not listed as well.
 */
function briefProblems(brief: unknown): string[] {
  if (!isRecord(brief)) return ['plan.brief is missing'];
  return failing([
    [!isText(brief.goal, 5), 'plan.brief.goal must be one measurable goal'],
    [!isText(brief.platform, 2), 'plan.brief.platform is missing'],
  ]);
}

/**
 * Falls back to the position, counted from 0 as in the JSON. Cues are counted from 1 in their
 * labels.
 */
const beatLabel = ({ id }: Record<string, unknown>, index: number) => (isText(id) ? id : `beats[${index}]`);

function beatProblems(beats: Record<string, unknown>[]): string[] {
  const seen = new Set<string>();
  return beats.flatMap((beat, index) => {
    const { id, start, end, intent, technique } = beat;
    const label = beatLabel(beat, index);
    // Must be read before the id is added, or every beat would be its own duplicate. An id used
    // three times is reported twice, for the second and third beat.
    const isDouble = isText(id) && seen.has(id);
    if (isText(id)) seen.add(id);
    return failing([
      [isDouble, `${label}: duplicate beat id`],
      [!isText(id), `${label}: id is missing`],
      [!isNumber(start) || !isNumber(end) || end <= start, `${label}: start and end must be numbers with end > start`],
      [!isText(intent), `${label}: intent is missing`],
      [!isText(technique), `${label}: technique is missing`],
    ]);
  });
}

function staticProblems(beats: Record<string, unknown>[], numbers: unknown): string[] {
  // A missing, zero or unreadable number gives NaN or 0 and so falls back to 6; the text "8" is
  // converted and counts as 8.
  const most = Number(record(numbers).max_static_s) || LONGEST_STATIC_S;
  return beats.flatMap((beat, index) => {
    const { start, end, technique } = beat;
    // Beats with unusable times are passed over, since `beatProblems` has reported them. A beat
    // exactly as long as the limit is allowed: 8 s passes with a limit of 8 and fails with 6.
    if (!isNumber(start) || !isNumber(end) || end - start <= most || !STATIC_TECHNIQUE.test(String(technique ?? ''))) return [];
    return `${beatLabel(beat, index)}: ${Math.round(end - start)} s of ${technique} (max static ${most} s)`;
  });
}

/**
 * Expects `t` to be a number, which `cueProblems` has made sure of before the call.
 */
function placeProblem(label: string, { beat, t }: Record<string, unknown>, beats: Record<string, unknown>[]): string[] {
  // Asks for a text id first; otherwise a cue without a beat would match a beat without an id, as
  // undefined equals undefined.
  const found = beats.find(({ id }) => isText(id) && id === beat);
  if (!found) return [`${label}: beat "${beat ?? ''}" is not in plan.beats`];
  const { start, end } = found;
  if (!isNumber(start) || !isNumber(end)) return [];
  // Decimal seconds: 10.3 - 10 is a hair more than 0.3.
  const most = CUE_TOLERANCE_S + 1e-9;
  // For a beat from 0.5 to 4, a cue at 4.3 is within the tolerance, while one at 4.35 is 0.35 s
  // late and is reported.
  const isOutside = start - (t as number) > most || (t as number) - end > most;
  return isOutside ? [`${label}: t ${t} is outside beat ${beat} (${start}-${end})`] : [];
}

function cueProblems(cue: Record<string, unknown>, index: number, beats: Record<string, unknown>[]): string[] {
  const { word, t, required_visual: visual, verify_question: question } = cue;
  const label = `cue ${index + 1}${isText(word) ? ` "${word.slice(0, 40)}"` : ''}`;
  // Returns at once, because the test of the place needs a usable `t`.
  if (!isText(word) || !isNumber(t)) return [`${label}: needs word and t`];
  const shown = String(visual ?? '');
  // "A label with the price" names a static element without motion and is a problem. "A label pops
  // in" is not, because "pops" is found among the motion words.
  const stands = STATIC_ELEMENT.test(shown) && !NEGATION.test(shown) && !MOTION.test(shown);
  return [
    ...failing([[!isText(visual, 5) || !isText(question, 5), `${label}: needs required_visual and a verify_question`]]),
    ...placeProblem(label, cue, beats),
    ...failing([[stands, `${label}: a label, chip, list or thumbnail does not perform a cue; make it happen on screen`]]),
  ];
}

/** Every reason why the plan is not ready to be built. */
export function planProblems(plan: VideoPlan | null): string[] {
  if (!plan) return [`write ${PLAN} (schema: references/plan-schema.md of the video-director skill)`];
  const { brief, type, concept, look, cues, profile_numbers: numbers } = plan;
  const beats = rows(plan.beats);
  // Read through `record`, so that a missing look ends as a problem in the list and not as an
  // exception.
  const palette = record(look).palette;
  const hasLook = isRecord(look) && isRecord(palette) && Object.keys(palette).length > 0 && Boolean(look.fonts);
  // One and the same beat has to meet both conditions; a hook at 1.2 s does not count, one at
  // exactly 1 s does.
  const hasHook = beats.some(({ start, intent }) => isNumber(start) && start <= 1 && /hook/i.test(String(intent ?? '')));
  // An empty result means that the plan may be built. The order matters, because the notes to the
  // agent show just the first entries: the plan as a whole comes first, then beats, then cues.
  return [
    ...briefProblems(brief),
    ...failing([
      [!TYPES.includes(String(type)), `plan.type must be one of ${TYPES.join(', ')}`],
      [!isText(concept, 20), 'plan.concept must say the one visual idea of this video in 1-2 sentences'],
      [!hasLook, 'plan.look needs a palette (hex + role) and fonts'],
      [beats.length === 0, 'plan.beats is empty'],
    ]),
    ...beatProblems(beats),
    ...failing([[!hasHook, 'no hook beat starts in the first second']]),
    ...staticProblems(beats, numbers),
    ...failing([[!Array.isArray(cues), 'plan.cues is missing (an empty list only when nothing visible is named)']]),
    ...rows(cues).flatMap((cue, index) => cueProblems(cue, index, beats)),
  ];
}

/** The state of the job, which goes with every message. */
export function pinnedPlan(plan: VideoPlan | null, role: string): string {
  if (!plan) return `Video job (${role}): ${PLAN} not written yet.`;
  const { goal, platform, user_constraints: constraints } = record(plan.brief);
  // The scores are shown just when `by` is "app"; any others in the plan read as "none yet".
  const { by, qa_check: check, cues_yes: yes, rubric } = record(plan.qa);
  const count = (value: unknown) => (Array.isArray(value) ? value.length : 0);
  // Cut to 400 characters, as the concept is to 300, to keep a text short that is sent again and
  // again.
  const wishes = Array.isArray(constraints) ? constraints.join('; ').slice(0, 400) : '';
  return [
    `Video job state (app, role ${role}): plan ${PLAN}.`,
    `Goal: ${goal || '-'}; platform: ${platform || '-'}; type: ${plan.type || '-'}; build skill: ${plan.build_skill || '-'}.`,
    `Concept: ${String(plan.concept || '-').slice(0, 300)}`,
    `Beats ${count(plan.beats)}, cues ${count(plan.cues)}; last app QA: ${by === 'app' ? `${check}, cues ${yes}, rubric ${rubric}` : 'none yet'}.`,
    `Constraints: ${wishes || '-'}`,
  ].join('\n');
}
