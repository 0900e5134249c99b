/** What a finished turn has left undone: pages nobody looked at, open steps of the plan, no word to the person. */
import type { Message, Todo, ToolPart } from '@agent-vantle/contract';
import { planLines } from '../../host/chats/plans';
import { askedPerson, fileOf, isTool, isWriting, textOf, toolsOf } from './job';

/**
 * These three patterns run on what `fileOf` returns, a bare file name in lower case, so they need
 * no case flag: `Index.HTML` arrives as `index.html`.
 */
const PAGE = /\.html?$/;
const APP_FILE = /\.(?:jsx|tsx|vue|svelte|astro)$|\.blade\.php$/;
const STYLES = /\.(?:css|scss|less)$/;
/** No browser shows these. */
const UNSEEN = /[\\/]__tests__[\\/]|\.(?:test|spec)\.|e?mail/i;
const COMMENTS = /<!--[\s\S]*?-->|\/\*[\s\S]*?\*\/|(?<!:)\/\/.*|\s+/g;

const changesNothingSeen = ({ input }: ToolPart): boolean => {
  const [before, after] = [input.oldString, input.newString].map((text) => (typeof text === 'string' ? text.replace(COMMENTS, '') : null));
  return (before !== null && before === after) || UNSEEN.test(String(input.filePath ?? input.file_path ?? input.path ?? ''));
};

/**
 * `at` is the place of the check among the completed tool calls, counted from 1.
 */
interface Check {
  at: number;
  passed: boolean;
}

/**
 * The check must come after the write, so a page that passed at 3 and was written again at 5 is
 * due once more.
 */
const isChecked = (check: Check | undefined, written: number) => !!check?.passed && check.at > written;
const passed = ({ output = '' }: ToolPart) => output.includes('Page check passed');

/** Pages and app screens whose latest version has not passed the page check. */
export function pagesToCheck(job: Message[]): string[] {
  const written = new Map<string, number>();
  const checks = new Map<string, Check>();
  let screens: Check | undefined;
  const last = { app: 0, styles: 0 };
  const done = toolsOf(job).filter(({ status }) => status === 'completed');
  for (const [index, part] of done.entries()) {
    // Counting from 1 leaves 0 free to mean "never written" in `last`.
    const at = index + 1;
    const file = fileOf(part);
    if (isTool(part, 'page_check')) {
      // A check by address is kept apart from those by file, since it answers for the app's
      // screens as a whole. The latest check replaces the earlier one, so a failure after a pass
      // counts as a failure.
      if (part.input.url) screens = { at, passed: passed(part) };
      else if (PAGE.test(file)) checks.set(file, { at, passed: passed(part) });
    } else if (isTool(part, 'render_pdf')) {
      // Made to be printed, and seen as it prints.
      checks.set(fileOf({ ...part, input: { path: part.input.html } }), { at, passed: true });
    } else if (isWriting(part) && !changesNothingSeen(part)) {
      if (APP_FILE.test(file)) last.app = at;
      else if (STYLES.test(file)) last.styles = at;
      else if (PAGE.test(file)) written.set(file, at);
    }
  }
  const pages = [...written].filter(([page, at]) => !isChecked(checks.get(page), at)).map(([page]) => page);
  // Once a page was written, styles alone ask for no look at the app's screens: `site.css` at 2
  // and `index.html` at 3 give 0. With no page written, the same style change gives 2.
  const changed = written.size ? last.app : Math.max(last.app, last.styles);
  return changed && !isChecked(screens, changed) ? [...pages, 'screens of the app (at the address of its development server)'] : pages;
}

export const unseenPages = (job: Message[]): string[] => {
  const pages = pagesToCheck(job);
  if (!pages.length) return [];
  return [
    `changed, and not looked at since with \`page_check\`: ${pages.join(', ')}. Where a change can be seen, look at it in this order: Arabic runs right to left; ` +
      'colours are readable in both themes; text sizes follow one scale, and nothing overlaps or is cut off; the desktop and the mobile view are balanced; every image loads; keyboard focus shows',
  ];
};

/** The steps that the agent worked on and has left open. */
export function openSteps(job: Message[], plan: Todo[]): string[] {
  const open = plan.filter(({ status }) => status === 'pending' || status === 'in_progress');
  const hasPlanned = toolsOf(job).some((part) => isTool(part, 'todo_update'));
  // A plan that this job never updated is left alone, and so is one where the agent has put a
  // question to the person, since the open steps may hang on the answer.
  if (!open.length || !hasPlanned || askedPerson(job)) return [];
  return [`steps of your plan are still open (do them and mark them completed, or mark them cancelled and say why):\n${planLines(open)}`];
}

/**
 * An empty job lacks nothing, and an open question to the person stands in for an answer.
 */
export const lacksAnswer = (job: Message[]): boolean => job.length > 0 && !textOf(job).trim() && !askedPerson(job);

export const FINISH_NOTE =
  'The turn ended without a final answer to the person. Finish now whatever they asked for that is not done yet; read a file again before you edit it. ' +
  'Then write them a short final answer: what was done and where it is.';
