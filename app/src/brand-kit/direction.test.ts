/*
 * Pins down how a brand record turns into a book's family, sector, cover and page order, and how
 * finished books are compared for likeness. The first group runs the ranking, the sector search
 * and the whole plan on small records, then the list of missing fields. The second builds picture
 * hashes by hand, so that each limit is tested on both sides. The expected orders are exact, so a
 * change to a family's dials, covers or page order shows up here.
 */
import { describe, expect, it } from 'vitest';
import type { BrandRecord } from '../base/brand/record';
import { checkDirection, directionPlan, hashStr, rankFamilies, sectorOf } from './direction';
import { type BookHistoryEntry, dhash, distinctness, hamming, readLayoutMeta } from './distinct';

const taste = (variance: number, energy: number, density: number) => ({ variance, energy, density });

describe('the direction of a book', () => {
  it('ranks families by their distance from the dials', () => {
    // With no taste every dial is 5. Magazine at 6, 5, 7 is about 2.24 away and comes first.
    // Heritage is only 1 away but comes last, because it needs an Arabic brand.
    expect(rankFamilies()).toEqual(['magazine', 'geometric', 'tech', 'swiss', 'luxury', 'playful', 'brutalist', 'heritage']);
    expect(rankFamilies({}, { arabic: true })[0]).toBe('heritage');
    // An exact match still beats the Arabic bonus: swiss is about 1 away from these dials, while
    // heritage at a distance of 3 scores 1.2 after the factor of 0.4, so swiss leads with 0.
    expect(rankFamilies(taste(3, 3, 7), { arabic: true })[0]).toBe('swiss');
    // Luxury matches these dials exactly, yet being avoided puts it behind even the most distant
    // family.
    expect(rankFamilies(taste(2, 2, 2), { arabic: true, avoid: ['luxury'] }).at(-1)).toBe('luxury');
  });

  it.each([
    [['Coffee roasters and delivery'], 'cafe'],
    [['Logistics', 'coffee'], 'logistics'],
    [['AI tools for teams'], 'saas'],
    [['A workshop for coaching'], 'personal'],
    [[undefined, 'مخبز الحي'], 'cafe'],
    [['workshop'], 'general'],
  ])('finds the sector of %j', (texts, sector) => {
    // The rows cover both kinds of precedence. "Coffee roasters and delivery" fits two patterns
    // and the earlier pattern wins, while "Logistics" wins over "coffee" because its text comes
    // first. "workshop" is no shop, since the pattern wants a word that starts there.
    expect(sectorOf(...texts)).toBe(sector);
  });

  it.each<[string, BrandRecord, string]>([
    ['nothing', {}, 'cover contents story imagery logo variations colour type stationery social voice misuse back'],
    [
      'little on a page',
      { direction: { family: 'swiss', taste: taste(3, 3, 2) } },
      'cover story logo clearspace variations misuse colour type imagery devices stationery social voice back',
    ],
    [
      'much on a page',
      { direction: { family: 'luxury', taste: taste(3, 3, 8) } },
      'cover story logo clearspace colour access type imagery stationery social voice back',
    ],
    [
      'a person',
      { direction: { family: 'swiss', sector: 'personal' } },
      'cover contents story voice logo clearspace variations misuse colour access type imagery devices photography social stationery back',
    ],
  ])('orders the pages for %s', (_what, brand, pages) => {
    // Low density drops contents and access, high density adds access after colour, and a personal
    // brand has voice moved up behind story.
    expect(directionPlan(brand).seq.join(' ')).toBe(pages);
  });

  it('keeps a cover of the family, and finds one by the name otherwise', () => {
    const cover = (name: string, wanted: string) => directionPlan({ name, direction: { family: 'luxury', cover: wanted } }).cover;
    expect(cover('Acme', 'hairline')).toBe('hairline');
    // The stamp cover belongs to brutalist, so a luxury book ignores the wish and takes the cover
    // that the name's hash points to.
    expect(cover('Acme', 'stamp')).toBe(['centered-mark', 'monogram-frame', 'hairline'][hashStr('Acme') % 3]);
    // The empty text returns the starting value of the hash, and "a" checks one full round as an
    // unsigned number.
    expect([hashStr(''), hashStr('a')]).toEqual([2_166_136_261, 0xe40c292c]);
    expect(directionPlan({ brief: { what: 'software' } }, { preview: true }).seq).toEqual(['cover', 'ui', 'imagery']);
  });

  it('says what is missing, and less of it for a preview', () => {
    // Six gaps: the reading, the three dials, the pictures and the self-check.
    expect(checkDirection({})).toHaveLength(6);
    // A preview stops before pictures and self-check are looked at, which makes the family message
    // the last one.
    expect(checkDirection({ direction: { family: 'baroque' } }, { preview: true }).at(-1)).toMatch(/^direction.family must be one of: swiss, /);
    const direction = {
      taste: { read: 'For neighbours who bake', variance: '7', energy: 1.5, density: 10 },
      self_check: 'Only this bakery cuts loaves this way.',
    };
    // Numbers given as text, fractions and the upper bound of 10 all pass, and mode "none" stands
    // in for pictures.
    expect(checkDirection({ direction, imagery: { mode: 'none' } })).toEqual([]);
  });
});

