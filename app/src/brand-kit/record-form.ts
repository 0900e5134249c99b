/** What the agent is shown when a brand's file is not there yet: its form, and how much text the pages hold. */
import { FAMILIES } from './direction';

/**
 * Values are either samples, such as the colours, or say what belongs there and how long it may
 * be, such as "5 words". recordForm turns the whole object into JSON for the agent, so a changed
 * key or value here changes what the agent is told. The sample must agree with itself: the shares
 * in ratio add up to 60 + 30 + 10 = 100, and their labels repeat names from the palette.
 */
const FORM = {
  name: 'Maison Levain',
  tagline: 'Bread that takes its time',
  version: '1.0',
  date: 'May 2026',
  website: 'example.com',
  contact: 'brand@example.com',
  language: 'en',
  brief: { sector: 'bakery', what: 'what it does and for whom' },
  palette: {
    primary: [{ hex: '#B5431D', name: 'Crust', use: 'where it goes, in a few words' }],
    secondary: [{ hex: '#F2B84B', name: 'Wheat', use: '1 to 3 of them; the first is the accent' }],
    neutrals: [
      { hex: '#2A1610', name: 'Oven', use: 'the darkest: text and dark pages' },
      { hex: '#FBF4E8', name: 'Flour', use: 'the lightest: backgrounds' },
    ],
    ratio: [
      { label: 'Flour', pct: 60 },
      { label: 'Crust', pct: 30 },
      { label: 'Wheat', pct: 10 },
    ],
  },
  fonts: { display: { family: 'Fraunces' }, body: { family: 'DM Sans' }, mono: { family: 'IBM Plex Mono' } },
  logo: {
    primary: 'assets/logo.svg',
    symbol: 'assets/symbol.svg',
    description: 'what it shows and why (30 words)',
    clearspace_label: 'the height of the loaf',
    min_size: '8 mm in print, 24 px on screens',
  },
  story: { mission: 'one sentence, 20 words', vision: 'one sentence', values: [{ name: 'Patience', text: '12 words; 4 values' }] },
  imagery: { images: ['assets/photo-1.jpg'], statement: 'one sentence', do: ['4 rules of 6 words'], dont: ['4 rules of 6 words'] },
  applications: {
    person: { name: 'Ana Duval', title: 'Baker', email: 'ana@example.com', phone: '+00 000 000' },
    social_headline: '5 words',
    social_sub: '5 words',
    web_nav: ['Bread', 'Shops', 'Story'],
    web_headline: '6 words',
  },
  voice: { we_are: ['4 short traits'], we_are_not: ['4 short traits'], samples: [{ bad: 'a sentence', good: 'the same, said the brand’s way; 3 pairs' }] },
  direction: {
    taste: { read: 'one sentence: who the brand is for and how it should feel', variance: 6, energy: 6, density: 5 },
    self_check: 'what in this book could belong to no other brand',
  },
};

/**
 * Built once when the module loads, so a family added to FAMILIES reaches the agent without a
 * change here. Each one reads as its id, then its name and grid in brackets.
 */
const families = Object.entries(FAMILIES)
  .map(([id, { name, grid }]) => `${id} (${name}: ${grid})`)
  .join(', ');

/**
 * The sample goes first as one line of JSON, then the rules that a sample can't show. Only the
 * typefaces differ between calls. Optional fields that are missing from the sample are named in
 * the last sentence, and the keys there for packaging, signage, ui, uniform, vehicle and
 * photography must match those that sector-pages.ts reads: a key that is spelled differently is
 * passed over and the page shows its default.
 */
export const recordForm = (typefaces: string[]): string => `${JSON.stringify(FORM)}
Take colours from brand_analyze and every fact (people, contacts, figures) from the person; leave out facts that nobody knows. Story, voice, headlines and the rules for pictures are yours to draft. Paths count from the project folder.
Typefaces that need no file: ${typefaces.join(', ')}. Any other needs "file", a font file in the project. Further roles: serif, arabic, arabic_display.
logo.symbol: one colour, without background, so that it also works as a silhouette.
direction.taste sets three dials from 1 to 10 (variance: how unexpected, energy: how loud, density: how much on a page); they choose the design family unless direction.family names one: ${families}. heritage is for Arabic brands. Without direction the book has the plain, fixed form.
Also read: name_ar, imagery.mode "none" (the person wants no pictures), direction.cover, direction.sector, direction.avoid, and in applications: packaging {cup (only where drinks are served), box, bag, line}, signage {front, blade, wayfinding, line}, ui {title, items, headline, cta}, uniform {shirt, polo, cap, role}, vehicle {side, rear, line}, photography {statement, direction}.`;
