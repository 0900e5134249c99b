/** The two presentation tools: a deck from an outline, and another version of a deck made here. */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { openPptx, type Presentation } from '../office/presentation';
import { checkExt, DocError, resolveRead, resolveWrite, writeInProject } from '../paths';
import { typefaceFiles } from '../typefaces';
import { buildDeck, type DeckSummary, type LoadImage, loadPictures, logoAlt, summarize } from './build';
import { edited, editsOf } from './edits';
import { changeInPlace, changeTitle } from './in-place';
import { lookNamed, turned } from './look';
import { type DeckOutline, type Given, type Look, normalizeOutline, str } from './outline';
import { isOwnPdf, removeOldPdf } from './own-pdf';
import { renderPdf } from './pdf/render';
import { loadImage, picturesOf } from './pictures';
import { planDeck } from './plan';
import { painter } from './pptx/colors';
import { changeLogos } from './pptx/logos';
import { turnDeck } from './pptx/mirror';
import { recolour, runsRtl } from './pptx/recolour';
import { forgetGone, isAsDrawn, outlineOf, readOutline, rememberSlides, type StoredDeck } from './pptx/stored-outline';
import { MOST_SHOWN, slideSheets } from './sheets';
import { darker, isTheme, lighter, pickTheme, THEME_NAMES, type ThemeName, themeOf } from './themes';

/** An answer with pictures of the slides that it is about, as JPEG files in Base64. */
export interface Illustrated {
  text: string;
  /**
   * Empty when there is nothing to show, as after a change in place that yields no plan.
   */
  pictures: string[];
}

interface Outputs {
  pptx: string;
  pdf: string;
}

/** The PDF stands beside the deck and never takes the place of another PDF. */
function outputs(given: unknown): Outputs {
  const pptx = resolveWrite(given);
  checkExt(pptx, ['.pptx'], 'A presentation');
  const stem = pptx.slice(0, -'.pptx'.length);
  // A path counts as free when nothing stands there or when isOwnPdf accepts the file there, so
  // saving a deck again can go over its own PDF instead of piling up new ones.
  const free = (path: string) => !existsSync(path) || isOwnPdf(path);
  if (free(`${stem}.pdf`)) return { pptx, pdf: `${stem}.pdf` };
  let pdf = `${stem}-slides.pdf`;
  // The plain "-slides" name is tested first, so for talk.pptx the order is talk.pdf,
  // talk-slides.pdf, talk-slides-2.pdf, talk-slides-3.pdf, until one is free.
  for (let count = 2; !free(pdf); count++) pdf = `${stem}-slides-${count}.pdf`;
  return { pptx, pdf };
}

/**
 * Gives a sentence with a leading space, since aboutTheme appends it directly to its own, or an
 * empty string when files are found for both faces. The set keeps a face that serves as head and
 * body from being named twice.
 */
function plainInPdf({ head, body, files }: Look): string {
  const missing = [...new Set([head, body])].filter((face) => typefaceFiles(face, {}, files).length === 0);
  return missing.length > 0 ? ` The PDF and the pictures below are set in a plain typeface instead of ${missing.join(' and ')}.` : '';
}

const aboutTheme = ({ look }: DeckOutline): string | false =>
  look !== undefined &&
  `Look "${look.name}": background #${look.bg}, text #${look.text}, accent #${look.accent}, second colour #${look.accent2}; typefaces ${[...new Set([look.head, look.body])].join(' and ')}, which must be installed where the .pptx is opened.${plainInPdf(look)}`;

const aboutLayout = (problems: string[]): string =>
  problems.length > 0
    ? `Still to fix (shorten the text on these slides and call presentation_update): ${problems.join('; ')}`
    : 'Layout check: no overflow, overlap, empty or low-contrast slides.';

/**
 * Drops false, undefined and empty strings, which lets callers write an optional line as a
 * condition followed by && and the text.
 */
