/** The pages that show the brand at work: on paper, on screens and in words. */

import { type BrandRecord, list } from '../../base/brand/record';
import { e, on, WHITE } from '../colour';
import type { BookContext } from '../context';
import { type BookPage, bullets, figure, joined, label, note } from './page';

/**
 * The name in the context is already escaped, so only the person's own name passes through e here.
 * Without a person the brand's name takes that place on the card, and the role becomes an empty
 * span, because e turns a missing value into an empty text.
 */
export function stationeryPage({ website, contact }: BrandRecord, { A, prim, name, logoOn, markOn, besideMark, symbolOn }: BookContext): BookPage {
  const { name: person, title, email, phone } = A.person ?? {};
  const lines = [100, 96, 98, 60, 100, 75].map((width) => `<i style="width:${width}%"></i>`).join('');
  return {
    title: 'Stationery',
    kicker: '07 · Applications',
    label: 'Applications',
    body: `<div class="desk"><div class="cards-printed">
<div class="business-card" style="background:${prim}">${symbolOn(prim)}</div>
<div class="business-card back">${logoOn(WHITE)}<div><b class="display">${person ? e(person) : name}</b><span class="role">${e(title)}</span><small>${[
      email,
      phone,
      website,
    ]
      .filter(Boolean)
      .map(e)
      .join('<br>')}</small></div></div>${note('Business card 85 × 55 mm, front and back.')}</div>
<div class="letterhead"><header>${markOn(WHITE, 12)}${besideMark(`<b class="display">${name}</b>`)}</header><div class="lines">${lines}</div><footer>${joined(website, contact)}</footer></div></div>`,
  };
}

export function socialPage(
  { website }: BrandRecord,
  { A, prim, acc, dark, button: ground, disp, nextPhoto, name, markOn, besideMark, symbolOn, fitted }: BookContext,
): BookPage {
  const headline = A.social_headline ?? '';
  // The raw text is measured, and the size goes down in steps of one point but stops at 10, even
  // if the text is still too long. The post's headline therefore ends somewhere between 17 and 10
  // pt.
  const sized = (text: string, size: number, width: number, lines: number) => `style="font-size:${fitted(disp, text, size, { width, lines })}pt"`;
  const button = (text: string) => `<span class="pill" style="background:${ground};color:${on(ground)}">${text}</span>`;
  // Taken once and kept, because each call moves the counter that the whole book shares. A brand
  // without pictures gets an empty text here, and the post is then drawn with the symbol on the
  // accent.
  const photo = nextPhoto();
  const words = `<div class="words"><b class="display" ${sized(headline, 17, 66, 2)}>${e(headline)}</b><span>${e(A.social_sub)}</span></div>`;
  const post = photo
    ? `<div class="post" style="background:${dark}"><div class="photo" style="background-image:url('${photo}')"></div>${words}${markOn(dark, 10)}</div>`
    : `<div class="post drawn" style="background:${acc};color:${on(acc)}"><div class="held">${symbolOn(acc)}</div>${words}</div>`;
  // The headline is fitted anew for the story, which is narrower, 42 mm against 66, but may run to
  // five lines instead of two.
  const story = `<div class="story" style="background:${prim};color:${on(prim)}">${symbolOn(prim)}<b class="display" ${sized(headline, 16, 42, 5)}>${e(headline)}</b></div>`;
  const links = list(A.web_nav).map((item) => `<span>${e(item)}</span>`);
  const web = `<div class="web"><div class="bar"><i></i><i></i><i></i><span>${e(website)}</span></div>
<nav style="background:${dark}">${markOn(dark, 6)}${besideMark(`<b>${name}</b>`)}<div class="links">${links.join('')}</div>${button('Start')}</nav>
<div class="hero" style="background:${dark}"><b class="display" ${sized(A.web_headline ?? '', 26, 80, 3)}>${e(A.web_headline)}</b>${button('Get started')}</div></div>`;
  return {
    title: 'Social and web',
    kicker: '07 · Applications',
    body: `<div class="screens">${figure(post, 'Feed post 1:1')}${figure(story, 'Story 9:16')}${figure(web, 'Website header', 'site')}</div>`,
  };
}

export function voicePage({ voice = {}, tagline }: BrandRecord, { prim, disp, fitted }: BookContext): BookPage {
  const samples = list(voice.samples).map(({ bad, good }) => `<div class="sample-pair"><p class="bad">✕ ${e(bad)}</p><p class="good">✓ ${e(good)}</p></div>`);
  // Without a line count only one line is allowed, so a long tagline shrinks from 36 towards 10 pt
  // to stay within 170 mm. The text is split into words for measuring, so a missing tagline must
  // become an empty text first; that one keeps 36 pt.
  const size = fitted(disp, String(tagline ?? ''), 36, { width: 170 });
  return {
    title: 'Voice and tone',
    kicker: '08 · Voice',
    label: 'Voice and tone',
    body: `<div class="words-page"><div class="halves"><div>${label('We are')}${bullets(list(voice.we_are), 'ticks')}</div><div>${label('We are not')}${bullets(list(voice.we_are_not), 'crosses')}</div></div>
${label('Say it like this')}<div class="sample-pairs">${samples.join('')}</div>
<div class="tagline" style="background:${prim};color:${on(prim)}"><small>Tagline</small><b class="display" style="font-size:${size}pt">${e(tagline)}</b></div></div>`,
  };
}
