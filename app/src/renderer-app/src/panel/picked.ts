/** Elements that the person pointed at in a previewed page, and the request that their comments become. */

export interface Picked {
  selector: string;
  text: string;
  width: number;
  height: number;
  dir: string;
}

export interface Comment extends Picked {
  note: string;
}

const LONGEST = { selector: 300, text: 90, dir: 4, quote: 60 };

/** On one line, and without the marks that stand around it: else the page's words could pass for the person's. */
const textOf = (value: unknown, longest: number) => (typeof value === 'string' ? value.slice(0, longest).replace(/\s+/g, ' ').replace(/[`"]/g, "'") : '');
const numberOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);

/** What the page's picker says. The page is a stranger, so anything may come. */
export function pickerMessage(data: unknown): Picked | 'cancel' | null {
  if (typeof data !== 'object' || data === null) return null;
  const { type, selector, text, width, height, dir } = data as Record<string, unknown>;
  if (type === 'av-pick-cancel') return 'cancel';
  if (type !== 'av-pick' || typeof selector !== 'string') return null;
  return {
    selector: textOf(selector, LONGEST.selector),
    text: textOf(text, LONGEST.text),
    width: numberOf(width),
    height: numberOf(height),
    dir: textOf(dir, LONGEST.dir),
  };
}

/** For the agent, and so in English in every window. */
export function changeRequest(page: string, device: string, comments: readonly Comment[]): string {
  return [
    `Changes to ${page}, from the preview (${device}):`,
    ...comments.map(({ selector, text, note }, index) => {
      const quote = text ? ` ("${text.slice(0, LONGEST.quote)}")` : '';
      return `${index + 1}. \`${selector}\`${quote}: ${note}`;
    }),
    'Change only these elements; keep everything else exactly as it is, then rebuild the preview and the package.',
  ].join('\n');
}
