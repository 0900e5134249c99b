/**
 * The facts that research has found, as labelled claims. The labels follow from the pages that were really opened: the agent
 * can't choose them.
 */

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
  source_date?: string;
  quote?: string;
  note?: string;
}

export interface EvidenceClaim {
  /**
   * "C1", "C2" and so on; it stays the same when a newer claim takes the place of this one, so
   * that a conflict text can refer to it.
   */
  id: string;
  entity: string;
  metric: string;
  claim: string;
  /** With exactly two decimals; null for a claim without a number. */
  value: string | null;
  unit: string;
  currency: string;
  /**
   * Empty unless the page was opened; the quote follows the same rule.
   */
  source_url: string;
  source_type: SourceType;
  source_date: string;
  quote: string;
  label: ClaimLabel;
  note: string;
  /** What other sources say instead. */
  conflict: string;
}

/** Tells whether the page was opened in this conversation. */
export type Opened = (url: string) => boolean;

const MOST_CLAIMS = 60;
const NOT_OPENED = 'The cited page was not opened, so it does not count as a source.';
const LABELS: Record<SourceType, ClaimLabel> = { official: 'FACT', vendor: 'FACT', secondary: 'ESTIMATE', none: 'INFERENCE' };

/**
 * Takes any value, as the agent's input is unchecked: null and undefined become an empty text.
 * White space is joined before the cut, so it doesn't use up the limit.
 */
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
/** Letters of other scripts would all be dropped, and every such subject be taken for the same. */
const keyPart = (text: string) => squash(text) || text.toLowerCase();
/**
 * Claims are about the same thing when these keys are equal, whatever their case, spaces or
 * punctuation: "Acme Corp" and "acme-corp" both give "acmecorp".
 */
const keyOf = ({ entity, metric }: Pick<EvidenceClaim, 'entity' | 'metric'>) => `${keyPart(entity)}|${keyPart(metric)}`;

/**
 * The first entry that matches wins, in the order of this list and not of the text.
 */
const SIGNS: [RegExp, string][] = [
  [/US\$|\$/, 'USD'],
  [/€/, 'EUR'],
  [/£/, 'GBP'],
  [/¥/, 'JPY'],
  [/₹/, 'INR'],
  [/QR|ر\.ق/, 'QAR'],
  [/DA\b|د\.ج/, 'DZD'],
];

/**
 * Reads a number and a currency from free text: "€ 3 million" gives "3000000.00" and EUR. The
 * currency is returned even when no number is found.
 */
export function toDecimal(raw: unknown): { value: string | null; currency: string } {
  const text = clip(raw, 200);
  const currency = SIGNS.find(([sign]) => sign.test(text))?.[1] ?? '';
  // A space before a group of three digits is taken as a thousands separator, so "2 500" is read
  // as 2500. Text without digits ends as NaN, which becomes null below.
  const number = Number(/-?\d[\d,\s]*(?:\.\d+)?/.exec(text.replace(/(\d)\s(?=\d{3}\b)/g, '$1'))?.[0].replace(/[,\s]/g, '') || Number.NaN);
  if (!Number.isFinite(number)) return { value: null, currency };
  const times = /\b(?:billion|bn)\b/i.test(text) ? 1e9 : /\b(?:million|m)\b/i.test(text) ? 1e6 : 1;
  // The fixed two decimals let values be compared as texts later: 10 and 10.0 both become "10.00".
  return { value: (Math.round(number * times * 100) / 100).toFixed(2), currency };
}

/**
 * Anchored at the end of the host, with room for a country code: "stats.gov.uk" matches,
 * "gov.example.com" doesn't.
 */
const OFFICIAL = /(?:^|\.)(?:gov|gouv|gob|govt|mil|edu|int|ac)(?:\.[a-z]{2})?$/;
const INSTITUTIONS = /(?:^|\.)(?:europa\.eu|un\.org|who\.int|worldbank\.org|imf\.org|oecd\.org|wto\.org)$/;

export const hostOf = (url: string): string => (URL.canParse(url) ? new URL(url).hostname.toLowerCase().replace(/^www\./, '') : '');

export function sourceKind(url: string, entity: string, opened: Opened): SourceType {
  const host = hostOf(url);
  // This comes before any look at the host: even an official page counts for nothing until it was
  // opened.
  if (!host || !opened(url)) return 'none';
  if (OFFICIAL.test(host) || INSTITUTIONS.test(host)) return 'official';
  // Only the first word of the subject is compared with the label before the last dot: "Acme Corp"
  // and "acme.com" both give "acme", hence vendor.
  const maker = squash(entity.trim().split(/\s+/)[0] ?? '');
  const site = squash(host.split('.').at(-2) ?? '');
  // Shorter labels are those of country domains ("co.uk"), which stand in many names.
  return maker.length >= 3 && site.length >= 3 && (site.includes(maker) || maker.includes(site)) ? 'vendor' : 'secondary';
}

