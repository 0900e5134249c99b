/** Measures texts as the platforms count them: characters as a reader sees them, and spoken words. */
import { z } from 'zod';
import { countWords } from '../../base/words';

/**
 * Holds a table of limits by kind of text, measures each given text and compares the two. A row
 * passes when no limit is broken; otherwise it carries the problems in words. The rows and a short
 * summary go back as one answer, which also tells the agent what to do next.
 */
type Range = [least: number, most: number];

/**
 * Both ends of a range are allowed values. A kind without a range is measured but not limited in
 * that respect.
 */
interface TextKind {
  chars?: Range;
  words?: Range;
  rule: string;
}

/**
 * The check by satisfies keeps the exact keys, from which the list of kinds below takes its type.
 * A new entry here is therefore offered to the agent as well.
 */
const KINDS = {
  x_post: { chars: [0, 280], rule: 'X post: at most 280 characters' },
  instagram_caption: { chars: [0, 2200], rule: 'Instagram caption: at most 2,200 characters; hook in the first 125' },
  linkedin_post: { chars: [0, 3000], rule: 'LinkedIn post: at most 3,000 characters; hook in the first 2 lines' },
  youtube_title: { chars: [0, 100], rule: 'YouTube title: at most 100 characters (aim for 60)' },
  meta_title: { chars: [50, 60], rule: 'Meta title: 50 to 60 characters' },
  meta_description: { chars: [140, 160], rule: 'Meta description: 140 to 160 characters' },
  email_subject: { chars: [30, 60], rule: 'Email subject: about 30 to 60 characters' },
  script_30_45s: { words: [70, 110], rule: '30 to 45 second script: about 70 to 110 spoken words' },
  script_60s: { words: [140, 160], rule: '60 second script: about 140 to 160 spoken words' },
  article: { rule: 'Article: word count in the requested range' },
} satisfies Record<string, TextKind>;

/**
 * Object.keys gives plain strings, while the cast keeps the names of the kinds for the type of the
 * schema.
 */
const KIND_IDS = Object.keys(KINDS) as [keyof typeof KINDS, ...(keyof typeof KINDS)[]];
const MOST_ITEMS = 40;
const LONGEST_TEXT = 20_000;
const LONGEST_LABEL = 80;

const item = z.strictObject({
  label: z.string().max(LONGEST_LABEL).describe('Which text this is, such as "Post 3" or "Script 1".'),
  kind: z.enum(KIND_IDS),
  text: z.string().max(LONGEST_TEXT).describe('The finished text, whole.'),
  min_words: z.int().min(0).optional(),
  max_words: z.int().min(0).optional(),
});

export const TEXT_CHECK = {
  name: 'text_check',
  description:
    "Measures your finished texts in code before you deliver them, characters as the platforms count them and spoken words, against each platform's limit. " +
    'Call it once with every post, caption, title, subject line and script. Fix what fails first, then show the results as a small table in your reply; never estimate counts yourself.',
  inputSchema: z.strictObject({ items: z.array(item).max(MOST_ITEMS) }),
};

/**
 * The problem is there only when pass is false.
 */
export interface TextRow {
  label: string;
  kind: string;
  characters: number;
  words: number;
  pass: boolean;
  problem?: string;
  rule: string;
}

/**
 * Splits into graphemes, its default: a thumbs-up with a skin tone counts as one, though its
 * string length is 4.
 */
const SEEN = new Intl.Segmenter();

/** Stage directions in brackets are not spoken. */
export const measure = (text: string): { chars: number; words: number } => ({
  chars: [...SEEN.segment(text)].length,
  words: countWords(text.replace(/\[[^\]]*\]/g, ' ').replace(/\([^)]*\)/g, ' ')),
});

function row({ label, kind, text, min_words, max_words }: z.infer<typeof item>): TextRow {
  // A kind outside the table has no limits; the schema doesn't let one through.
  const { chars, words: usual, rule }: TextKind = KINDS[kind] ?? { rule: '' };
  const measured = measure(text);
  // Either bound from the call replaces the kind's whole word range, not just one end. A
  // script_60s with only min_words 100 is held to 100 or more, and its usual 160 no longer
  // applies. With neither bound, a kind without a word range accepts any count.
  const [least, most] = min_words === undefined && max_words === undefined ? (usual ?? [0, Infinity]) : [min_words ?? 0, max_words ?? Infinity];
  // A test that holds leaves false or undefined, which the filter drops. A meta_title of 45
  // characters and 7 words with min_words 10 gives "45 characters, under 50; 7 words, outside
  // 10-any".
  const problems = [
    chars && measured.chars > chars[1] && `${measured.chars} characters, over ${chars[1]}`,
    chars && measured.chars < chars[0] && `${measured.chars} characters, under ${chars[0]}`,
    (measured.words < least || measured.words > most) && `${measured.words} words, outside ${least}-${most === Infinity ? 'any' : most}`,
  ].filter(Boolean);
  // An empty string means a pass, and spreading it below adds no problem key.
  const problem = problems.join('; ');
  return {
    label: label.slice(0, LONGEST_LABEL),
    kind,
    characters: measured.chars,
    words: measured.words,
    pass: !problem,
    ...(problem && { problem }),
    rule,
  };
}

export interface TextCheckAnswer {
  ok: boolean;
  summary: string;
  result: { rows: TextRow[]; note: string } | { error: string };
}

/**
 * The ok tells whether anything was measured, not whether the texts pass: failing texts still give
 * true, with the count of them in the summary.
 */
export function textCheckTool({ items }: { items?: z.infer<typeof item>[] }): TextCheckAnswer {
  if (!Array.isArray(items) || !items.length) return { ok: false, summary: 'Nothing to check.', result: { error: 'Give the texts to measure.' } };
  // Texts past the limit are left out here, and the summary counts only those measured. Calls
  // through the schema are refused before that.
  const rows = items.slice(0, MOST_ITEMS).map(row);
  const failing = rows.filter(({ pass }) => !pass).length;
  return {
    ok: true,
    summary: `Measured ${rows.length} texts: ${failing ? `${failing} to fix` : 'all within limits'}.`,
    result: { rows, note: `${failing ? 'Fix the failing texts, then measure again. ' : ''}Show these measured numbers as a small table in the reply.` },
  };
}