const lines = (...given: (string | false | undefined)[]): string => given.filter(Boolean).join('\n');

/**
 * The count is that of the slides in the deck, not of the pictures, and only decides the wording.
 * Without pictures the text stays as it came, so it never points to something that isn't there.
 */
async function illustrated(text: string, pdf: Uint8Array, count: number): Promise<Illustrated> {
  const pictures = await slideSheets(pdf);
  const which = count > MOST_SHOWN ? `The first ${MOST_SHOWN} slides` : 'The slides';
  return { text: pictures.length > 0 ? `${text}\n${which} are shown below: look at them before you hand the deck over.` : text, pictures };
}

function report({ pptx, pdf }: Outputs, verb: string, outline: DeckOutline, { slides, theme, direction, layouts, fixed, problems, note }: DeckSummary): string {
  return lines(
    `Saved: ${pptx}`,
    `Saved: ${pdf}`,
    `${verb} a ${slides}-slide deck, theme ${theme}${direction === 'rtl' ? ', right to left' : ''}. The app shows it as a deck card with slide previews and downloads, so do not list the slides again or paste their content.`,
    `Slides: ${layouts.join('; ')}`,
    aboutTheme(outline),
    fixed.length > 0 && `Fixed while checking the layout: ${fixed.join('; ')}`,
    aboutLayout(problems),
    note,
    'To change it, call presentation_update with this path: a different theme, or edits by slide number.',
  );
}

/**
 * Both files are built in memory before the first write, so an outline that buildDeck rejects
 * leaves the files on disk untouched.
 */
async function save(files: Outputs, verb: string, given: unknown, load: LoadImage): Promise<Illustrated> {
  const { pptx, pdf, summary, outline } = await buildDeck(given, { loadImage: load });
  writeInProject(files.pptx, pptx);
  writeInProject(files.pdf, pdf);
  return illustrated(report(files, verb, outline, summary), pdf, summary.slides);
}

/**
 * Holds a theme or a look, not both. A wish without a look means that the deck loses the look it
 * had, while no wish at all keeps it.
 */
interface ThemeWish {
  theme?: ThemeName;
  look?: Look;
}

/** Nothing when the deck is to keep its theme. */
function themeWish(given: unknown, outline: Omit<DeckOutline, 'slides'> & { slides: { title?: string }[] }): ThemeWish | undefined {
  const wish = typeof given === 'string' ? given.trim() : '';
  // Only the keywords and theme names are compared in lower case; lookNamed gets the wish as it
  // was typed.
  const name = wish.toLowerCase();
  if (!name) return undefined;
  if (name === 'auto') return { theme: pickTheme({ ...outline, theme: 'auto' }) };
  const { look } = outline;
  const isDark = themeOf(outline).t.dark;
  // A look that is dark already stays as it is and a light one is turned; the next line does the
  // reverse. Without a look, the step starts from the theme that pickTheme gives for the outline.
  if (name === 'dark' || name === 'darker') return look ? { look: isDark ? look : turned(look) } : { theme: darker(pickTheme(outline)) };
  if (name === 'light' || name === 'lighter') return look ? { look: isDark ? turned(look) : look } : { theme: lighter(pickTheme(outline)) };
  // Theme names go before lookNamed, so a style that shares its name with a theme gives the theme.
  if (isTheme(name)) return { theme: name };
  const found = lookNamed(wish);
  if (!found) throw new DocError(`Choose a theme: ${THEME_NAMES.join(', ')}, dark or light; a brand file (.json); or the name of a design style.`);
  return { look: found };
}

