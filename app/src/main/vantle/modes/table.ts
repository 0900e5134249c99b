/**
 * The work modes and what each asks of the agent.
 * A workflow names only tools that every chat has: the agent would look in vain for any other.
 */

export const MODE_IDS = ['general', 'development', 'content', 'design', 'research', 'video'] as const;
/**
 * The key type of `MODE_TABLE` here, and the type of `mode` in the request words, which exclude
 * 'general'. A new id must get a table entry before the types check, but nothing forces one in
 * `MODE_WORDS`, since that is an array and not a `Record`.
 */
export type ModeId = (typeof MODE_IDS)[number];
/**
 * The places a mode can be listed for. 'video' names 'desktop' alone; the other modes take both.
 */
export type Surface = 'web' | 'desktop';

/**
 * One row of the table. The id is not repeated inside the entry: it is the key, so code that
 * passes an entry on and still needs the id must carry it along.
 */
export interface ModeEntry {
  /**
   * Kept apart from the id, so the wording can change without touching a key: 'general' is the id,
   * 'General' the label.
   */
  label: string;
  /**
   * Readonly, because several entries hold the same array object; a change made through one of
   * them would show in the others.
   */
  surfaces: readonly Surface[];
  /** One paragraph; empty when the mode asks for nothing special. */
  workflow: string;
}

/**
 * Shared by the modes that have no restriction. If `Surface` gains a value, add it here by hand:
 * an array type doesn't have to contain every member of its union, so the compiler would not point
 * out the gap.
 */
const EVERYWHERE: readonly Surface[] = ['web', 'desktop'];

/**
 * The sentences of a workflow are joined with one space into a single paragraph, so an array item
 * has to bring its own punctuation and must not contain a line break. Their order carries meaning:
 * in 'research' the item that ends in "from that list alone:" is continued by the next one, which
 * explains the labels, and moving either would break the sentence. The first item opens with the
 * name of the discipline. 'general' has an empty string, which a reader can test for before adding
 * a paragraph.
 */
export const MODE_TABLE: Record<ModeId, ModeEntry> = {
  general: { label: 'General', surfaces: EVERYWHERE, workflow: '' },
  development: {
    label: 'Development',
    surfaces: EVERYWHERE,
    workflow: [
      'Development discipline: work in this order.',
      'Understand the request, look only at what it touches, plan no more than it needs, implement, validate, and fix what the validation shows.',
      'Then report what changed and how you checked it.',
      'Never call code correct that you have not checked.',
    ].join(' '),
  },
  content: {
    label: 'Content',
    surfaces: EVERYWHERE,
    workflow: [
      'Content discipline: deliver a clear request completely in this turn: first the research, with its sources cited, then every piece that was asked for.',
      'Put longer work into one document, written section by section, and tables or calendars into a spreadsheet file.',
      'Do small, clear text tasks straight away, without asking.',
      'Measure posts, captions, titles, subject lines and scripts against their limits with a command instead of estimating, and correct those that fail before you deliver.',
      'Keep every count you promised, and make dates, weekdays and durations agree.',
      'Invent no facts, quotes, reviews, names, addresses or statistics: write a placeholder in square brackets for what you do not know, and list the placeholders under "To fill in".',
      'Label figures from market reports as industry estimates, with publisher and year.',
      'A translation keeps the meaning of its source and is adapted to its readers, not literal.',
      'When a delivered document is to be edited, change only what was named, and show only the changed parts in the chat.',
    ].join(' '),
  },
  design: {
    label: 'Design',
    surfaces: EVERYWHERE,
    workflow: [
      'Design discipline: build a clear request completely in this turn: render every piece, look at it, fix what is wrong, and put the finished files together in one folder.',
      'State any assumption in one line at the top of your answer, and list optional changes at its end.',
      'Ask first only when the job is truly ambiguous or expensive, with a single call of the `question` tool.',
      'Deliver posters, posts and other visuals as image files, not as HTML pages.',
      'Draw with code whatever code draws reliably (text, charts, icons, layouts), and never have a model generate it.',
      "An edit changes only the item that was named, in that design's own source, and leaves every other layer as it is.",
    ].join(' '),
  },
  research: {
    label: 'Research',
    surfaces: EVERYWHERE,
    workflow: [
      'Research discipline: first list the questions to answer and the likely primary source of each.',
      'Prefer official pages, first-hand studies (the paper itself, not news about it), regulators and the newest edition of a dataset to blogs and news; for a law, one official or law-firm source is enough.',
      'Stop searching for a question once a primary source answers it.',
      'Keep one list of evidence for the whole job, with the exact quote, link, publisher and its kind, and date of every claim, and label claims from that list alone:',
      '"FACT" only with a verbatim quote from a primary or official page, "ESTIMATE" for secondary and market-report sources, "INFERENCE" for your own conclusions, "UNVERIFIED" for everything else.',
      'Give each number in the unit and currency of its quote, with one currency in each table column, rounded to 2 decimals.',
      'The summary in the chat and every file come from the same claims with the same labels, and end with the evidence (claim, quote, link, date); answer follow-up questions from it without searching again.',
      'Say plainly when a question rests on a false premise, forecast no price that nobody can know, and list what you could not verify.',
    ].join(' '),
  },
  video: {
    label: 'Video',
    surfaces: ['desktop'],
    workflow: [
      'Video discipline: settle the script and its hook first, then the storyboard with the length of every scene, then the look of the frames, and keep all of it in one plan file that you follow and update.',
      'Before you promise a rendered video, find out with a command which video programs this computer has.',
      'After rendering, look at frames from the whole length of the video and fix what is wrong.',
      'When this computer cannot render it, deliver the script, storyboard and frames, and say in one sentence that no video was made.',
    ].join(' '),
  },
};
