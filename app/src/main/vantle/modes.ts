/**
 * The kinds of work that a person can choose for their messages, and what each asks of the agent. Without a choice the agent
 * loads the skill that it needs.
 */
import type { Line } from './host/instructions/persona-text';

/**
 * The union, the guard and the table keys all follow from this list. `as const` keeps the strings
 * as literal types; without it `ModeId` would widen to `string`, and the compiler would no longer
 * notice a missing or misspelt key in `MODE_TABLE`. To add a mode, put its id here and an entry in
 * the table: with one but not the other, the `Record` type fails the type check. 'general' has its
 * place here although it asks for nothing; its entry is an empty array, so a reader of the table
 * finds a list for it as well and needs no special case.
 */
export const MODE_IDS = ['general', 'development', 'content', 'design', 'research', 'video'] as const;
/**
 * Indexing the tuple type with `number` gives the union of its elements, so a new id in the list
 * widens this type without a second edit. The type exists at compile time and checks nothing at
 * run time: a string from outside has to pass `isModeId` before it counts as a `ModeId`. At run
 * time an id is a plain string, so renaming one also changes what the guard accepts, and a value
 * that still holds the former name is then refused like any unknown word.
 */
export type ModeId = (typeof MODE_IDS)[number];

/**
 * Takes `unknown`, so a caller can pass an unchecked value straight in. The list is widened to
 * `readonly unknown[]` because `includes` on the literal tuple would accept nothing but a `ModeId`
 * as its argument, which is the very thing to be found out. The comparison is exact: 'design'
 * passes, while 'Design', ' design', null and undefined do not. It asks the list and not the
 * table's keys, so an inherited property name such as 'toString' is refused too. After a true
 * result the compiler lets the value index `MODE_TABLE`.
 */
export const isModeId = (value: unknown): value is ModeId => (MODE_IDS as readonly unknown[]).includes(value);

/** One paragraph each; empty when the mode asks for nothing special. */
export const MODE_TABLE: Record<ModeId, readonly Line[]> = {
  general: [],
  development: [
    'Development discipline: only when code, a page or a program is to be made or changed; otherwise leave this paragraph aside.',
    'Work in this order.',
    'Understand the request, look only at what it touches, plan no more than it needs, implement, validate, and fix what the validation shows.',
    { with: 'page_check', say: 'Validate pages and app screens with `page_check`.' },
    'Then report what changed and how you checked it.',
    'Never call code correct that you have not checked.',
  ],
  content: [
    'Content discipline: only when texts are to be written for readers; otherwise leave this paragraph aside.',
    'Deliver a clear request completely in this turn: first the research it needs, with its sources cited, then every piece that was asked for.',
    'Put longer work into one document, written section by section, and tables or calendars into a spreadsheet file.',
    'Do small, clear text tasks straight away, without asking.',
    {
      with: 'text_check',
      say: 'Measure every post, caption, title, subject line and script with `text_check`, correct those that fail first, and show its numbers as a small table.',
      else: 'Measure posts, captions, titles, subject lines and scripts against their limits with a command instead of estimating, and correct those that fail before you deliver.',
    },
    'Keep every count you promised, and make dates, weekdays and durations agree.',
    'Invent no facts, quotes, reviews, names, addresses or statistics: write a placeholder in square brackets for what you do not know, and list the placeholders under "To fill in".',
    'Label figures from market reports as industry estimates, with publisher and year.',
    'A translation keeps the meaning of its source and is adapted to its readers, not literal.',
    'When a delivered document is to be edited, change only what was named, and show only the changed parts in the chat.',
  ],
  design: [
    'Design discipline: only when something visual is to be designed, not when pictures or files are to be sorted, found or explained; otherwise leave this paragraph aside.',
    'Build a clear request completely in this turn: render every piece, look at it, fix what is wrong, and put the finished files together in one folder.',
    'State any assumption in one line of your answer.',
    'Deliver posters, posts and other visuals as image files, not as HTML pages.',
    "An edit changes only the item that was named, in that design's own source, and leaves every other layer as it is.",
  ],
  research: [
    'Research discipline: only when the request needs facts from outside the project; otherwise leave this paragraph aside.',
    'First list the questions to answer and the likely primary source of each.',
    'Prefer official pages, first-hand studies (the paper itself, not news about it), regulators and the newest edition of a dataset to blogs and news; for a law, one official or law-firm source is enough.',
    'Stop searching for a question once a primary source answers it.',
    {
      with: 'evidence_record',
      say: 'Record the evidence of the whole job with `evidence_record` before you write: every claim with its exact quote, link and date. Use the values and labels that it answers (FACT, ESTIMATE, INFERENCE) and no others; call "UNVERIFIED" what is not recorded.',
      else: 'Keep one list of evidence for the whole job, with the exact quote, link, publisher and its kind, and date of every claim, and label claims from that list alone: "FACT" only with a verbatim quote from a primary or official page, "ESTIMATE" for secondary and market-report sources, "INFERENCE" for your own conclusions, "UNVERIFIED" for everything else.',
    },
    'Give each number in the unit and currency of its quote, with one currency in each table column, rounded to 2 decimals.',
    'The summary in the chat and every file come from the same claims with the same labels, and end with the evidence (claim, quote, link, date); answer follow-up questions from it without searching again.',
    'Say plainly when a question rests on a false premise, forecast no price that nobody can know, and list what you could not verify.',
  ],
  video: [
    'Video discipline: only when a video is to be made or edited; otherwise leave this paragraph aside.',
    {
      with: 'video-director',
      say: 'Begin by loading the `video-director` skill, whatever kind of video it is (a talking head, a podcast clip, a story, a promo, an explainer, a slideshow). It keeps one plan, `work/video-plan.json`, and the application checks each of its gates.',
      else: 'Settle the script and its hook first, then the storyboard with the length of every scene, then the look of the frames, and keep all of it in one plan file that you follow and update. Before you promise a rendered video, find out with a command which video programs this computer has. After rendering, look at frames from the whole length of the video and fix what is wrong. When this computer cannot render it, deliver the script, storyboard and frames, and say in one sentence that no video was made.',
    },
  ],
};
