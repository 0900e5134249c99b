/** Runs in a page that the agent has built: whether its texts can be read, and how it treats people who see or move differently. */
import { boxFor, hide, type Issue, judgeBehind, judgeFields, judgeTexts } from '../looking/legibility';
import { judgeDigits, judgeFocus, judgeMotion } from '../looking/manners';
import { type Problem, problem } from '../looking/problems';

/**
 * The type demands a message for each kind of issue, and the order of the keys is the order in
 * which sortOut reports the groups.
 */
const MESSAGES: Record<Issue['kind'], string> = {
  contrast: 'Texts are hard to read on what lies behind them.',
  field: 'What is typed into fields is hard to read.',
  focus: 'People who use the keyboard can not see where they are.',
  motion: 'Things keep moving although the person asked for less motion.',
  digits: 'Western digits (0 to 9) are expected here.',
};
/** These are told, and hold nothing up. */
const ADVICE = new Set<Issue['kind']>(['focus', 'motion', 'digits']);

/**
 * Digits are judged only if the caller passes "western". Focus and motion have entries of their
 * own on the window, and their judges are not called here.
 */
async function audit({ digits }: { digits?: string } = {}) {
  const { issues, uncertain } = judgeTexts();
  const more = [...judgeFields(), ...(digits === 'western' ? judgeDigits() : [])];
  return { issues: [...issues, ...more], uncertain, meta: { width: innerWidth } };
}

/**
 * Groups the issues by kind, one call of problem for each kind, with ids such as "vqa-contrast".
 * The two passes use opposite tests, so an issue lands in either problems or advice and not in
 * both.
 */
function sortOut(issues: Issue[], _meta: unknown, _dark: boolean): { problems: Problem[]; advice: Problem[] } {
  const told = (keep: (issue: Issue) => boolean) =>
    (Object.keys(MESSAGES) as Issue['kind'][]).flatMap((kind) =>
      problem(
        `vqa-${kind}`,
        MESSAGES[kind],
        issues.filter((issue) => issue.kind === kind && keep(issue)).map(({ selector, detail }) => ({ selector, detail })),
      ),
    );
  // A contrast issue marked minor becomes advice, while one without the mark is a problem. A focus
  // issue is advice either way.
  const advises = (issue: Issue) => issue.minor === true || ADVICE.has(issue.kind);
  return { problems: told((issue) => !advises(issue)), advice: told(advises) };
}

Object.assign(window, {
  __vantleVisualAudit: audit,
  __vantleVisualBox: boxFor,
  __vantleVisualHide: hide,
  __vantleSampleBehind: judgeBehind,
  __vantleVisualFocus: judgeFocus,
  __vantleVisualMotion: judgeMotion,
  __vantleVisualProblems: sortOut,
});
