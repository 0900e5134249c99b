/** The independent critic: a model that did not make the film judges it by its pictures and measurements. */
import { readFileSync } from 'node:fs';
import { record } from '@agent-vantle/contract/reading';
import type { VideoPlan } from './plan';
import type { CueFrame } from './quality';

/**
 * Ten keys at 1 to 5 points each give a total of 10 to 50, and the run log prints that total as
 * "/50". Adding or dropping a key changes the prompt's example and the parsed scores by itself,
 * but not that printed maximum.
 */
export const RUBRIC = [
  ...['hook', 'event_density', 'presenter_presence', 'readability', 'explanation'],
  ...['timing_sync', 'look_variety', 'truth_sources', 'sound', 'ending'],
] as const;

export interface CriticScore {
  scores: Record<string, number>;
  total: number;
  /** For each cue that had a picture. */
  cues: { yes: boolean; why: string }[];
  issues: string[];
}

type Content = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } };
export type CriticMessages = [{ role: 'user'; content: Content[] }];

/**
 * Counted from the end: of 40 measured lines the first 15 are left out.
 */
const QA_LINES = 25;
const LONGEST_REMARK = 200;
const MOST_ISSUES = 10;

const picture = (file: string): Content => ({
  type: 'image_url',
  image_url: { url: `data:image/jpeg;base64,${readFileSync(file).toString('base64')}` },
});

/**
 * Built from `RUBRIC`, so the keys that the critic is asked for are the ones that `parseCritic`
 * looks up.
 */
const EXAMPLE = JSON.stringify({
  cues: [{ n: 1, yes: true, why: '...' }],
  scores: Object.fromEntries(RUBRIC.map((key) => [key, 0])),
  picture_issues: ['...'],
  fix_first: '...',
});

export function criticMessages(plan: VideoPlan | null, rubricText: string, qaLines: string[], sheet: string | null, frames: CueFrame[]): CriticMessages {
  // Cues without a picture drop out before the numbering. If the second of three has none, the
  // third is sent as cue 2, so the `cueCount` given to `parseCritic` must count only cues with a
  // picture.
  const framed = frames.filter(({ file }) => file !== null);
  const cues = framed.map(({ cue }, index) => {
    const { t, word, required_visual: visual, verify_question: question } = cue;
    return `${index + 1}. at ${t}s, word "${word}": required "${visual}". Question: ${question}`;
  });
  const text = [
    'You are the critic of a video that somebody else made. Judge only what the images show, and believe no claim about it.',
    `Video type: ${plan?.type || 'unknown'}. Concept: ${plan?.concept || 'none given'}. Platform: ${record(plan?.brief).platform || 'unknown'}.`,
    'Image 1 is a sheet of 20 stills in order, each 300 px wide, which is how a phone shows them.',
    cues.length > 0
      ? `Then comes one image for each cue: on the left the film half a second before the cue, on the right at the cue itself. Cues:\n${cues.join('\n')}`
      : 'There are no cues.',
    'Look also for an overlay that covers eyes or a mouth, text too small to read on a phone, text with too little contrast, and a head cut off in a split picture.',
    `Rubric (score each 1-5):\n${rubricText}`,
    `Measured sound and timing from qa_check, for the sound and timing scores:\n${qaLines.slice(-QA_LINES).join('\n')}`,
    `Answer with JSON only, one object of this form: ${EXAMPLE}`,
  ].join('\n\n');
  // The order must match the text above: the sheet first, then the cue images in the order of
  // their numbers.
  const files = [sheet, ...framed.map(({ file }) => file)].filter((file) => file !== null);
  return [{ role: 'user', content: [{ type: 'text', text }, ...files.map(picture)] }];
}

/**
 * Cuts from the first opening brace to the last closing one, so words or a code fence around the
 * object do no harm. An answer without such a pair, or with broken JSON between them, gives null.
 */
function jsonIn(answer: string): Record<string, unknown> | null {
  const [from, to] = [answer.indexOf('{'), answer.lastIndexOf('}')];
  if (from < 0 || to < from) return null;
  try {
    return record(JSON.parse(answer.slice(from, to + 1)));
  } catch {
    // Words instead of a judgement.
    return null;
  }
}

const remark = (value: unknown, otherwise = '') => (typeof value === 'string' ? value : otherwise).slice(0, LONGEST_REMARK);

function score(value: unknown): number {
  // Numbers sent as text count too: "4" gives 4, 4.6 rounds to 5, and 9 is held at 5. Missing or
  // unreadable values get 1, the lowest score, not a gap in the total.
  const given = typeof value === 'number' || (typeof value === 'string' && value.trim()) ? Number(value) : Number.NaN;
  return Number.isNaN(given) ? 1 : Math.min(5, Math.max(1, Math.round(given)));
}

/** `cueCount` cues were sent; whatever the critic left out counts against the film. */
export function parseCritic(answer: string | null, cueCount: number): CriticScore | null {
  const given = jsonIn(answer ?? '');
  if (!given) return null;
  const scores = Object.fromEntries(RUBRIC.map((key) => [key, score(record(given.scores)[key])]));
  const answers = (Array.isArray(given.cues) ? given.cues : []).map(record);
  // The length comes from `cueCount`, not from the answer: surplus entries are ignored, and a
  // skipped cue becomes a no with "no answer". Entries are matched by `n`, so their order is free,
  // and the first of two with the same number wins. Only a literal `true` is a yes; the text
  // "true" is not.
  const cues = Array.from({ length: cueCount }, (_cue, index) => {
    const found = answers.find(({ n }) => Number(n) === index + 1);
    return { yes: found?.yes === true, why: remark(found?.why, 'no answer') };
  });
  const issues = (Array.isArray(given.picture_issues) ? given.picture_issues : []).filter((issue) => typeof issue === 'string');
  const total = Object.values(scores).reduce((sum, one) => sum + one, 0);
  return { scores, total, cues, issues: issues.slice(0, MOST_ISSUES).map((issue) => remark(issue)) };
}

/** One judgement of several: the first saw the whole film, each its own cues. */
export const joinCritics = ([first, ...rest]: [CriticScore, ...CriticScore[]]): CriticScore => ({
  ...first,
  cues: [first, ...rest].flatMap(({ cues }) => cues),
  issues: [first, ...rest].flatMap(({ issues }) => issues),
});