/** An older deck's outline has one entry for slides that go on; it is good only when it still makes the slides that are shown. */
async function asShown({ outline, drawn }: StoredDeck, load: LoadImage): Promise<DeckOutline | undefined> {
  // Holds when each slide came from the outline entry at its own position. If the second of three
  // entries runs over two slides, the sources are 0, 1, 1, 2, and the third slide fails the test.
  if (drawn!.slides.every(({ source }, index) => source === index)) return outline;
  const { slides } = planDeck(outline, await loadPictures(outline, load));
  // Taking the planned slides as the outline gives every shown slide its own entry, so edits by
  // slide number hit the right one. A different count returns nothing, and update then changes the
  // deck in place.
  return slides.length === drawn!.slides.length ? { ...outline, slides: slides.map(({ content }) => content) } : undefined;
}

/** For a deck that nobody has worked on since: its outline says all there is. */
async function designAgain(files: Outputs, outline: DeckOutline, load: LoadImage, wish: ThemeWish | undefined, changes: Given) {
  // A new headline is no reason for another theme.
  const theme = wish?.theme ?? pickTheme(outline);
  // Not a ?? fallback: a wish for a plain theme has no look, and must clear the old one rather
  // than inherit it.
  const look = wish ? wish.look : outline.look;
  const next = edited(outline, changes.edits, { theme, look, direction: changes.direction, title: changes.title });
  const isSame = JSON.stringify(normalizeOutline(next).slides) === JSON.stringify(outline.slides);
  // Equal slides are an error only if edits were given; a call with just a theme, title or
  // direction may well leave them equal.
  if (isSame && editsOf(changes.edits).length > 0)
    throw new DocError('These edits change nothing: give the new fields of the slide in content, as in presentation_create.');
  return save(files, 'Updated', next, load);
}

/** For a deck that someone has worked on: what they did stays. */
async function changeSlides({ pptx }: Outputs, source: string, deck: Presentation, stored: StoredDeck, wish: ThemeWish | undefined, changes: Given) {
  // Keeps the outline from before the changes. The steps below replace stored.outline, yet still
  // need the old theme, look and title to find what to change in the deck.
  const { outline } = stored;
  // The modification time is read now because the write further down may replace this very file.
  const load = await picturesOf(deck.parts, stored.drawn?.pictures, statSync(source).mtimeMs);
  const done: string[] = [];
  const missing: string[] = [];
  const known = new Map<string, Given>();
  // What changes the whole deck leaves no slide as it was drawn.
  for (const { part } of wish || changes.title || changes.direction ? deck.slides() : []) {
    // Must run before the recolouring, the title change and the turning, which alter the slides
    // that outlineOf reads. The result goes to changeInPlace, keyed by part.
    const slide = await outlineOf(deck.parts, part, stored);
    if (slide) known.set(part, slide);
  }
  if (wish) {
    const next = { ...outline, theme: wish.theme ?? pickTheme(outline), look: wish.look };
    const { name, t } = themeOf(next);
    recolour(deck, name, themeOf(outline).t, t, Boolean(wish.look));
    stored.outline = next;
    done.push(`changed the colours${wish.look ? ' and typefaces' : ''} to the theme ${name}; colours and typefaces that were set by hand stay`);
    // With the slides left out, only the pictures of the deck as a whole, such as the logo, are
    // loaded here.
    const { logo, missing: without } = await loadPictures({ ...next, slides: [] }, load);
    missing.push(...without);
    // The old look's alt text is passed along with the new logo. If the deck had no look, nothing
    // is replaced and count stays undefined.
    const count = outline.look && (await changeLogos(deck, logoAlt(outline.look), logo, { t, rtl: false, paint: painter(t) }));
    if (count) done.push(logo ? `fitted the logo to the new background on ${count} slides` : `took the logo off ${count} slides`);
    else if (logo) done.push('the logo comes only onto slides that are drawn anew');
  }
  const title = str(changes.title);
  if (title) {
    const count = changeTitle(deck, outline.title, title);
    // Spreads stored.outline and not outline, or the theme and look set above would be lost.
    stored.outline = { ...stored.outline, title };
    done.push(`changed the deck's title${count ? ` at the foot of ${count} slides` : ', which stands at the foot of no slide'}`);
  }
  const rtl = changes.direction === 'rtl';
  // Neither "auto" nor a missing direction turns anything here, and a deck that already runs the
  // wanted way is left alone.
  if ((rtl || changes.direction === 'ltr') && rtl !== runsRtl(deck)) {
    turnDeck(deck, rtl);
    done.push(`turned all slides to be read from ${rtl ? 'right to left' : 'left to right'}`);
  }
  // Comes after the changes to the whole deck, so that it works with the new theme and title in
  // stored.outline.
  const { phrases, drawn, plan, ...found } = await changeInPlace(deck, stored, editsOf(changes.edits), load, known);
  done.push(...phrases);
  missing.push(...found.missing);
  // Thrown before anything is written, so a call without effect leaves the file as it is. Missing
  // pictures alone don't count as a change.
  if (done.length === 0) throw new DocError('Give a theme or edits.');
  // The record of the slides lives in the deck's parts, where readOutline looks for it next time,
  // so it has to be up to date before the parts are saved.
  await rememberSlides(deck.parts, stored, drawn, found.pictures);
  await forgetGone(deck, stored);
  writeInProject(pptx, await deck.parts.save());
  const summary = plan && summarize(plan);
  // Building this text also calls removeOldPdf, which therefore runs only once the changed deck
  // has been written.
  const text = lines(
    `Saved: ${pptx}`,
    `Changed in place, as someone has worked on this deck since it was designed: ${done.join('; ')}. Everything else in the file is as it was.`,
    summary && summary.fixed.length > 0 && `Fixed while checking the layout: ${summary.fixed.join('; ')}`,
    summary && aboutLayout(summary.problems),
    missing.length > 0 && `${[...new Set(missing)].join('. ')}.`,
    summary?.note,
    `No new PDF was made, as only an office program can print what others have added. ${removeOldPdf(pptx)}`.trim(),
  );
  // This PDF serves only to make the pictures and isn't saved. It shows the slides of the plan,
  // not the whole file.
  return plan ? illustrated(text, await renderPdf(plan, stored.outline), plan.slides.length) : { text, pictures: [] };
}

