/** The rules that every style keeps, each broken one told in a sentence. */
import { contrast } from '@agent-vantle/contract/contrast';
import { rowOf } from './catalog';
import { guideOf, SECTIONS, splitGuide } from './guide';
import { FEATURED, SHORT_NAMES, type StyleSource } from './source';
import { templatePage } from './template';
import { tokensCss, tokensOf } from './tokens';

/**
 * Compared by position, so a featured style needs these eight first and in this order. More roles
 * may follow them.
 */
const FEATURED_ROLES = ['display-xl', 'display-lg', 'display-md', 'headline', 'subhead', 'body-lg', 'body', 'caption'];
/**
 * Six lowercase digits: #ffffff passes, while #FFF, #FFFFFF and rgba(...) don't.
 */
const HEX = /^#[0-9a-f]{6}$/;

/** Text that people read on each ground; the accent carries short words in a strong weight. */
const READABLE: [keyof StyleSource['short'], keyof StyleSource['short'], number][] = [
  ['fg', 'bg', 7],
  ['fg', 'surface', 7],
  ['muted', 'bg', 4.5],
  ['on-accent', 'accent', 3.4],
];

/**
 * Both ends count as within. The colour count below borrows this check by making a string of that
 * many spaces, so 9 and 47 colours pass, 8 and 48 don't.
 */
const within = (text: string, least: number, most: number) => text.length >= least && text.length <= most;

/**
 * Each entry is false when its rule is kept and a sentence when it is broken; faultsOf drops the
 * false ones. The lists of rules may be empty, but otherwise need exactly three entries for a
 * featured style and four for a product style.
 */
function catalogFaults(style: StyleSource): (string | false)[] {
  const row = rowOf(style);
  const featured = style.category === FEATURED;
  const rules = featured ? 3 : 4;
  return [
    !within(style.summary, 54, 115) && `The summary has ${style.summary.length} characters, not 54 to 115.`,
    row.fonts.length === 0 && 'It names no web font.',
    // Featured stacks begin with theirs.
    style.category !== FEATURED &&
      Object.values(style.fonts).some((stack) => /\b(?:system-ui|serif)\b.*'/.test(stack)) &&
      'A system typeface hides its web font.',
    ![0, rules].includes(style.do.length) && `It has ${style.do.length} rules to follow.`,
    ![0, rules].includes(style.dont.length) && `It has ${style.dont.length} rules to avoid.`,
    ...style.do.map((rule) => !within(rule, featured ? 36 : 45, featured ? 80 : 219) && `"${rule}" has the wrong length.`),
    ...style.dont.map((rule) => !within(rule, featured ? 21 : 35, featured ? 50 : 204) && `"${rule}" has the wrong length.`),
    ...style.dont.map((rule) => !rule.startsWith(featured ? 'No ' : "Don't ") && `"${rule}" doesn't begin as the others do.`),
    ...row.palette.map(([name, value]) => !HEX.test(value) && `${name} is in the palette but not a hex colour.`),
  ];
}

/**
 * Looks at the names as tokensOf gives them, since two colours or steps could end in the same one.
 * The message names the first repeat: in --a, --b, --a the third has index 2 but is first found at
 * 0, so it tells of --a.
 */
function tokenFaults(style: StyleSource): (string | false)[] {
  const { colours, short, type } = style;
  const names = tokensOf(style).map(([name]) => name);
  return [
    !within(' '.repeat(colours.length), 9, 47) && `It has ${colours.length} colours.`,
    new Set(names).size < names.length && `It names ${names.find((name, index) => names.indexOf(name) !== index)} twice.`,
    ...SHORT_NAMES.map((name) => !/^(#[0-9a-f]{6}|rgba\(.+\))$/.test(short[name]) && `--${name} is "${short[name]}".`),
    ...READABLE.map(([ink, ground, least]) => {
      // The unrounded ratio is compared with the least one; rounding to one decimal is for the
      // message.
      const found = contrast(short[ink], short[ground]);
      return found < least && `--${ink} on --${ground} has a contrast of ${found.toFixed(1)}, not ${least}.`;
    }),
    ...colours.map(({ name, use }) => !use && `Nothing says what ${name} is for.`),
    style.category === FEATURED && FEATURED_ROLES.some((role, index) => type[index]?.name !== role) && 'Its type roles differ from the other templates.',
    style.category !== FEATURED && (type.length < 8 || type.length > 20) && `It has ${type.length} type roles.`,
    tokensCss(style).length >= 5_000 && `tokens.css has ${tokensCss(style).length} characters.`,
  ];
}

function guideFaults(style: StyleSource): (string | false)[] {
  const guide = guideOf(style);
  // Joined and compared as one string, so a missing, added, renamed or moved section breaks the
  // same rule.
  const found = splitGuide(style.guide).map(([title]) => title);
  const known = new Set(tokensOf(style).map(([name]) => name));
  // Finds names that stand alone between backticks. The search runs over the finished guide, so
  // the names that guideOf writes into its tables are checked along with those in the style's own
  // words.
  const named = [...guide.matchAll(/`(--[a-z][a-z0-9-]+)`/g)].map((match) => match[1]!);
  return [
    found.join() !== SECTIONS.join() && `The guide's sections are ${found.join(', ')}.`,
    guide.length >= 12_000 && `DESIGN.md has ${guide.length} characters.`,
    ...named.map((name) => !known.has(name) && `The guide names ${name}, which is no token.`),
  ];
}

/**
 * A product style is done after the first line and a featured one without a template after the
 * second, so the page is built just for a style that has one.
 */
function templateFaults(style: StyleSource): (string | false)[] {
  if (style.category !== FEATURED) return [style.template !== undefined && 'Only a featured style has a template.'];
  if (!style.template) return ['It has no template.'];
  const page = templatePage(style);
  // A name followed by a colon counts as set wherever it stands in the page, be it in the tokens,
  // a later rule or a style attribute.
  const set = new Set([...page.matchAll(/(--[a-z][a-z0-9-]*)\s*:/g)].map((match) => match[1]));
  // A var() with a fallback counts as a read too: var(--x, 0) needs --x to be set somewhere. The
  // set makes a name that is read often appear in one sentence.
  const read = new Set([...page.matchAll(/var\((--[a-z][a-z0-9-]*)/g)].map((match) => match[1]!));
  return [
    page.length >= 90_000 && `The template has ${page.length} characters.`,
    !page.includes(tokensCss(style).trim()) && "The template doesn't begin its styles with the tokens.",
    ...[...read].map((name) => !set.has(name) && `The template reads ${name}, which nothing sets.`),
  ];
}

/**
 * An empty array means that the style keeps all the rules.
 */
export function faultsOf(style: StyleSource): string[] {
  return [catalogFaults, tokenFaults, guideFaults, templateFaults]
    .flatMap((look) => look(style))
    .filter((fault) => fault !== false)
    .map((fault) => `${style.id}: ${fault}`);
}
