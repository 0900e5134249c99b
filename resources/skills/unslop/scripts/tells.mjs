#!/usr/bin/env node
// Finds the habits that make texts and pages look made by a machine:  node tells.mjs FILE...
// Reads .html .css .tsx .jsx .vue .svelte .md .txt. Each finding is a question, not a verdict.
import { readFileSync } from 'node:fs';
import { basename, extname } from 'node:path';

/** Wordings, each with what to do instead. */
const WORDING = [
  [
    /\b(?:seamless(?:ly)?|effortless(?:ly)?|elevate|unlock|unleash|empower(?:s|ing)?|supercharge|revolutioni[sz]e|game[- ]chang\w+|cutting[- ]edge|state[- ]of[- ]the[- ]art|next[- ]level|world[- ]class|best[- ]in[- ]class|delve|tapestry|testament to|robust|holistic|synerg\w+|leverage|harness the|in the realm of|ever[- ](?:evolving|changing)|fast[- ]paced)\b/gi,
    'empty word: say what it does',
  ],
  [
    /\b(?:nahtlos\w*|mühelos\w*|maßgeschneidert\w*|ganzheitlich\w*|revolutionär\w*|innovative[nrs]? Lösung\w*|auf (?:das|ein) neue[s]? Level|in der heutigen \w+ Welt)\b/gi,
    'empty word: say what it does',
  ],
  [
    /\b(?:not (?:just|only|merely)|isn['’]t (?:just|about)|more than just)\b[^.!?\n]{3,80}(?:\bbut\b|—|–|;|\. It['’]s|, it['’]s)|\bnicht nur\b[^.!?\n]{3,80}\bsondern auch\b/gi,
    '"not only this but that": say the second half',
  ],
  [/\bwhether you['’]re [^.!?\n]{3,80}\bor\b/gi, '"whether you are … or …": name the one reader'],
  [
    /\b(?:in today['’]s|in a world where|let['’]s dive|dive into|it['’]s important to note|it is worth noting|in conclusion|at the end of the day|look no further|say goodbye to|imagine a world)\b/gi,
    'warm-up: cut it',
  ],
  [/\b(?:I hope this (?:email|message) finds you well|as an AI|feel free to|don['’]t hesitate to)\b/gi, 'stock phrase: cut it'],
  [/\b(?:\w+ed|\w+ing|no \w+|zero \w+)\. (?:No|Zero|Just|Pure|Simply) [\w ]{2,20}\. /g, 'drum roll of fragments: one sentence'],
];

const LEFTOVERS = [
  [
    /lorem ipsum|\bTODO\b|\bTBD\b|your (?:company|name|text) here|\[(?:your|insert|name|company|date)[^\]]*\]|John Doe|Jane (?:Doe|Smith)|Acme\b/gi,
    'left over: fill it in or take it out',
  ],
  [/(?:\b|^)(?:\d{1,3}[kKmM]\+|\d+,000\+|99\.9+ ?%|4\.9(?:\/5| ?★)|#1 (?:in|for)|10x)|trusted by [^.<\n]{0,40}/gi, 'claim: is it true, and from whom?'],
];

/**
 * Matched against the raw text, because styles and class names stand in just those parts that
 * prose() blanks out.
 */
const LOOKS = [
  [
    /(?:linear|radial|conic)-gradient\([^;{}]*(?:#(?:667eea|764ba2|6366f1|8b5cf6|7c3aed|a855f7|4f46e5|ec4899)|indigo|violet|purple)[^;{}]*\)|\bfrom-(?:indigo|violet|purple|blue)-\d+ [^"']*\bto-(?:purple|pink|violet|indigo|fuchsia)-\d+/gi,
    'violet gradient: the colour of no brand',
  ],
  [/(?:-webkit-)?background-clip:\s*text|\bbg-clip-text\b/gi, 'gradient inside letters: one solid colour'],
  [/border-(?:left|inline-start):\s*[3-8]px solid|\bborder-l-[48]\b/gi, 'coloured edge on a card: a heading or space does it'],
  [/backdrop-filter:\s*blur|\bbackdrop-blur\b/gi, 'glass: only over something worth seeing'],
  [/:hover[^{]*\{[^}]*transform:\s*(?:translateY\(-|scale\()/gi, 'card jumps under the pointer: only things that can be clicked react, and calmly'],
  [
    /text-transform:\s*uppercase[^}]*letter-spacing|letter-spacing[^}]*text-transform:\s*uppercase|\buppercase tracking-wide/gi,
    'small spaced capitals: at most one kind of label on a page',
  ],
  [/fade-?in-?up|fadeInUp|data-aos=|IntersectionObserver/g, 'things that fade in while scrolling: content is there at once'],
];

/**
 * Signs that are drawn as plain text by default, such as ©, count only when the selector U+FE0F
 * follows and asks for the coloured form.
 */
const EMOJI = /(?:\p{Emoji_Presentation}|\p{Extended_Pictographic}\uFE0F)/gu;

/** Each pattern's finds with the line of the first. */
function search(text, rules) {
  // Gives at most one finding for a rule, however often it matches. Patterns need the g flag, as
  // matchAll throws without it.
  return rules.flatMap(([pattern, advice]) => {
    const found = [...text.matchAll(pattern)];
    if (found.length === 0) return [];
    // White space is folded so that a match running over a line break still prints on one line.
    // Repeats are shown once, though count below includes them.
    const words = [...new Set(found.map(([match]) => match.replace(/\s+/g, ' ').trim().slice(0, 50)))];
    // The line is the number of pieces before the match when split at line breaks: one break
    // before it gives 2, none gives 1.
    return [{ line: text.slice(0, found[0].index).split('\n').length, count: found.length, words: words.slice(0, 4).join(' | '), advice }];
  });
}

/** What a person reads, with as many lines as the file has. */
function prose(text, kind) {
  // Everything but line breaks turns into spaces, so offsets stay the same and search() reports
  // lines that are true for the file itself.
  const blank = (part) => part.replace(/[^\n]/g, ' ');
  if (['.md', '.txt'].includes(kind)) return text.replace(/```[\s\S]*?```/g, blank);
  // Scripts and styles must go first, with their contents. If the tags were blanked before, the
  // code between them would be left standing as prose.
  return text.replace(/<(script|style)\b[\s\S]*?<\/\1>/gi, blank).replace(/<[^>]+>/g, blank);
}

/**
 * These findings concern the text as a whole and carry no line, which makes the loop at the end
 * print the advice alone.
 */
function rhythm(words) {
  const found = [];
  const add = (advice) => found.push({ advice });
  const count = words.split(/\s+/).filter(Boolean).length;
  const dashes = (words.match(/\s?—\s?| – /g) ?? []).length;
  // Both limits must be passed: three dashes are reported in 300 words (3 > 2) but not in 600 (3 <
  // 4). An en dash counts only between spaces, which spares ranges such as 10–20.
  if (dashes > 2 && dashes > count / 150) add(`${dashes} dashes in ${count} words: most want to be a full stop, a comma or nothing`);
  const emoji = words.match(EMOJI) ?? [];
  if (emoji.length > 1) add(`${emoji.length} emoji (${[...new Set(emoji)].slice(0, 6).join(' ')}): drawn icons of one kind, or none`);
  // Pieces of three words or fewer are left out, so headings and stray fragments don't widen the
  // spread.
  const lengths = words
    .split(/[.!?]\s+/)
    .map((sentence) => sentence.trim().split(/\s+/).length)
    .filter((length) => length > 3);
  // Without sentences this divides by zero and gives NaN. That does no harm, since the check below
  // first asks for more than 12 lengths.
  const mean = lengths.reduce((sum, length) => sum + length, 0) / lengths.length;
  const spread = Math.sqrt(lengths.reduce((sum, length) => sum + (length - mean) ** 2, 0) / lengths.length);
  // The spread is the standard deviation, measured against the mean: at 15 words on average, it is
  // reported below 4.5.
  if (lengths.length > 12 && spread < mean * 0.3) add(`all sentences have about ${Math.round(mean)} words: let short ones stand between long ones`);
  // Finds "fast, small and simple", with or without a comma before the last joining word, in
  // English, German, French and Spanish.
  const threes = words.match(/\b[\p{L}-]+, [\p{L}-]+,? (?:and|und|et|y) [\p{L}-]+\b/gu) ?? [];
  if (threes.length > 2 && threes.length > count / 200)
    add(`${threes.length} lists of three (${threes.slice(0, 3).join(' | ')}): name what counts, be it one or four`);
  return found;
}

/**
 * Single uses are ordinary, so these checks count over the whole file and speak up only when a
 * pattern piles up.
 */
function layout(text) {
  const found = [];
  const radii = text.match(/border-radius:\s*(?:1[2-9]|2\d)px|\brounded-(?:xl|2xl|3xl)\b/g) ?? [];
  const shadows = text.match(/box-shadow:|\bshadow-(?:md|lg|xl|2xl)\b/g) ?? [];
  // Both counts must reach five. Many round corners without shadows, or the reverse, are not
  // reported.
  if (radii.length > 4 && shadows.length > 4)
    found.push({ advice: `${shadows.length} shadows on round boxes: order by space, type and lines instead of cards` });
  const centred = text.match(/text-align:\s*center|\btext-center\b/g) ?? [];
  if (centred.length > 5) found.push({ advice: `${centred.length} centred blocks: text that is read starts at one edge` });
  const threes = text.match(/repeat\(3,\s*(?:minmax\([^)]*\)|1fr)\)|repeat\(auto-fit,\s*minmax|\bgrid-cols-3\b/g) ?? [];
  if (threes.length > 1) found.push({ advice: `${threes.length} rows of equal cards: give the sections shapes that follow what they say` });
  return found;
}

/**
 * Remembered instead of stopping, so that one unreadable file doesn't keep the others from being
 * checked.
 */
let failed = false;
for (const file of process.argv.slice(2)) {
  try {
    const text = readFileSync(file, 'utf8');
    const kind = extname(file).toLowerCase();
    // A stylesheet has no prose: the empty text makes the wording and rhythm checks find nothing.
    // Endings other than .md and .txt are treated as markup.
    const words = kind === '.css' ? '' : prose(text, kind);
    // Markdown and plain text skip the style checks, so an article that quotes CSS isn't taken for
    // a page.
    const looks = ['.md', '.txt'].includes(kind) ? [] : [...search(text, LOOKS), ...layout(text)];
    const found = [...search(words, [...WORDING, ...LEFTOVERS]), ...rhythm(words), ...looks];
    console.log(`${basename(file)}: ${found.length > 0 ? `${found.length} to look at` : 'nothing found'}`);
    // Lines start at 1, so a missing line is the sign of a finding about the whole file.
    for (const { line, count, words: examples, advice } of found)
      console.log(line ? `  line ${line}${count > 1 ? ` (${count} times)` : ''}: ${examples}  ->  ${advice}` : `  ${advice}`);
  } catch (error) {
    // File system errors carry a code and are reported for that file. An error without one is a
    // fault in the program and ends the run.
    if (!error.code) throw error;
    console.error(error.message);
    failed = true;
  }
}
if (process.argv.length < 3) console.error('Usage: tells.mjs FILE...');
// Findings don't change the exit code: it is 1 only when a file couldn't be read or none was
// named.
process.exitCode = failed || process.argv.length < 3 ? 1 : 0;
