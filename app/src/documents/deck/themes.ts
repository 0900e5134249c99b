/** The designer's eight themes, their colour arithmetic, and the choice of a theme by topic. */
import { contrast, rgbOf } from '@agent-vantle/contract/contrast';

/** Colours are six upper-case hexadecimal digits. */
export interface DeckTheme {
  mood?: string;
  /**
   * darker and lighter go by this flag and not by bg, so the two have to agree.
   */
  dark: boolean;
  bg: string;
  /** Panels and cards. */
  surface: string;
  text: string;
  muted: string;
  accent: string;
  accent2: string;
  /**
   * White in the light themes, and the same as bg in the dark ones.
   */
  onAccent: string;
  /** Fonts of headings and of running text. */
  head: string;
  body: string;
}

/**
 * With satisfies, the entries are checked against DeckTheme while their keys stay literal, so
 * ThemeName is the union of these names and grows with each theme added here.
 */
export const THEMES = {
  ink: {
    mood: 'clean corporate',
    dark: false,
    bg: 'FFFFFF',
    surface: 'F1F4F9',
    text: '0F172A',
    muted: '475569',
    accent: '2563EB',
    accent2: 'F59E0B',
    onAccent: 'FFFFFF',
    head: 'Calibri',
    body: 'Calibri',
  },
  midnight: {
    mood: 'dark, technical, premium',
    dark: true,
    bg: '0B1220',
    surface: '17223A',
    text: 'F1F5F9',
    muted: 'CBD5E1',
    accent: '38BDF8',
    accent2: 'FBBF24',
    onAccent: '0B1220',
    head: 'Trebuchet MS',
    body: 'Calibri',
  },
  ivory: {
    mood: 'editorial, warm, thoughtful',
    dark: false,
    bg: 'FAF6EF',
    surface: 'EFE6D6',
    text: '2B2118',
    muted: '5C4A3A',
    accent: 'A8461F',
    accent2: '2F6B5E',
    onAccent: 'FFFFFF',
    head: 'Georgia',
    body: 'Calibri',
  },
  forest: {
    mood: 'natural, sustainable, calm',
    dark: false,
    bg: 'F3F6F1',
    surface: 'E0EADB',
    text: '14251A',
    muted: '3F5546',
    accent: '2F7D4F',
    accent2: 'B7791F',
    onAccent: 'FFFFFF',
    head: 'Georgia',
    body: 'Calibri',
  },
  ocean: {
    mood: 'trustworthy, health, finance',
    dark: false,
    bg: 'F5F8FC',
    surface: 'E1EBF6',
    text: '0B2545',
    muted: '3C5372',
    accent: '0E7490',
    accent2: 'E76F51',
    onAccent: 'FFFFFF',
    head: 'Trebuchet MS',
    body: 'Calibri',
  },
  charcoal: {
    mood: 'bold, modern, startup',
    dark: true,
    bg: '18181B',
    surface: '27272A',
    text: 'FAFAFA',
    muted: 'D4D4D8',
    accent: 'A3E635',
    accent2: '22D3EE',
    onAccent: '18181B',
    head: 'Arial',
    body: 'Arial',
  },
  coral: {
    mood: 'energetic, marketing, consumer',
    dark: false,
    bg: 'FFF8F4',
    surface: 'FFE6DA',
    text: '1F1A2E',
    muted: '4A4458',
    accent: 'D9480F',
    accent2: '3D5A80',
    onAccent: 'FFFFFF',
    head: 'Trebuchet MS',
    body: 'Calibri',
  },
  royal: {
    mood: 'dark, elegant, events and education',
    dark: true,
    bg: '1B1446',
    surface: '2A2163',
    text: 'F5F3FF',
    muted: 'DDD6FE',
    accent: 'F472B6',
    accent2: 'FCD34D',
    onAccent: '1B1446',
    head: 'Georgia',
    body: 'Calibri',
  },
} satisfies Record<string, DeckTheme>;

export type ThemeName = keyof typeof THEMES;
export const THEME_NAMES = Object.keys(THEMES) as ThemeName[];
/**
 * Own keys only: with the in operator, a name such as "toString" would pass as a theme.
 */
export const isTheme = (name: string): name is ThemeName => Object.hasOwn(THEMES, name);

/**
 * One partner for each light theme; a light theme that is added without one gets midnight.
 */
const DARK_FOR: Partial<Record<ThemeName, ThemeName>> = { ink: 'midnight', forest: 'midnight', ocean: 'midnight', ivory: 'royal', coral: 'charcoal' };
/**
 * Not the reverse of DARK_FOR, as several light themes share a dark one: forest goes to midnight,
 * but midnight goes back to ink.
 */
const LIGHT_FOR: Partial<Record<ThemeName, ThemeName>> = { midnight: 'ink', charcoal: 'ink', royal: 'ivory' };
export const darker = (name: ThemeName): ThemeName => (THEMES[name].dark ? name : (DARK_FOR[name] ?? 'midnight'));
export const lighter = (name: ThemeName): ThemeName => (THEMES[name].dark ? (LIGHT_FOR[name] ?? 'ink') : name);

/**
 * Rounding comes first, as toString(16) would write a fraction's digits too. The padding keeps 5
 * as "05"; without it a colour would have fewer than six digits.
 */
