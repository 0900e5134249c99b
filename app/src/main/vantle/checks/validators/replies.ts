/** Numbers and claims in a reply that nothing backs: counts nobody measured, percentages nobody computed, "it is not published". */

export interface MeasuredRow {
  /**
   * Identifies the text: a later row with the same label replaces the earlier one, and the label
   * is also what is looked for in the final text.
   */
  label: string;
  pass: boolean;
  /**
   * Used when `pass` is false; a missing or empty one becomes "outside its limit".
   */
  problem?: string;
  text: string;
  /**
   * Without it, the numbers in the final text are not compared for this row.
   */
  chars?: number;
  words?: number;
}

const MOST = 8;
const squash = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase();
/**
 * Labels are free text, so a name like "Title (EN)" must lose its special meaning before it goes
 * into a pattern.
 */
const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
const numberOf = (text: string) => Number(text.replaceAll(',', ''));

/**
 * Reads up to three numbers behind the label, as in a table row. With 28 characters and 5 words
 * measured, "Headline | 30 | 6" is a finding, while "Headline | 28 | 30" passes, since one right
 * number is enough and the other may be a limit. A label without numbers behind it gives nothing.
 */
function wrongCounts({ label, chars, words }: MeasuredRow, finalText: string): string[] {
  if (chars === undefined) return [];
  const shown = new RegExp(`${escaped(label)}[^\\d\\n]{0,40}((?:\\d[\\d,]*\\D{0,24}){1,3})`, 'gi');
  return [...finalText.matchAll(shown)].flatMap(([, cells = '']) => {
    const numbers = (cells.match(/\d[\d,]*/g) ?? []).map(numberOf);
    if (numbers.some((number) => number === chars || number === words)) return [];
    const measured = `${chars} characters, ${words ?? 0} words`;
    return [`${label}: the table shows ${numbers.join(' / ')} but the measured counts are ${measured}; copy the measured numbers`];
  });
}

/** Whether the texts that were measured are the ones delivered, with the numbers that were measured. */
export function unmeasured(rows: MeasuredRow[], finalText: string): string[] {
  const final = squash(finalText);
  // The map keeps the last row for each label, so a text that was too long and passed when
  // measured again is no longer held against the reply.
  const latest = [...new Map(rows.map((row) => [row.label, row])).values()];
  const findings = latest.flatMap((row) => {
    const { label, pass, problem, text } = row;
    // Compares the first 120 characters, with spaces and case evened out. Texts under 20
    // characters are left out, as is an empty final text, and a failed row gets its own finding
    // instead.
    const isOther = pass && final !== '' && text.trim().length >= 20 && !final.includes(squash(text).slice(0, 120));
    return [
      ...(isOther ? [`${label}: the measured text is not the text in the final file; measure the final text`] : []),
      ...(pass ? [] : [`${label}: ${problem || 'outside its limit'}; fix it and measure the final text again`]),
      ...wrongCounts(row, finalText),
    ];
  });
  return findings.slice(0, MOST);
}

export function unmeasuredCounts(reply: string, measuredCount: number): string[] {
  // A single count may come from the request, such as a limit, so a finding takes at least two.
  // Any measurement at all turns this check off.
  const stated = reply.match(/\b\d{1,5} *(?:characters?|chars?|caract[èe]res|words|mots)\b/gi)?.length ?? 0;
  if (stated < 2 || measuredCount > 0) return [];
  return [`the reply states ${stated} character or word counts that were not measured; measure the final texts in code and copy those numbers`];
}

const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;

/**
 * For "a 60-second video" with marks at 0:00, 0:15 and 0:40, the last is 40, short of 57, so the
 * finding asks to extend 0:40 to 1:00.
 */
export function shortScripts(request: string, text: string): string[] {
  const asked = /\b(\d{2,3})[- ]?(?:seconds?|secs?|s)\b[^.\n]{0,30}?\b(script|video|reel|intro)/i.exec(request);
  const target = Number(asked?.[1]);
  const marks = [...text.matchAll(/\b(\d{1,2}):(\d{2})\b/g)].map(([, minutes, seconds]) => Number(minutes) * 60 + Number(seconds));
  // Marks over 30 seconds past the target are ignored, so a time of day like 9:30, read as 570
  // seconds, does not pass for the end. Without marks the maximum is -Infinity, which the lower
  // bound below rejects.
  const last = Math.max(...marks.filter((mark) => mark <= target + 30));
  // A last mark under a third of the target is taken as no timing of the script at all.
  if (!asked || last >= target - 3 || last < target / 3) return [];
  return [`the ${target}-second ${asked[2]} ends at ${clock(last)}; extend its timing to ${clock(target)}`];
}

const PERCENT = /(-?\d{1,3}(?:[.,]\d{1,4})?) ?%/g;
const COMPARES =
  /\b(?:higher|lower|more|less|mark-?up|margin|savings?|discount|increase|decrease|growth|grew|rose|fell|drop|change|cheaper|dearer|up|down)\b|زيادة|انخفاض|هامش|توفير|hausse|baisse|marge|économie|remise/i;
/**
 * Catches the first number of "10 to 15%", which has no percent sign of its own and would be
 * missed by `PERCENT`.
 */
