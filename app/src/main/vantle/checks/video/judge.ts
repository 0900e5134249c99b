/** Judges a finished film: measured by the script, looked at by a critic that did not make it. */
import type { ChildProcess } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import type { Media } from '../../../programs/media';
import type { CheckHost } from '../../host/options';
import { type CriticMessages, type CriticScore, criticMessages, joinCritics, parseCritic, RUBRIC } from './critic';
import { evidenceProblems } from './evidence';
import { criticModel } from './models';
import type { VideoPlan } from './plan';
import { createRunner } from './programs';
import { type CueFrame, cueFrames, type Film, probeDuration, type QaRun, runQaCheck, stillsSheet } from './quality';
import { logRun, writeReport } from './report';
import { type VideoVerdict, verdict } from './verdict';

export type FilmTools = Pick<Media, 'resolveBinaries' | 'pythonBin' | 'qaCheckScript' | 'videotoolsScript' | 'env' | 'installShims' | 'shimDir'>;

export interface JudgeNeeds {
  host: CheckHost;
  tools: FilmTools;
  resourcesDir: string;
  /** Hears of every program that is started, so that none outlives the application. */
  adopt?: (child: ChildProcess) => void;
  fetch?: typeof fetch;
}

export interface MadeFilm extends Film {
  /** The model that made it. */
  maker: string;
}

/**
 * Resolves to 'no tools' when the quality check could not run. An abort rejects the promise
 * instead, so a caller that cancels must expect an error and no verdict.
 */
export type Judge = (film: MadeFilm, signal: AbortSignal) => Promise<VideoVerdict | 'no tools'>;

/**
 * Holds for one request, not for the whole judgement: a film with 20 extracted cue frames needs
 * three requests, each with its own four minutes.
 */
const CRITIC_MS = 240_000;
const CRITIC_TOKENS = 3000;
const CUES_AT_ONCE = 8;
const LONGEST_RUBRIC = 4000;

/**
 * Renaming the option to `send` leaves `fetch` in the default as the global function. Under the
 * same name, the default would refer to itself before it has a value.
 */
export function createJudge({ host, tools, resourcesDir, adopt, fetch: send = fetch }: JudgeNeeds): Judge {
  // Takes the part of the rubric that stands before the "How to look" heading and cuts it to the
  // longest length. It is read anew for every judgement.
  function rubric(): string {
    let text = '';
    try {
      const file = join(resourcesDir, 'skills', 'video-edit-director', 'references', 'qa-rubric.md');
      text = readFileSync(file, 'utf8').split('## How to look')[0]!.trim().slice(0, LONGEST_RUBRIC);
    } catch {
      // The names of the scores say the most important part.
    }
    // A file that is empty before the heading ends here too, as '' is falsy. `??` would send the
    // critic an empty rubric.
    return text || RUBRIC.join(', ');
  }

  // Gives null for a missing relay, an HTTP error, a timeout, an abort or an answer without text.
  // The caller can't tell them apart, so it must look at the signal itself.
  async function ask(messages: CriticMessages, model: string, signal: AbortSignal): Promise<string | null> {
    const relay = host.relay();
    if (!relay) return null;
    try {
      // The request ends with whichever comes first, the caller's abort or the time limit. Both
      // also cover the reading of the body further down.
      const answer = await send(`${relay.origin}/v1/chat/completions`, {
        method: 'POST',
        headers: { authorization: `Bearer ${relay.token}`, 'content-type': 'application/json' },
        body: JSON.stringify({ model, messages, max_tokens: CRITIC_TOKENS, temperature: 0 }),
        signal: AbortSignal.any([signal, AbortSignal.timeout(CRITIC_MS)]),
      });
      if (!answer.ok) {
        host.log(`critic call: HTTP ${answer.status}`);
        return null;
      }
      const { choices } = record(await answer.json());
      const { content } = record(record(Array.isArray(choices) ? choices[0] : null).message);
      return typeof content === 'string' ? content : null;
    } catch (error) {
      // Logs the name alone, such as TimeoutError or AbortError, which is enough to tell a slow
      // critic from a cancelled job.
      host.log(`critic call: ${(error as Error).name}`);
      return null;
    }
  }

  interface Look {
    plan: VideoPlan | null;
    model: string;
    qa: QaRun;
    sheet: string | null;
    frames: CueFrame[];
  }

  // Shows the critic the extracted frames in groups and joins the scores. The loop tests at its
  // end, so a film without any frames is still scored once, with an empty group.
  async function criticise({ plan, model, qa, sheet, frames }: Look, signal: AbortSignal): Promise<CriticScore | null> {
    const framed = frames.filter(({ file }) => file !== null);
    const text = rubric();
    const found: CriticScore[] = [];
    do {
      // The number of scores so far is the cursor. With 17 frames the groups start at 0, 8 and 16
      // and hold 8, 8 and 1; after the third, 24 < 17 fails and the loop ends.
      const from = found.length * CUES_AT_ONCE;
      const group = framed.slice(from, from + CUES_AT_ONCE);
      // The sheet of stills goes with the first group alone; later requests get null in its place.
      const messages = criticMessages(plan, text, qa.lines, from === 0 ? sheet : null, group);
      const score = parseCritic(await ask(messages, model, signal), group.length);
      // Half a judgement is none.
      if (!score) return null;
      found.push(score);
    } while (found.length * CUES_AT_ONCE < framed.length);
    // The cast holds because the loop body has either pushed a score or returned.
    return joinCritics(found as [CriticScore, ...CriticScore[]]);
  }

  return async (film, signal) => {
    const { folder, plan, file, maker } = film;
    const run = createRunner(signal, adopt);
    const { ffmpeg, ffprobe } = tools.resolveBinaries();
    const cutter = ffmpeg ?? 'ffmpeg';
    // The shipped skills are checked to the byte: nothing may be written beside them.
    const env = { ...tools.env(), PYTHONDONTWRITEBYTECODE: '1' };
    const qa = await runQaCheck(film, { python: tools.pythonBin(), script: tools.qaCheckScript, ffmpeg: cutter, env }, run);
    // Stops a cancelled job before its result is logged as a PASS or FAIL of the film.
    signal.throwIfAborted();
    logRun(folder, qa.setup ? 'qa_check could not run (video tools missing)' : `qa_check ${qa.pass ? 'PASS' : 'FAIL'} (run by the app)`, host.now());
    // Leaves after the log line but before any frame is cut or a model asked, so no report is
    // written in this case.
    if (qa.setup) return 'no tools';

    const frames = await cueFrames(folder, plan, file, cutter, run);
    const sheet = await stillsSheet(folder, file, cutter, await probeDuration(ffprobe ?? 'ffprobe', file, run), run);
    // Without a fitting model the critic stays null, and the verdict is still drawn from the
    // measurements, the frames and the evidence.
    const model = criticModel(host.models(), maker);
    const critic = model ? await criticise({ plan, model, qa, sheet, frames }, signal) : null;
    // `ask` turns an abort into null. Without this check a cancelled job would be logged as "no
    // score" and get a report and a verdict.
    signal.throwIfAborted();
    const outcome = critic ? `rubric ${critic.total}/50, cues ${critic.cues.filter(({ yes }) => yes).length}/${critic.cues.length}` : 'no score';
    logRun(folder, `critic ${model ?? 'none'}: ${outcome}`, host.now());

    const found = verdict(qa, critic, frames, evidenceProblems(folder, plan));
    writeReport(folder, { qa, critic, verdict: found, criticModel: model }, host.now());
    return found;
  };
}