describe('distinctness', () => {
  const entry = (brandKey: string, family: string, pages: string[], cover = 'x'): BookHistoryEntry =>
    ({ brandKey, layout: { family, cover, grid: '', pages: 1, seq: [family] }, hashes: pages, at: '' }) as BookHistoryEntry;
  // The names give the number of bits set, which is also the distance from `none`: 3ff has ten
  // bits, 7ff eleven.
  const [none, tenBits, elevenBits] = ['0000000000000000', '00000000000003ff', '00000000000007ff'];

  it('hashes pictures by their falling steps', () => {
    expect(dhash(new Array(72).fill(7))).toBe(none);
    // Each run of nine values falls from 9 to 1, which is eight falling steps. Eight such runs set
    // all 64 bits, or sixteen hex digits.
    expect(dhash(Array.from({ length: 72 }, (_, at) => 9 - (at % 9)))).toBe('f'.repeat(16));
    // A single fall at the very start sets the highest bit, so the first step is the leftmost.
    expect(dhash([2, 1, ...new Array(70).fill(1)])).toBe(`8${'0'.repeat(15)}`);
    expect(hamming(none, 'f'.repeat(16))).toBe(64);
  });

  it('calls pages near up to ten bits, and books sisters above 60 per cent', () => {
    const book = entry('me', 'tech', new Array(5).fill(none));
    const against = (...pages: string[]) => distinctness(book, [entry('other', 'swiss', pages)]);
    // Three of five pages are near, exactly 0.6, and that share does not yet count as too similar.
    expect(against(tenBits, tenBits, tenBits, elevenBits, elevenBits)).toMatchObject({ nearShare: 0.6, tooSimilar: false, tryFamilies: [] });
    // All five pages of the book are alike, but the other book has only four, so the fifth finds
    // no partner and the share is 0.8.
    expect(against(tenBits, tenBits, tenBits, tenBits)).toMatchObject({ nearShare: 0.8, tooSimilar: true });
  });

  it('knows the same frame, leaves the own brand out, and names other ways', () => {
    const book = entry('me', 'tech', [none], 'ui-grid');
    const families = ['swiss', 'swiss', 'magazine', 'playful'];
    // The entry with the book's own key and the null are both skipped, which leaves five to
    // compare. Only the twin shares family and cover, and its pages are 64 bits away, so the frame
    // alone must raise the alarm.
    const earlier = [
      entry('me', 'tech', [none], 'ui-grid'),
      null,
      ...families.map((family, at) => entry(`${at}`, family, [elevenBits])),
      entry('twin', 'tech', ['f'.repeat(16)], 'ui-grid'),
    ];
    expect(distinctness(book, earlier)).toEqual({
      compared: 5,
      nearShare: 0,
      sameFrame: true,
      tooSimilar: true,
      tryFamilies: ['geometric', 'luxury', 'playful', 'brutalist'],
      tryCovers: ['glow-mark', 'spec-sheet'],
    });
  });

  it('reads only a tag of the right form', () => {
    expect(readLayoutMeta('<meta name="brand-layout" content="{&quot;preview&quot;:true}">')).toEqual({ preview: true });
    // Broken JSON gives null instead of an error, and so does a tag whose attributes stand in
    // another order.
    expect(readLayoutMeta('<meta name="brand-layout" content="{">')).toBeNull();
    expect(readLayoutMeta('<meta content="{}" name="brand-layout">')).toBeNull();
  });
});
