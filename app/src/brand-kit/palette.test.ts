/*
 * Checks colour sums, palette finding and the choice of brand roles against exact values. Pixels,
 * SVG text and file records are built by hand, so no picture is read. Many inputs sit right at a
 * limit, so a changed threshold or comparison shows up here first.
 */
import { describe, expect, it } from 'vitest';
import { cmyk, contrast, e, on, readable } from './colour';
import { analyzePalettes, kmeans, paletteFromRgba, paletteFromSvg, palettePreviewHtml } from './palette';

/**
 * Gives one flat run of bytes, four for each pixel, as paletteFromRgba reads them.
 */
const flat = (colour: number[], pixels: number) => Array.from({ length: pixels }, () => colour).flat();

describe('colours', () => {
  it('reads colours as printers and screens do', () => {
    // Black has no light to divide by, so the other three inks must come out as 0.
    expect(cmyk('#000000')).toEqual([0, 0, 0, 100]);
    // From 15, 118, 110: black is 1 - 118/255, cyan (118 - 15)/118 and yellow (118 - 110)/118.
    expect(cmyk('#0F766E')).toEqual([87, 0, 7, 54]);
    expect(contrast('#FFFFFF', '#0A0A0A')).toBeCloseTo(19.8, 1);
    // These two greys lie on either side of the point where dark text starts to contrast more than
    // white.
    expect([on('#777777'), on('#808080')]).toEqual(['#FFFFFF', '#0A0A0A']);
    expect(e(`<a title="x">'&'`)).toBe('&lt;a title=&quot;x&quot;&gt;&#x27;&amp;&#x27;');
  });

  it('moves a colour only as far as text in it needs', () => {
    expect(readable('#1F4D3F', '#FFFFFF')).toBe('#1F4D3F');
    for (const [colour, ground] of [
      ['#F5E21B', '#FFFFFF'],
      ['#14261F', '#0A0A0A'],
      ['#808080', '#808080'],
    ] as const) {
      // The last pair starts at a contrast of 1, the lowest there is.
      expect(contrast(readable(colour, ground), ground)).toBeGreaterThanOrEqual(4.5);
    }
  });
});

describe('palettes', () => {
  it('finds the same colours each time, largest first', () => {
    // The green pixels are the most numerous, but their alpha of 100 keeps them out: shares are of
    // 90 pixels, not 590.
    const pixels = [...flat([200, 20, 20, 255], 60), ...flat([10, 10, 200, 255], 30), ...flat([0, 255, 0, 100], 500)];
    const palette = paletteFromRgba(pixels);
    expect(palette).toEqual(paletteFromRgba(pixels));
    // Six centres for two colours give repeated entries, so shares are added up by colour.
    const shares = new Map<string, number>();
    for (const { hex, share } of palette) shares.set(hex, (shares.get(hex) ?? 0) + share!);
    expect([...shares].filter(([, share]) => share > 0)).toEqual([
      ['#C81414', 66.7],
      ['#0A0AC8', 33.3],
    ]);
  });

  it('gives six entries for one colour, and none for too few solid pixels', () => {
    expect(kmeans(Array.from({ length: 9 }, () => [1, 2, 3])).map(({ share }) => share)).toEqual([100, 0, 0, 0, 0, 0]);
    expect(paletteFromRgba(flat([1, 2, 3, 255], 5))).toEqual([]);
    // An alpha of exactly 200 is still not solid enough.
    expect(paletteFromRgba(flat([1, 2, 3, 200], 99))).toEqual([]);
  });

  it('lists the colours of a drawing once', () => {
    // Codes of eight and four digits are skipped whole, not cut down to six or three.
    const svg = '<svg fill="#abc"><path fill="#aabbcc"/><path fill="#12345678"/><path fill="#1234"/><path fill="#0F766E;"/></svg>';
    expect(paletteFromSvg(svg).map(({ hex }) => hex)).toEqual(['#AABBCC', '#0F766E']);
  });

  it('takes the primary colour from the logo, however much of the pictures another one covers', () => {
    const analysis = analyzePalettes([
      { file: 'photo.jpg', palette: [{ hex: '#2040C0', share: 90 }], size: [3000, 1000], brightness: 0.4 },
      {
        file: 'Logo.svg',
        palette: [
          { hex: '#222222', share: null },
          { hex: '#C02020', share: null },
        ],
      },
      { file: 'small.png', palette: [], size: [500, 800] },
    ]);
    // The blue weighs 9 against the logo red's 5 and still comes second.
    expect(analysis.suggested_roles).toEqual({ primary: '#C02020', secondary: ['#2040C0'], neutrals: ['#0A0A0A', '#222222', '#FFFFFF'] });
    expect(analysis.images).toEqual(['photo.jpg', 'small.png']);
    expect(analysis.files.map(({ orientation, low_res, brightness }) => [orientation, low_res, brightness])).toEqual([
      ['landscape', false, 0.4],
      [undefined, undefined, undefined],
      ['portrait', true, null],
    ]);
    expect(palettePreviewHtml(analysis)).toContain('#C02020<br>W 6.05');
  });

  it('joins colours that differ by less than 84 in all, and has a colour for a grey brand', () => {
    const merged = (hex: string) =>
      analyzePalettes([
        {
          file: 'a.svg',
          palette: [
            { hex: '#000000', share: null },
            { hex, share: null },
          ],
        },
      ]).merged_palette.length;
    // 28 for each part makes 84, which stays apart; one less makes 83 and joins.
    expect([merged('#1C1C1C'), merged('#1C1C1B')]).toEqual([2, 1]);
    const grey = analyzePalettes([{ file: 'mark.svg', palette: [{ hex: '#777777', share: null }] }]);
    expect(grey.suggested_roles).toMatchObject({ primary: '#0F766E', secondary: [] });
  });
});
