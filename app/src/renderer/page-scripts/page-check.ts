/** Runs in a page that the agent has built: looks for faults anyone would see, then tries its controls. */
import { clickThrough } from '../looking/clicks';
import { deadAnchors, hiddenContent, linkedFiles, missingPictures } from '../looking/content';
import { cutTexts, escapedTexts, isFixedDesign, overlaps, sideways } from '../looking/layout';
import type { Problem } from '../looking/problems';
import { scrollThrough } from '../looking/settle';
import { readTexts } from '../looking/texts';

/**
 * Gives an empty list when the tag holds "width=device-width" in any letter case and spacing, so
 * "WIDTH = device-width, initial-scale=1" passes. A page without the tag and one with "width=1024"
 * get the same message.
 */
function viewport(): Problem[] {
  const given = document.querySelector<HTMLMetaElement>('meta[name="viewport" i]')?.content ?? '';
  if (/width\s*=\s*device-width/i.test(given)) return [];
  return [{ kind: 'viewport', message: 'Phones show this page tiny: it lacks <meta name="viewport" content="width=device-width, initial-scale=1">.' }];
}

/**
 * The texts are read once, after scrolling has ended, and that one list feeds three layout checks
 * and the test for an empty page.
 */
async function check() {
  await scrollThrough();
  const texts = readTexts();
  const fixed = isFixedDesign();
  // A fixed design skips the phone tag and sideways checks; the others run for both kinds.
  const problems = [
    ...(fixed ? [] : [...viewport(), ...sideways()]),
    ...cutTexts(texts),
    ...escapedTexts(texts),
    ...overlaps(texts),
    ...hiddenContent(),
    ...deadAnchors(),
    ...(await missingPictures()),
  ];
  // A page of pictures alone is not empty: no texts and none of these four elements must come
  // together.
  const empty = texts.length === 0 && !document.querySelector('img,svg,video,canvas');
  if (empty) problems.push({ kind: 'empty', message: 'The page shows nothing.' });
  return { width: innerWidth, problems, advice: [], links: linkedFiles() };
}

Object.assign(window, { __vantlePageCheck: check, __vantleClickThrough: clickThrough });
