/**
 * The facts that research has found, as labelled claims. The labels follow from the pages that were really opened: the agent
 * can't choose them.
 */

import { type Habits, numberOf } from '@agent-vantle/contract/figures';

export type SourceType = 'official' | 'vendor' | 'secondary' | 'none';
export type ClaimLabel = 'FACT' | 'ESTIMATE' | 'INFERENCE';

/** As the agent gives it. */
export interface GivenClaim {
  entity: string;
  metric: string;
  claim: string;
  value?: string;
  unit?: string;
  currency?: string;
  source_url?: string;
  /** As in "de" or "en-IN". */
  source_language?: string;
  source_date?: string;
  quote?: string;
  note?: string;
}

export interface EvidenceClaim {
  id: string;
  entity: string;
  metric: string;
  claim: string;
  /** With at least two decimals; null where there is no number, or where it isn't certain which one is meant. */
  value: string | null;
  /** The value as the source writes it; claims of earlier versions lack it. */
  written?: string;
  unit: string;
  currency: string;
  source_url: string;
  /** The page that was named, whether it counts or not; claims of earlier versions lack it. */
  named_url?: string;
  source_type: SourceType;
  source_date: string;
  quote: string;
  label: ClaimLabel;
  note: string;
  /** What other sources say instead. */
  conflict: string;
}

/** Gives the address where the page really was, if it was opened in this conversation. */
export type Opened = (url: string) => string | null;

const MOST_CLAIMS = 60;
const NOT_OPENED = 'The cited page was not opened, so it does not count as a source.';
const LABELS: Record<SourceType, ClaimLabel> = { official: 'FACT', vendor: 'FACT', secondary: 'ESTIMATE', none: 'INFERENCE' };

const clip = (value: unknown, limit: number) =>
  String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, limit);
const squash = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]/g, '');
/** Only what changes no meaning is left out: "C++" is not "C#". */
const keyPart = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\s\p{M}.,'’_-]/gu, '');
const keyOf = ({ entity, metric }: Pick<EvidenceClaim, 'entity' | 'metric'>) => `${keyPart(entity)}|${keyPart(metric)}`;

const SIGNS: [RegExp, string][] = [
  // Other dollars carry a letter: "A$".
  [/US\$|(?<![A-Z])\$/, 'USD'],
  [/€/, 'EUR'],
  [/£/, 'GBP'],
  [/¥/, 'JPY'],
  [/₹/, 'INR'],
  [/QR|ر\.ق/, 'QAR'],
  [/\bDA\b|د\.ج/, 'DZD'],
];

const SIGN = String.raw`US\$|[$€£¥₹]|QR|ر\.ق|DA|د\.ج|[A-Z]{3}`;
/** One number and nothing else that could change it: a range or "over 5" has to stay a text. */
const AMOUNT = new RegExp(String.raw`^(?:(${SIGN})\s?)?([-−]?)(\d(?:[\d.,'’\s]*\d)?)(?:[.,][-–—])?\s?([Mm]illion|[mM]|[Bb]illion|[Bb]n)?\s?(${SIGN}|%)?$`);
const CURRENCIES = new Set(Intl.supportedValuesOf('currency'));

/** How numbers are written in the language of a source. */
function habitsOf(language: string): Habits {
  try {
    const sign = language ? new Intl.NumberFormat(language).formatToParts(0.5).find(({ type }) => type === 'decimal')?.value : undefined;
    return sign === '.' || sign === ',' ? { decimal: sign } : {};
  } catch {
    return {}; // no language that this computer knows
  }
}

export function toDecimal(raw: unknown, language = ''): { value: string | null; currency: string } {
  const text = clip(raw, 200);
  const [, before = '', minus, digits = '', times = '', after = ''] = AMOUNT.exec(text) ?? [];
  const code = [before, after].find((sign) => /^[A-Z]{3}$/.test(sign));
  const isCode = code === undefined || CURRENCIES.has(code);
  const currency = SIGNS.find(([sign]) => sign.test(text))?.[1] ?? (isCode ? code : undefined) ?? '';
  const number = numberOf(digits, habitsOf(language)) ?? numberOf(digits);
  const isEnglish = !language || /^en\b/i.test(language);
  // "1.85 m" is a length, and a German "Billion" a thousand times as much.
  const isUnclear = !isCode || (/^m$/i.test(times) && !currency) || (/^b/i.test(times) && !isEnglish);
  if (number === undefined || isUnclear) return { value: null, currency };
  const factor = /^b/i.test(times) ? 1e9 : times ? 1e6 : 1;
  const value = Number((number * factor * (minus ? -1 : 1)).toPrecision(15));
  return { value: Number(value.toFixed(2)) === value ? value.toFixed(2) : String(value), currency };
}

