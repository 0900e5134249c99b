/** What a finished turn has left undone: pages nobody looked at, open steps of the plan, no word to the person. */
import type { Message, Todo, ToolPart } from '@agent-vantle/contract';
import { planLines } from '../../host/chats/plans';
import { askedPerson, fileOf, isTool, isWriting, onlyPlans, textOf, toolsOf } from './job';

export const APP_SCREENS =
  "the app screens you changed (start the project's development server and pass the page check with the address of a screen on it: the local address with its port and the screen's path; say so when the app cannot run in a browser)";

const PAGE = /\.html?$/;
const APP_FILE = /\.(?:jsx|tsx|vue|svelte|astro)$|\.blade\.php$/;
const STYLES = /\.(?:css|scss|less)$/;

interface Check {
  at: number;
  passed: boolean;
}

const isChecked = (check: Check | undefined, written: number) => !!check?.passed && check.at > written;
const passed = ({ output = '' }: ToolPart) => output.includes('Page check passed');

/** Pages and app screens whose latest version has not passed the page check. */
export function pagesToCheck(job: Message[] | null): string[] {
  const written = new Map<string, number>();
  const checks = new Map<string, Check>();
  let screens: Check | undefined;
  const last = { app: 0, styles: 0 };
  const done = toolsOf(job ?? []).filter(({ status }) => status === 'completed');
  for (const [index, part] of done.entries()) {
    const at = index + 1;
    const file = fileOf(part);
    if (isTool(part, 'page_check')) {
      if (part.input.url) screens = { at, passed: passed(part) };
      else if (PAGE.test(file)) checks.set(file, { at, passed: passed(part) });
    } else if (isTool(part, 'render_pdf')) {
      // Made to be printed, and seen as it prints.
      checks.set(fileOf({ ...part, input: { path: part.input.html } }), { at, passed: true });
    } else if (isWriting(part)) {
      if (APP_FILE.test(file)) last.app = at;
      else if (STYLES.test(file)) last.styles = at;
      else if (PAGE.test(file)) written.set(file, at);
    }
  }
  const pages = [...written].filter(([page, at]) => !isChecked(checks.get(page), at)).map(([page]) => page);
  const changed = written.size ? last.app : Math.max(last.app, last.styles);
  return changed && !isChecked(screens, changed) ? [...pages, APP_SCREENS] : pages;
}

export const pageNote = (pages: string[]): string =>
  `Before you answer, every web page that you made or changed must pass \`page_check\` in its latest version: ${pages.join(', ')}. ` +
  'Run it, fix everything that it lists, and run it again. Look above all at these points, in this order: ' +
  '(1) Arabic pages run right to left (`dir="rtl"`, text aligned right); ' +
  '(2) colours are readable in the light and in the dark theme, and no dark text stands on a dark background; ' +
  '(3) text sizes follow one clear scale, and nothing is tiny, huge, overlapping or cut off; ' +
  '(4) the desktop and the mobile screenshot show a designed, aligned and balanced layout; ' +
  '(5) every image loads, sharp and not stretched; ' +
  '(6) keyboard focus shows on every control. ' +
  'Give one line of your answer to what you checked.';

export const openSteps = (todos: Todo[]): Todo[] => todos.filter(({ status }) => status === 'pending' || status === 'in_progress');

const hasPlanned = (job: Message[]) => toolsOf(job).some((part) => isTool(part, 'todo_update'));

/** The steps that the agent worked on and has left open. */
export const stepsLeft = (job: Message[] | null, plan: Todo[]): Todo[] =>
  job && hasPlanned(job) && !askedPerson(job) && !onlyPlans(job) ? openSteps(plan) : [];

export const planNote = (open: Todo[]): string =>
  `The job is not finished: these steps of your plan are still open.\n${planLines(open)}\n` +
  'Continue now with the first open step. For each step: mark it in_progress, do it, check the result for real (run it, test it, build it or open it), ' +
  'then mark it completed with the plan tool. Mark a step that cannot be done as cancelled, and give the reason in one line of your answer.';

export const lacksAnswer = (job: Message[] | null): boolean => !!job?.length && !textOf(job).trim() && !askedPerson(job);

export const FINISH_NOTE =
  'The turn ended without a final answer to the person. Finish now whatever they asked for that is not done yet; read a file again before you edit it. ' +
  'Then write them a short final answer: what was done and where it is.';
