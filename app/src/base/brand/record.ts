/** What a brand's file says about it. The agent writes that file: any field can be missing or hold something else than expected. */

export interface ColourEntry {
  /**
   * `checkBrand` accepts only the six-digit form: #1A2B3C passes, #fff is reported.
   */
  hex: string;
  name?: string;
  use?: string;
}

export interface FontEntry {
  family: string;
  /**
   * `bookFonts` fills this in for a typeface that ships with the application; a file named in the
   * record takes precedence.
   */
  file?: string;
  file_bold?: string;
  weight?: number | string;
  source?: string;
  sample?: string;
}

/**
 * `checkBrand` demands only display and body.
 */
export type FontRole = 'display' | 'body' | 'mono' | 'serif' | 'arabic' | 'arabic_display';

/**
 * Makes each named field an optional string: Texts<'cup' | 'box'> is { cup?: string; box?: string
 * }.
 */
type Texts<Name extends string> = Partial<Record<Name, string>>;

export interface BrandApplications extends Texts<'social_headline' | 'social_sub' | 'web_headline'> {
  person?: Texts<'name' | 'title' | 'email' | 'phone'>;
  web_nav?: string[];
  packaging?: Texts<'cup' | 'box' | 'bag' | 'line'>;
  signage?: Texts<'front' | 'blade' | 'line' | 'wayfinding'>;
  ui?: Texts<'title' | 'headline' | 'cta'> & { items?: string[] };
  uniform?: Texts<'shirt' | 'polo' | 'cap' | 'role'>;
  vehicle?: Texts<'line' | 'side' | 'rear'>;
  photography?: Texts<'statement'> & { direction?: string[] };
}

export interface BrandDirection {
  family?: string;
  cover?: string;
  sector?: string;
  /** The three dials go from 1 to 10. */
  taste?: { read?: string; variance?: unknown; energy?: unknown; density?: unknown };
  avoid?: string[];
  rtl?: boolean;
  self_check?: string;
}

/**
 * The expected shape, not a guarantee: `checkBrand` casts an unknown value to it. Code that reads
 * a record therefore still has to allow for missing fields and wrong types.
 */
export interface BrandRecord extends Texts<'name' | 'name_ar' | 'version' | 'date' | 'tagline' | 'website' | 'contact' | 'language'> {
  /** The book's own phrases in the brand's language, by the English ones. */
  words?: Record<string, unknown>;
  /**
   * Only `primary` must hold a colour; the other two lists may be absent, but entries they do have
   * are checked as well.
   */
  palette?: { primary?: ColourEntry[]; secondary?: ColourEntry[]; neutrals?: ColourEntry[]; ratio?: { label?: string; pct?: unknown }[] };
  fonts?: Partial<Record<FontRole, FontEntry>>;
  logo?: Texts<'primary' | 'symbol' | 'wordmark' | 'description' | 'clearspace_label' | 'min_size'>;
  story?: Texts<'mission' | 'vision'> & { values?: { name?: string; text?: string }[] };
  imagery?: Texts<'mode' | 'statement'> & { images?: string[]; do?: string[]; dont?: string[] };
  applications?: BrandApplications;
  voice?: { we_are?: string[]; we_are_not?: string[]; samples?: { bad?: string; good?: string }[] };
  brief?: Texts<'sector' | 'what'>;
  direction?: BrandDirection;
}

/** A list without its empty entries; anything else counts as an empty list. */
export const list = <Item>(value: Item[] | undefined): NonNullable<Item>[] =>
  Array.isArray(value) ? value.filter((item): item is NonNullable<Item> => item !== null && item !== undefined) : [];

const HEX = /^#[0-9a-f]{6}$/i;

/** What a record lacks for a book, each problem beginning with the field's path. */
export function checkBrand(value: unknown): string[] {
  // Returns at once, since reading a field of null would throw. An array gets past this test and
  // is then reported field by field.
  if (value === null || typeof value !== 'object') return ['brand.json is not an object'];
  const brand = value as BrandRecord;
  // Tests for falsy values, so an empty name counts as missing too. A missing section is reported
  // here and again by its own check below: an empty object gives ten problems, five from this line
  // and five from the later ones.
  const problems = (['name', 'palette', 'fonts', 'logo', 'story'] as const).filter((field) => !brand[field]).map((field) => `missing ${field}`);
  for (const role of ['primary', 'secondary', 'neutrals'] as const) {
    // `list` drops null entries, on which the destructuring would throw. An entry without `hex` is
    // reported with empty quotes.
    for (const { hex } of list(brand.palette?.[role])) {
      if (typeof hex !== 'string' || !HEX.test(hex)) problems.push(`palette.${role}: "${hex ?? ''}" is not a #RRGGBB colour`);
    }
  }
  if (list(brand.palette?.primary).length === 0) problems.push('palette.primary needs one colour');
  for (const role of ['display', 'body'] as const) {
    const font = brand.fonts?.[role];
    // Looks only at whether the record names a file, not at whether that file exists.
    if (!font?.family || !font.file) problems.push(`fonts.${role} needs family and file`);
  }
  if (!brand.logo?.primary) problems.push('logo.primary is missing');
  // An empty list passes; only something other than a list is a problem.
  if (!Array.isArray(brand.story?.values)) problems.push('story.values must be a list');
  return problems;
}

/** What a book can do without, but whose place then stays empty. */
export function gapsIn({ tagline, contact, website, voice, imagery, applications }: BrandRecord): string[] {
  // The keys are the very names that the caller gets back, so rewording one changes the result.
  // Contact and website share an entry because either of them fills the place.
  const texts = {
    tagline,
    'contact or website': contact || website,
    'applications.social_headline': applications?.social_headline,
    'applications.web_headline': applications?.web_headline,
  };
  const lists = {
    'voice.we_are': voice?.we_are,
    'voice.we_are_not': voice?.we_are_not,
    'voice.samples': voice?.samples,
    'imagery.do': imagery?.do,
    'imagery.dont': imagery?.dont,
  };
  // Returns the names of the fields that `isEmpty` accepts. The `never` parameter lets one helper
  // take both the test for texts and the one for lists.
  const empty = (fields: object, isEmpty: (value: never) => boolean) =>
    Object.entries(fields).flatMap(([name, value]) => (isEmpty(value as never) ? [name] : []));
  // Lists are measured after `list` has removed null entries, so [null] counts as empty, and so
  // does a text where a list belongs. A record with just a tagline and a website yields seven
  // names: two headlines and five lists.
  return [...empty(texts, (value?: string) => !value), ...empty(lists, (value?: unknown[]) => list(value).length === 0)];
}
