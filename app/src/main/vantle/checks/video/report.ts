/** What a film job leaves in its folder for people to read: the QA report, the run log and a summary. */
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import { writeInto } from '../../../../base/write-into';
import { type CriticScore, RUBRIC } from './critic';
import { deliveries, notesFile } from './evidence';
import { isNumber, PLAN, readPlan, rows, type VideoPlan } from './plan';
import type { QaRun } from './quality';
import { type VideoVerdict, words } from './verdict';

/**
 * The fields typed `unknown` are copied from the plan as they stand there, or are null; nothing
 * here checks their shape.
 */
export interface RunSummary {
  job: string;
  type: unknown;
  result: string;
  qa_check: unknown;
  cues: unknown;
  rubric: unknown;
  critic_model: unknown;
  minutes: number | null;
  credits: number;
  fix_rounds: number;
  at: string;
}

/**
 * Matches the block together with the line breaks before it, so that writing it again and again
 * adds no blank lines. The lazy middle stops at the nearest end mark, which keeps a person's text
 * that stands between two blocks.
 */
const OWN_NOTES = /(?:\r?\n)*<!-- app-qa -->[\s\S]*?<!-- \/app-qa -->(?:\r?\n)?/g;
const result = (pass: boolean) => (pass ? 'PASS' : 'FAIL');
/**
 * `unseen` outweighs `pass`: when it is set, `pass` is not looked at.
 */
const outcome = ({ pass, unseen }: VideoVerdict) => (unseen ? 'PASS as far as measured; nobody else has looked at the film' : result(pass));
const workFile = (folder: string, name: string) => join(folder, 'work', name);

/** A log that can't be written stops no film. */
export function logRun(folder: string, text: string, at = Date.now()): void {
  try {
    const file = workFile(folder, 'RUN-LOG.md');
    // The old text is read whole and written back with the new line at its end. The stamp has to
    // stay first in the line and in ISO form, because minutesSinceStart reads it from the first 24
    // characters of the log.
    writeInto(folder, file, `${existsSync(file) ? readFileSync(file, 'utf8') : ''}${new Date(at).toISOString()}  ${text}\n`);
  } catch {
    // The job's own state does not depend on it.
  }
}

function reportText(qa: QaRun, critic: CriticScore | null, found: VideoVerdict, criticModel: string | null, at: string): string {
  const scores = critic ? ` (${RUBRIC.map((key) => `${words(key)} ${critic.scores[key]}`).join(', ')})` : '';
  // An unseen verdict lists no fixes, and with an empty list the report leaves out the heading for
  // them too.
  const fixes = (found.unseen ? [] : found.fixes).map((fix, index) => `${index + 1}. ${fix}`);
  return [
    `# QA by the app (${at})`,
    '',
    `Result: ${outcome(found)}`,
    `qa_check: ${result(qa.pass)} (run by the app: qa_check ${qa.args.join(' ')})`,
    `Cues shown: ${found.cuesYes}/${found.cuesTotal} (frames in deliveries/cues/)`,
    `Independent rubric: ${found.total ?? 'not scored'}/50 by ${criticModel ?? 'no critic model'}${scores}`,
    ...(fixes.length > 0 ? ['', 'To fix, in this order:', ...fixes] : []),
    '',
    '## qa_check output',
    '```',
    ...qa.lines,
    '```',
    '',
  ].join('\n');
}

export interface Judged {
  qa: QaRun;
  critic: CriticScore | null;
  verdict: VideoVerdict;
  criticModel: string | null;
}

/**
 * The order matters when writing fails. The report comes first and its failure reaches the caller,
 * before plan and notes are touched; a plan that can't be written is passed over, and the notes
 * still get their line.
 */
export function writeReport(folder: string, { qa, critic, verdict, criticModel }: Judged, now = Date.now()): void {
  const at = new Date(now).toISOString();
  const { cuesYes, cuesTotal, total } = verdict;
  writeInto(folder, deliveries(folder, 'QA-HARNESS.md'), reportText(qa, critic, verdict, criticModel, at));

  // Read anew: the agent may have changed it while the film was judged.
  const plan = readPlan(folder);
  if (plan) {
    // `by: 'app'` is the mark by which writeSummary knows these results; without it they would be
    // null in the summary.
    const entry = { qa_check: result(qa.pass), cues_yes: `${cuesYes}/${cuesTotal}`, rubric: total, critic_model: criticModel, by: 'app', at };
    try {
      // `qa` stands after the spread, so it replaces an earlier entry and leaves the other fields
      // of the plan as they were just read.
      writeInto(folder, join(folder, PLAN), `${JSON.stringify({ ...plan, qa: entry }, null, 2)}\n`);
    } catch {
      // The report says the same.
    }
  }

  const notes = notesFile(folder);
  if (!notes) return;
  // Earlier blocks go out before the new one is added, so there is one block after each run, at
  // the end of the notes, even if it stood further up before.
  const own = readFileSync(notes, 'utf8').replace(OWN_NOTES, '').trimEnd();
  const line =
    `QA by the app: ${outcome(verdict)}; qa_check ${result(qa.pass)}; cues ${cuesYes}/${cuesTotal}; ` +
    `independent rubric ${total ?? '-'}/50 (${criticModel ?? 'no critic'}).`;
  writeInto(folder, notes, `${own}\n\n<!-- app-qa -->\n${line}\n<!-- /app-qa -->\n`);
}

/**
 * Counts from the first line of the log, rounded to whole minutes: 90 seconds give 2. An empty log
 * or a first line without a stamp parses to NaN and gives null.
 */
function minutesSinceStart(folder: string, now: number): number | null {
  try {
    const start = Date.parse(readFileSync(workFile(folder, 'RUN-LOG.md'), 'utf8').split('\n')[0]!.slice(0, 24));
    return Number.isNaN(start) ? null : Math.round((now - start) / 60_000);
  } catch {
    // No log, no time.
    return null;
  }
}

/**
 * A total in the plan wins, even when it is 0. Otherwise the generations are added up, and one
 * without a numeric cost counts as 0: costs of 5, none and 2 give 7.
 */
function creditsOf(plan: VideoPlan | null): number {
  const { credits_total: total } = record(plan?.delivery);
  if (isNumber(total)) return total;
  return rows(plan?.generation).reduce((sum, { credits }) => sum + (isNumber(credits) ? credits : 0), 0);
}

/**
 * Takes the results from the plan, where writeReport puts them, so it has to run after it to tell
 * of the latest round.
 */
export function writeSummary(folder: string, ending: string, loops = 0, now = Date.now()): RunSummary {
  const plan = readPlan(folder);
  const qa = record(plan?.qa);
  // Results that something other than the app has entered in the plan become null here.
  const ofApp = (value: unknown) => (qa.by === 'app' ? (value ?? null) : null);
  const summary: RunSummary = {
    job: basename(folder),
    type: plan?.type ?? null,
    result: ending,
    qa_check: ofApp(qa.qa_check),
    cues: ofApp(qa.cues_yes),
    rubric: ofApp(qa.rubric),
    critic_model: qa.critic_model ?? null,
    minutes: minutesSinceStart(folder, now),
    credits: creditsOf(plan),
    fix_rounds: loops,
    at: new Date(now).toISOString(),
  };
  try {
    writeInto(folder, workFile(folder, 'run-summary.json'), `${JSON.stringify(summary, null, 2)}\n`);
  } catch {
    // As the log.
  }
  // The caller gets the summary even when its file could not be written.
  return summary;
}