async function update({ path, output, theme, ...changes }: Given): Promise<Illustrated> {
  const source = resolveRead(path);
  checkExt(source, ['.pptx'], 'The presentation');
  // A file that can't be opened ends in the same error as a presentation without a stored outline.
  const deck = await openPptx(readFileSync(source)).catch(() => undefined);
  const stored = deck && readOutline(deck.parts);
  if (!stored) {
    throw new DocError(
      'This deck was not made with presentation_create, so it cannot be redesigned. Use presentation_edit for text changes, or make a new deck with presentation_create.',
    );
  }
  if (changes.direction && !['auto', 'rtl', 'ltr'].includes(String(changes.direction))) throw new DocError('The direction is "rtl", "ltr" or "auto".');
  const wish = themeWish(theme, stored.outline);
  // Without an output the deck is written back over its source.
  const files = outputs(output || source);
  // An untouched deck is built anew from its outline; one that has been worked on, or whose
  // outline no longer gives the shown slides, falls through to changeSlides.
  if (await isAsDrawn(deck.parts, stored)) {
    const load = await picturesOf(deck.parts, stored.drawn?.pictures, statSync(source).mtimeMs);
    const shown = await asShown(stored, load);
    if (shown) return designAgain(files, shown, load, wish, changes);
  }
  return changeSlides(files, source, deck, stored, wish, changes);
}

async function create(given: Given): Promise<Illustrated> {
  const files = outputs(given.path);
  const wish = themeWish(given.theme, normalizeOutline({ ...given, theme: 'auto', look: undefined }));
  // The wish is spread last to override the defaults before it. Resetting theme and look first
  // means that a look in the given fields can't get in except through themeWish.
  return save(files, 'Created', { ...given, theme: 'auto', look: undefined, ...wish }, loadImage);
}

export const deckTools = { create, update };