const OFFICIAL = /(?:^|\.)(?:gov|gouv|gob|govt|mil|edu|int|ac)(?:\.[a-z]{2})?$/;
const INSTITUTIONS = /(?:^|\.)(?:europa\.eu|un\.org|who\.int|worldbank\.org|imf\.org|oecd\.org|wto\.org)$/;

export const hostOf = (url: string): string => (URL.canParse(url) ? new URL(url).hostname.toLowerCase().replace(/^www\./, '') : '');

export function sourceKind(url: string, entity: string, opened: Opened): SourceType {
  const host = hostOf(opened(url) ?? '');
  if (!host) return 'none';
  if (OFFICIAL.test(host) || INSTITUTIONS.test(host)) return 'official';
  const maker = squash(entity.trim().split(/\s+/)[0] ?? '');
  const site = squash(host.split('.').at(-2) ?? '');
  // Shorter labels are those of country domains ("co.uk"), which stand in many names.
  return maker.length >= 3 && site.length >= 3 && (site.includes(maker) || maker.includes(site)) ? 'vendor' : 'secondary';
}

export const labelFor = (source: SourceType): ClaimLabel => LABELS[source];

function build(given: GivenClaim, entity: string, metric: string, opened: Opened): Omit<EvidenceClaim, 'id'> {
  const url = clip(given.source_url, 500);
  const source = sourceKind(url, entity, opened);
  const { value, currency } = toDecimal(given.value, clip(given.source_language, 20));
  const code = clip(given.currency, 8).toUpperCase();
  const counts = source !== 'none';
  return {
    entity,
    metric,
    claim: clip(given.claim, 400) || `${entity}: ${metric}`,
    value,
    written: clip(given.value, 200),
    unit: clip(given.unit, 40),
    currency: /^[A-Z]{3}$/.test(code) ? code : currency,
    source_url: counts ? opened(url)! : '',
    named_url: url,
    source_type: source,
    source_date: clip(given.source_date, 40),
    quote: counts ? clip(given.quote, 200) : '',
    label: labelFor(source),
    note: clip(given.note, 200) || (url && !counts ? NOT_OPENED : ''),
    conflict: '',
  };
}

/** The number, and beside it the source's own way to write it where that differs. */
export function formatValue({ value, written = '', currency, unit }: Pick<EvidenceClaim, 'value' | 'written' | 'currency' | 'unit'>): string {
  const withUnit = (text: string, code: string) => [code, text, !unit || text.endsWith(unit) ? '' : unit].filter(Boolean).join(' ');
  if (value === null) return written && withUnit(written, toDecimal(written).currency || written.includes(currency) ? '' : currency);
  const [whole = '', decimals] = value.split('.');
  const digits = written.replace(/[^\d.,-]/g, '');
  // A year has no comma.
  const number = (digits === whole ? whole : whole.replace(/\B(?=(?:\d{3})+$)/g, ',')) + (decimals === '00' ? '' : `.${decimals}`);
  const isSame = Number(digits.replaceAll(',', '') || value) === Number(value);
  return withUnit(number, currency) + (isSame ? '' : ` (written "${written}")`);
}

function withConflicts(ledger: EvidenceClaim[]): EvidenceClaim[] {
  const differ = (a: EvidenceClaim, b: EvidenceClaim) =>
    a !== b && keyOf(a) === keyOf(b) && a.value !== null && b.value !== null && (a.value !== b.value || a.currency !== b.currency);
  return ledger.map((claim) => ({
    ...claim,
    conflict: ledger
      .filter((other) => differ(claim, other))
      .map((other) => `${other.id} says ${formatValue(other)}`)
      .join(', '),
  }));
}

/** The same claim from the same page takes the place of the earlier one. */
export function addClaims(ledger: EvidenceClaim[], claims: unknown, opened: Opened): { ledger: EvidenceClaim[]; added: EvidenceClaim[] } {
  const records = [...ledger];
  const touched = new Set<string>();
  for (const given of (Array.isArray(claims) ? claims : []).slice(0, MOST_CLAIMS) as GivenClaim[]) {
    const [entity, metric] = [clip(given?.entity, 80), clip(given?.metric, 120)];
    if (!entity || !metric) continue;
    const claim = build(given, entity, metric, opened);
    const index = records.findIndex((record) => keyOf(record) === keyOf(claim) && (record.named_url ?? record.source_url) === claim.named_url);
    const id = records[index]?.id ?? `C${records.length + 1}`;
    records.splice(index < 0 ? records.length : index, 1, { id, ...claim });
    touched.add(id);
  }
  const result = withConflicts(records);
  return { ledger: result, added: result.filter(({ id }) => touched.has(id)) };
}