const RANGE = /(-?\d{1,3}(?:[.,]\d{1,4})?) ?%? ?(?:to|-|–|à|إلى) ?-?\d{1,3}(?:[.,]\d{1,4})? ?%/g;
const DIVISION = /(\d+(?:\.\d+)?) *[÷/] *(\d+(?:\.\d+)?) *[=≈~] *\**\+?(-?\d{1,3}(?:[.,]\d{1,4})?) ?%/g;
const TOLERANCE = 0.06;
const isNear = (a: number, b: number) => Math.abs(a - b) <= TOLERANCE;
const decimal = (text: string) => Number(text.replace(',', '.'));

/** Percentages for which the reply shows a division that yields them. */
function computedIn(reply: string): number[] {
  return [...reply.matchAll(DIVISION)].flatMap(([, part, whole, percent = '']) => {
    const decimals = /[.,](\d+)/.exec(percent)?.[1]?.length ?? 0;
    // The allowance grows with the rounding shown: for 1 / 3, "33%" may be off by 0.56 and "33.3%"
    // by 0.11, so both hold, while "34%" does not. A division by zero backs nothing.
    const isRight = Number(whole) !== 0 && Math.abs((Number(part) / Number(whole)) * 100 - decimal(percent)) <= TOLERANCE + 0.5 * 10 ** -decimals;
    return isRight ? [decimal(percent)] : [];
  });
}

export function unverifiedPercents(reply: string, sources: string): string[] {
  const stated = [...sources.matchAll(PERCENT)].map(([, value = '']) => decimal(value));
  // Each number of the sources also counts times 100, so that a ratio of 0.25 backs "25%".
  const numbers = (sources.match(/-?\d+(?:\.\d+)?/g) ?? []).flatMap((number) => [Number(number), Number(number) * 100]);
  const grounded = [...stated, ...numbers, ...computedIn(reply)];
  // Keyed by value, so a percentage that is repeated is reported once, with the first sentence it
  // stood in.
  const open = new Map<number, string>();
  for (const sentence of reply.split(/(?<=[.!?؟\n])\s+/)) {
    // A percentage in a sentence that compares nothing is let through, with or without a source.
    if (!COMPARES.test(sentence)) continue;
    for (const [, text = ''] of [...sentence.matchAll(RANGE), ...sentence.matchAll(PERCENT)]) {
      const value = decimal(text);
      if (!open.has(value) && !grounded.some((known) => isNear(known, value))) open.set(value, `${value}% ("${sentence.trim().slice(0, 90)}")`);
    }
  }
  if (!open.size) return [];
  return [
    `these percentages were not computed: ${[...open.values()].slice(0, 4).join('; ')}. Compute each with the run_code tool, print them and use only the printed values: ` +
      'change = (new − old) / old; markup = (price − cost) / cost; saving = (old − new) / old; "A is X% lower than B" takes B as the base. ' +
      'Drop any comparison that was not asked for.',
  ];
}

const COUNT_IN_MONEY =
  /\b(?:USD|QAR|EUR|GBP|SAR|AED|DZD|MAD|[$€£])\b ?\d+(?:[.,]\d+)?\s+(?:users?|seats?|members?|persons?|people|items?|units?|projects?|accounts?|licen[cs]es?)\b/i;

/**
 * Finds a currency in front of a counted thing, as in "USD 2 users", and reports the first such
 * place.
 */
export function currencyOnCounts(text: string): string[] {
  const [match] = COUNT_IN_MONEY.exec(text) ?? [];
  return match ? [`"${match}" puts a currency on a count; write the count alone (for example "2 users") and the price separately`] : [];
}

/**
 * Has no `g` flag on purpose of use: the same pattern is run on the reply and then on the sources,
 * and with the flag the second search would begin where the first one ended.
 */
const ABSENT = new RegExp(
  [
    '\\b(?:is|are|was|were) not (?:publicly )?(?:published|listed|disclosed|available (?:online|publicly))\\b',
    "\\b(?:do|does)(?: not|n['’]t) (?:publish|exist)\\b",
    '\\bnot publicly (?:published|listed|available)\\b',
    '\\bno such (?:plan|tier|product|option|page)\\b',
    "غير\\s+منشور|لا\\s+يوجد\\s+سعر|non publiés?|non publies?|n['’]existe pas",
  ].join('|'),
  'i',
);

export function unprovenAbsence(reply: string, sources: string): string[] {
  const [claim] = ABSENT.exec(reply) ?? [];
  // Any wording of absence in the sources is enough, even if it speaks of something else than the
  // claim.
  if (!claim || ABSENT.test(sources)) return [];
  return [
    `the reply says "${claim}" but no source says so. Write instead that you could not retrieve the figure from the page, and name the page. When it has a billing toggle, tabs or a region selector, open it with the site snapshot tool and read the other view before you conclude.`,
  ];
}

/** Words of visual work. */
export const NEEDS_IMAGES = new RegExp(
  [
    '\\b(?:images?|photos?|pictures?|visuals?|graphics?|illustrations?|designs?|posters?|flyers?|banners?|thumbnails?|logos?|mock-?ups?|websites?|landing|web ?page|site|slides?|decks?|presentations?|carousels?|posts? (?:at|for instagram|graphics)|instagram (?:posts?|stories)|stories|menus?|brochures?|covers?)\\b',
    'صور|تصميم|موقع|شعار|بوستر|visuel|affiche',
  ].join('|'),
  'i',
);
