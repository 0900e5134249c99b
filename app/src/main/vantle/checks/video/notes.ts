/** What the application tells the agent during a film job. */
import { NOTE_CLOSE, NOTE_OPEN } from '../../harness-notes';
import { toMend, type VideoVerdict } from './verdict';

/**
 * Enters the wording of the notes here. `fixNote` is handed its round and does not compare it with
 * this number, so the caller has to stop in time.
 */
export const MAX_FIX_LOOPS = 4;

/**
 * Cuts without a sign: of 20 lines with a limit of 15, the last five vanish. Callers should
 * therefore put what matters most first.
 */
const list = (lines: string[], most: number) =>
  lines
    .slice(0, most)
    .map((line) => `- ${line}`)
    .join('\n');

/** A note whose outcome the person must hear of; others are acted on in silence. */
const toTell = (text: string) => `${NOTE_OPEN}System note, not from the person: ${text} Write to the person in the language of this chat.${NOTE_CLOSE}`;

/**
 * Ends the director's turn at the written plan, so that it can be checked before credits or render
 * time are spent. The path is spelled out in this and other notes; it must change together with
 * `PLAN` in plan.ts.
 */
export const DIRECTOR_ROLE =
  'You are the director in this turn: take steps 1-4 of the `video-director` skill (understand, classify, find the concept, plan the beats with their cues), ' +
  'write `work/video-plan.json`, and end the turn with one short line. Build, render and generate nothing yet. ' +
  'The application then checks the plan (GATE 4) and hands the job on to the build.';

/** Which film a message is about only its reader can tell. */
export const EARLIER_PLAN =
  'The plan in `work/video-plan.json`, described at the end of this note, is that of an earlier film. It counts only when this message goes on with that film: ' +
  'then change in it what the person wants, and build at once (steps 5-10). For any other film write a new plan in its place, with a new name for the final video.';

/**
 * With a skill, the text opens with its stages; with null, that part is empty and the role starts
 * at "You are the build". The opening ends in a space that parts the two sentences, and `work` is
 * given without a final slash because one is added.
 */
export function buildRole(skill: string | null, work: string): string {
  const stages = skill
    ? `Follow the \`${skill}\` skill stage by stage, and write the file of each stage where that skill says, in \`${work}/\`: the application checks these stages before it judges the video. `
    : '';
  return (
    `${stages}You are the build: take steps 5-10 of the \`video-director\` skill, from \`work/video-plan.json\`. Plan nothing anew, unless this message asks for another film: write its plan first. What cannot be built goes into \`plan.issues\`. ` +
    'Before any generation with Magnific, call `simulate_cost` and state the total in credits. ' +
    'Deliver the final MP4 in `deliveries/`, with a `NOTES.md` there that starts with the rules line. The application then runs `qa_check` and an independent critic.'
  );
}

/**
 * Leaves it to the agent to decide whether a message concerns the film, so an unrelated question
 * in the same chat does not restart the build.
 */
export const FILM_AT_HAND = 'A film is being made in this chat. Only when this message is about it, go on from its state; otherwise leave it aside.';

/**
 * Needs at least one name. Two names, `images_generate` and `video_generate`, read as "You called
 * images_generate, video_generate without looking up the cost first."
 */
export const costNote = (spends: string[]): string =>
  `You called ${spends.join(', ')} without looking up the cost first. From now on call \`simulate_cost\` before every generation, and tell the person the total in credits.`;

/**
 * Shows up to 15 problems, one to a line. `planProblems` puts the faults of the plan as a whole
 * before those of single cues, so a long list loses its cue problems first.
 */
export const planNote = (problems: string[]): string =>
  `GATE 4 (the plan) is not met yet. Fix \`work/video-plan.json\` now and end the turn with one line.\n${list(problems, 15)}\n`;

/**
 * The problems stand inside a sentence here, so six at most are joined with semicolons. This note
 * goes through `toTell`, since the person may have to answer a question.
 */