const hexOf = (channels: number[]) =>
  channels
    .map((value) =>
      Math.min(255, Math.max(0, Math.round(value)))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')
    .toUpperCase();

/**
 * t is the share of b: 0 gives a and 1 gives b. Half of black and white is 127.5 in each channel,
 * rounded to 128, so "808080".
 */
export function mix(a: string, b: string, t: number): string {
  const to = rgbOf(b);
  return hexOf(rgbOf(a).map((value, channel) => value + (to[channel] - value) * t));
}

/**
 * White has to win outright; on a tie the near-black is taken.
 */
export const readableOn = (fill: string) => (contrast('FFFFFF', fill) > contrast('111111', fill) ? 'FFFFFF' : '111111');

/**
 * A straight line through the RGB cube, from 0 for equal colours to about 442 between black and
 * white. APART is measured on this scale.
 */
const distance = (one: string, other: string): number => {
  const channels = rgbOf(other);
  return Math.hypot(...rgbOf(one).map((value, index) => value - channels[index]));
};

/** As many colours as a deck's file has places for. */
const PLACES = 6;
/** What two areas need to be told from each other. */
const APART = 30;
/** For brands of one colour, whose shades are soon used up. */
const OTHERS = ['4E79A7', 'E15759', '59A14F', 'B07AA1', 'EDC948', '76B7B2', '9C755F', 'FF9DA7', '2F4B7C', '8CD17D', 'D37295', 'B6992D'];

/** The colours of chart series and slices: at least six, and as many as are needed, no two alike. */
export function chartColors({ accent, accent2, text, bg, muted }: DeckTheme, count = PLACES): string[] {
  // The accent goes in untested, so the first series has it whatever the background is.
  const chosen = [accent];
  // How far a colour is from the background and from what has been chosen so far. It has to be
  // reckoned anew after each push, and it is 0 for a colour already chosen.
  const room = (color: string) => Math.min(...[bg, ...chosen].map((other) => distance(color, other)));
  // The order counts: each candidate is measured against those accepted before it, so an accent2
  // close to the accent is left out and the next one gets its chance.
  for (const color of [accent2, mix(accent, text, 0.45), mix(accent2, bg, 0.35), mix(accent, bg, 0.5), muted]) if (room(color) >= APART) chosen.push(color);
  // Twelve shades: three shares of two colours, each towards the text and towards the background.
  const shades = [0.25, 0.5, 0.7].flatMap((share) => [accent, accent2].flatMap((color) => [mix(color, text, share), mix(color, bg, share)]));
  const farthest = (colors: string[]) => colors.reduce((best, color) => (room(color) > room(best) ? color : best));
  // Each round adds exactly one colour. At most six are there before it, so the result is as long
  // as the larger of six and count.
  while (chosen.length < Math.max(PLACES, count)) {
    const shade = farthest(shades);
    // The minimum distance is asked of the shades only. Once the best of them is too close, OTHERS
    // compete as well, and the farthest of all is taken.
    chosen.push(room(shade) >= APART ? shade : farthest([...shades, ...OTHERS]));
  }
  return chosen;
}

/** In order: the first theme whose words occur wins. English words match at a word's start, Arabic stems anywhere. */
const TOPICS: [ThemeName, RegExp][] = [
  ['forest', /\b(?:sustainab|climate|green|nature|farm|agri|forest|environment|eco\b)|زراع|بيئ|استدام/],
  ['charcoal', /\b(?:startup|pitch|seed round|series a|investor|disrupt|ai\b|saas|venture)|ناشئ|مستثمر/],
  ['ocean', /\b(?:health|medical|clinic|hospital|bank|financ|insurance|quarter|q[1-4]\b|revenue|budget)|صح|مال|مصرف|ربع/],
  ['coral', /\b(?:marketing|campaign|brand|social media|consumer|retail|launch)|تسويق|حملة/],
  ['ivory', /\b(?:history|culture|research|story|book|essay|literature|art\b)|تاريخ|ثقاف|بحث/],
  ['royal', /\b(?:gala|event|wedding|award|course|lesson|education|school|university)|حفل|تعليم|جامعة|درس/],
  ['midnight', /\b(?:security|cyber|cloud|engineering|architecture|data\b|devops)|أمن|هندسة|بيانات/],
];

interface Topic {
  /**
   * With "auto", pickTheme decides by the titles.
   */
  theme: ThemeName | 'auto';
  title?: string;
  subtitle?: string;
  author?: string;
  slides: readonly { title?: string }[];
}

/** The theme that a deck is drawn in. */
export function themeOf(outline: Topic & { look?: DeckTheme & { name: string } }): { name: string; t: DeckTheme } {
  const name = pickTheme(outline);
  // A look of the outline's own comes before the named theme, which then counts for nothing.
  return outline.look ? { name: outline.look.name, t: outline.look } : { name, t: THEMES[name] };
}

export function pickTheme({ theme, title, subtitle, author, slides }: Topic): ThemeName {
  if (theme !== 'auto') return theme;
  // The patterns are in lower case and have no i flag, hence the lower-casing. Titles that are
  // undefined join as empty text. Points and notes are not looked at.
  const topic = [title, subtitle, author, ...slides.map((slide) => slide.title)].join(' ').toLowerCase();
  // "Climate budget" fits both forest and ocean and gets forest, which stands first in TOPICS.
  // Without any match it is ink.
  return TOPICS.find(([, words]) => words.test(topic))?.[0] ?? 'ink';
}