export const labelFor = (source: SourceType): ClaimLabel => LABELS[source];

/**
 * Expects entity and metric already clipped and not empty. The label comes from the source alone;
 * an unopened page loses its address and quote, and the note says so unless the agent gave one.
 */
function build(given: GivenClaim, entity: string, metric: string, opened: Opened): Omit<EvidenceClaim, 'id'> {
  const url = clip(given.source_url, 500);
  const source = sourceKind(url, entity, opened);
  const { value, currency } = toDecimal(given.value);
  // A proper three-letter code goes before the sign found in the value; anything else, such as
  // "dollars", falls back to that sign.
  const code = clip(given.currency, 8).toUpperCase();
  const counts = source !== 'none';
  return {
    entity,
    metric,
    claim: clip(given.claim, 400) || `${entity}: ${metric}`,
    value,
    unit: clip(given.unit, 40),
    currency: /^[A-Z]{3}$/.test(code) ? code : currency,
    source_url: counts ? url : '',
    source_type: source,
    source_date: clip(given.source_date, 40),
    quote: counts ? clip(given.quote, 200) : '',
    label: labelFor(source),
    note: clip(given.note, 200) || (url && !counts ? NOT_OPENED : ''),
    conflict: '',
  };
}

/**
 * Drops decimals that are only zeros and groups the thousands: "1234.50" with EUR and "a year"
 * reads "EUR 1,234.50 a year".
 */
export function formatValue({ value, currency, unit }: Pick<EvidenceClaim, 'value' | 'currency' | 'unit'>): string {
  if (value === null) return '';
  const [whole = '', decimals] = value.split('.');
  const number = whole.replace(/\B(?=(?:\d{3})+$)/g, ',') + (decimals === '00' ? '' : `.${decimals}`);
  return [currency, number, unit].filter(Boolean).join(' ');
}

/**
 * Works out the conflicts of the whole ledger anew, as one replaced claim can settle or start a
 * conflict in others. Claims without a number take no part.
 */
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
  // Changes go into a copy, so the caller's ledger stays as it was.
  const records = [...ledger];
  const touched = new Set<string>();
  // The limit holds for one call, not for the ledger. Anything but a list counts as empty, and
  // entries without entity or metric are skipped.
  for (const given of (Array.isArray(claims) ? claims : []).slice(0, MOST_CLAIMS) as GivenClaim[]) {
    const [entity, metric] = [clip(given?.entity, 80), clip(given?.metric, 120)];
    if (!entity || !metric) continue;
    const claim = build(given, entity, metric, opened);
    const index = records.findIndex((record) => keyOf(record) === keyOf(claim) && record.source_url === claim.source_url);
    // Not found means index -1, which has no record and so gives a new id. Records are replaced or
    // appended but not removed, so length + 1 is free: after three claims comes "C4".
    const id = records[index]?.id ?? `C${records.length + 1}`;
    records.splice(index < 0 ? records.length : index, 1, { id, ...claim });
    touched.add(id);
  }
  // Done once all claims are in, so that those of one call are compared with each other too. The
  // added ones are taken from this result because only it holds the conflicts.
  const result = withConflicts(records);
  return { ledger: result, added: result.filter(({ id }) => touched.has(id)) };
}

const UNVERIFIED = /\bunverified\b|\bnot verified\b|\bcould not (?:be )?(?:verify|verified|confirm)/i;
const NEAR = 120;

/** Sourced claims that a text calls unverified. */
export function wronglyUnverified(text: string, ledger: EvidenceClaim[]): string[] {
  const lower = text.toLowerCase();
  return ledger.flatMap(({ entity, metric, label, source_type, source_url }) => {
    // Claims without a source may be called unverified, so they are passed over with -1. For the
    // others the first mention of the metric is looked at.
    const place = source_type === 'none' ? -1 : lower.indexOf(metric.toLowerCase());
    // Without the lower bound of 0 a metric near the start would give a negative index, which
    // slice counts from the end.
    const around = text.slice(Math.max(0, place - NEAR), place + metric.length + NEAR);
    return place >= 0 && UNVERIFIED.test(around) ? [`${entity} ${metric} is ${label} from ${hostOf(source_url)}, not unverified`] : [];
  });
}