export const planGivenUp = (problems: string[]): string =>
  toTell(
    `The plan still fails GATE 4 after ${MAX_FIX_LOOPS} rounds: ${problems.slice(0, 6).join('; ')}. ` +
      'Do not ask the person to choose between options of your own: apply the fix that you would recommend, and go on. ' +
      'Ask a single question only for a fact that nobody but the person has (their product, their wording, their files).',
  );

/**
 * Repeats the delivery rules of `buildRole`, because the same chat may go on from planning to
 * building without that text. A change to the rules belongs in both.
 */
export const HANDOVER =
  'GATE 4 passed: the application has checked the plan. Go on as the build, with steps 5-10 of the `video-director` skill: assets, generation (`simulate_cost` first), ' +
  'the picture with the skill that `plan.build_skill` names, and the sound. Build only what the plan holds; problems go into `plan.issues`. ' +
  'Deliver the final MP4 in `deliveries/`, with a `NOTES.md` there that starts with the rules line. The application runs the QA itself.';

/**
 * Forbids a closing line about progress, which `HANDOVER` does not: a turn that ends before the
 * render leaves no video to judge.
 */
export const BUILD_NUDGE =
  'You are the build stage now, and nobody else starts it. Build the video from `work/video-plan.json` (steps 5-10 of the `video-director` skill, rendering included), ' +
  'go on until the final video is rendered, and do not end the turn with a line about your progress.';

/**
 * The text promises that the list is in working order, so the problems must arrive sorted by
 * stage. Twelve at most are shown.
 */
export const stagesNote = (skill: string, problems: string[]): string =>
  `The ${skill} skill is not complete yet, so the app has not judged the video. Do these stages now, in this order, and render again to the same file.\n${list(problems, 12)}\n`;

/**
 * Words for the person, unlike the notes around it, which address the agent.
 */
export const OPTIONAL_CHECK = {
  title: 'Your film is ready. Check it too?',
  purpose: 'With the video tools, Agent Vantle can measure this film for faults. The film is complete without them.',
};

/**
 * Built while the module loads, so `toTell` has to be defined above it.
 */
export const SETUP_NOTE = toTell(
  'The QA could not run, because the video tools are not installed on this computer. The application has opened an installer in the window. ' +
    'Your answer stands: without repeating it, tell the person in one line that the film is finished, and that this check is optional: it runs once they press Install there (or in Settings > Connectors > Video tools).',
);

/**
 * Needs a verdict with something to mend, as it quotes the first item; an empty list would put
 * "undefined" into the sentence.
 */
export const qaGivenUp = (verdict: VideoVerdict): string =>
  toTell(
    `The QA still fails after ${MAX_FIX_LOOPS} fix rounds (first: ${toMend(verdict)[0]}). Do not render again in this turn. Deliver the best render, ` +
      'and say in one or two plain lines what is still not perfect, with the frames of the failing cues in `deliveries/cues/`.',
  );

/**
 * Numbers the first ten items from 1 in the order of `toMend`, which the text relies on when it
 * says to fix the first item first. Of 14 items the last four are not shown; the note names the
 * full report for the rest.
 */
export const fixNote = (round: number, verdict: VideoVerdict): string =>
  [
    `QA by the app FAILED (fix round ${round} of ${MAX_FIX_LOOPS}).`,
    'Fix the first item first. Then render again to the same file, bring `NOTES.md` up to date and finish with the whole answer for the person: the application checks again. Write no scores yourself.',
    ...toMend(verdict)
      .slice(0, 10)
      .map((fix, index) => `${index + 1}. ${fix}`),
    'Full report: deliveries/QA-HARNESS.md.\n',
  ].join('\n');

/**
 * `minutes` is the budget, not the time used: with 20, the text speaks of a stage that has run for
 * more than 40 minutes.
 */
export const overrunNote = (role: string, minutes: number): string =>
  `This ${role} stage has taken more than twice its ${minutes}-minute budget. Write the person one line about where you are now. ` +
  'Then go on with the simplest way that still meets the gates, and do not repeat the same step over and over.';
