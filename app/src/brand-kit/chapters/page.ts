/** The small pieces that the pages of a brand book are made of. */
import { e } from '../colour';

export interface BookPage {
  title: string;
  /** The small line above the title: chapter number and name. */
  kicker: string;
  body: string;
  /** How the contents list the page; only pages that open a chapter have it. */
  label?: string;
}

export const label = (text: string) => `<h3 class="label">${text}</h3>`;

export const lead = (html: string) => `<p class="lead">${html}</p>`;

export const note = (html: string) => `<p class="note">${html}</p>`;

/** `ticks`, `crosses` or a plain list. */
export const bullets = (items: unknown[], kind = '') => `<ul${kind && ` class="${kind}"`}>${items.map((item) => `<li>${e(item)}</li>`).join('')}</ul>`;

export const split = (left: string, right: string, kind = '') =>
  `<div class="split ${kind}"><div class="column">${left}</div><div class="column">${right}</div></div>`;

export const figure = (content: string, caption: string, kind = '') =>
  `<figure${kind && ` class="${kind}"`}>${content}<figcaption>${caption}</figcaption></figure>`;

export const doAndAvoid = (good: unknown[], bad: unknown[]) =>
  `<div class="advice"><div>${label('Do')}${bullets(good, 'ticks')}</div><div>${label('Avoid')}${bullets(bad, 'crosses')}</div></div>`;

export const joined = (...texts: unknown[]) => texts.filter(Boolean).map(e).join(' · ');

export const twoDigits = (value: number) => String(value).padStart(2, '0');
