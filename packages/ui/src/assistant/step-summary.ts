/** Sums a turn's steps up in one line, such as "Read files, ran a command, and 2 more steps". */
import { toolName } from '@agent-vantle/contract';
import { EN_STRINGS, type UiStrings } from '../strings';

export type StepKind = 'read' | 'write' | 'shell' | 'web' | 'docCreate' | 'docEdit' | 'images' | 'imageSearch' | 'share' | 'browser' | 'skill' | 'helper';

/**
 * `comma` may be missing, and then `stepSummary` joins with ', '.
 */
export type StepWords = Record<StepKind, string> & { usedApp(name: string): string; more(list: string, n: number): string; comma?: string };

export const stepWords = (strings: UiStrings): StepWords => ({
  read: strings.stepRead,
  write: strings.stepWrite,
  shell: strings.stepShell,
  web: strings.stepWeb,
  docCreate: strings.stepDocCreate,
  docEdit: strings.stepDocEdit,
  images: strings.stepImages,
  imageSearch: strings.stepImageSearch,
  share: strings.stepShare,
  browser: strings.stepBrowser,
  skill: strings.stepSkill,
  helper: strings.stepHelper,
  usedApp: strings.stepUsedApp,
  more: strings.stepMore,
  comma: strings.comma,
});

export const STEP_WORDS: StepWords = stepWords(EN_STRINGS);

const DOCUMENTS = '(?:document|spreadsheet|presentation)';
/**
 * The first pattern that fits decides. They match the whole name, except `images`, which also
 * takes a name with something before an underscore: `x_generate_image` is an `images` step.
 */
const KINDS: [StepKind, RegExp][] = [
  ['read', /^(?:read|glob|grep|list|ls|view|document_read)$/],
  ['write', /^(?:write|edit|patch|multiedit|compose_image)$/],
  ['shell', /^(?:shell|bash)$/],
  ['web', /^(?:webfetch|web_fetch|web_search|websearch)$/],
  ['docCreate', new RegExp(`^(?:${DOCUMENTS}_(?:create|update)|archive_(?:create|update|extract))$`)],
  ['docEdit', new RegExp(`^${DOCUMENTS}_edit$`)],
  ['images', /(?:^|_)(?:media_generate|images?_(?:generate|create|imagine)|(?:generate|create)_images?|imagine|text_to_image)$/],
  ['imageSearch', /^media_(?:search|pick)$/],
  ['share', /^deliverables$/],
  ['browser', /^(?:browser_.*|page_check)$/],
  ['skill', /^skill$/],
  ['helper', /^(?:subagent|task)$/],
];

export function stepKind(tool: string): StepKind | '' {
  // Lower-cased, as the patterns hold small letters only.
  const name = toolName(tool).toLowerCase();
  return KINDS.find(([, names]) => names.test(name))?.[0] ?? '';
}

const LISTED = 2;

export function stepSummary(names: string[], words: StepWords = STEP_WORDS, appOf?: (tool: string) => string | null | undefined): string {
  // Taken out before the count, so these steps appear neither in the list nor among the rest.
  const steps = names.filter((name) => !/(?:^|_)todo_update$/.test(name));
  const phrases = steps.map((name) => {
    const app = appOf?.(name);
    if (app) return words.usedApp(app);
    const kind = stepKind(name);
    // An unknown tool gives '', which drops out of the list but still counts in `steps`.
    return kind && words[kind];
  });
  // The set keeps the order in which the phrases first came, so the line names the earliest two.
  const listed = [...new Set(phrases.filter(Boolean))].slice(0, LISTED);
  // Only unknown tools, or no steps: no line at all rather than a bare count.
  if (!listed.length) return '';
  const list = listed.join(words.comma ?? ', ');
  // Counts steps, not phrases: the kinds read, read, shell, write list two phrases and leave 4 - 2
  // = 2, the second read among them.
  const rest = steps.length - listed.length;
  const line = rest > 0 ? words.more(list, rest) : list;
  return line.charAt(0).toUpperCase() + line.slice(1);
}
