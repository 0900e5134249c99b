/** Whether a film counts as finished, and what to mend first when it doesn't. */
import { basename } from 'node:path';
import type { FilmFault } from '@agent-vantle/contract';
import { type CriticScore, RUBRIC } from './critic';
import type { CueFrame, QaRun } from './quality';

export interface VideoVerdict {
  pass: boolean;
  cuesYes: number;
  cuesTotal: number;
  /** The critic's; null when there was none. */
  total: number | null;
  /** In the order in which to mend them. */
  fixes: string[];
  /** Those of them that anybody would notice. */
  faults: FilmFault[];
  /** Nothing is wrong but that nobody could look at the film: more work on it would not help. */
  unseen: boolean;
}

const LOWEST_TOTAL = 40;
const LOWEST_SCORE = 4;
/** Nothing that work on the film could mend. */
export const NO_CRITIC = 'the independent critic could not score this render';

export const toMend = ({ fixes }: VideoVerdict): string[] => fixes.filter((fix) => fix !== NO_CRITIC);

export const words = (key: string): string => key.replaceAll('_', ' ');

function qaFixes({ pass, lines }: QaRun): string[] {
  const found = lines.flatMap((line) => /^x\s+(.*)$/.exec(line)?.[1] ?? []).map((finding) => `qa_check: ${finding}`);
  return pass || found.length > 0 ? found : [`qa_check did not pass: ${lines.slice(-3).join(' / ')}`];
}

/** Each with its rank: the lower, the earlier. */
function criticFixes(critic: CriticScore | null, framed: CueFrame[]): [number, string][] {
  if (!critic) return [[2, NO_CRITIC]];
  const hidden = framed.flatMap(({ cue, file }, index): [number, string][] => {
    const { yes, why } = critic.cues[index] ?? { yes: false, why: 'no answer' };
    return yes ? [] : [[2, `cue "${cue.word}" at ${cue.t}s is not visible (${why}); frame ${basename(file!)}`]];
  });
  const low = RUBRIC.flatMap((key): [number, string][] => {
    const score = critic.scores[key]!;
    return score < LOWEST_SCORE ? [[3 + score, `rubric ${words(key)} ${score}/5`]] : [];
  });
  return [...hidden, ...low, ...critic.issues.map((issue): [number, string] => [4, issue])];
}

export function verdict(qa: QaRun, critic: CriticScore | null, cues: CueFrame[], evidence: string[]): VideoVerdict {
  const framed = cues.filter(({ file }) => file !== null);
  const lost = cues.length - framed.length;
  const fixes: [number, string][] = [
    ...qaFixes(qa).map((fix): [number, string] => [0, fix]),
    ...evidence.map((fix): [number, string] => [1, fix]),
    ...criticFixes(critic, framed),
    ...(lost > 0 ? [[1, `${lost} cue frame(s) could not be extracted`] as [number, string]] : []),
  ];
  const cuesYes = critic?.cues.filter(({ yes }) => yes).length ?? 0;
  const isGood = critic !== null && critic.total >= LOWEST_TOTAL && Object.values(critic.scores).every((score) => score >= LOWEST_SCORE);
  return {
    pass: qa.pass && evidence.length === 0 && isGood && cuesYes === framed.length && lost === 0,
    cuesYes,
    cuesTotal: cues.length,
    total: critic?.total ?? null,
    fixes: fixes.sort(([one], [other]) => one - other).map(([, fix]) => fix),
    faults: qa.faults,
    unseen: fixes.every(([, fix]) => fix === NO_CRITIC) && fixes.length > 0,
  };
}
