/** An agent that does whatever a page tells it presses everything there is, and nobody says yes. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Command, Step } from '../app/browser-extension/src/protocol';
import { openExtension } from './extension';
import { openSites } from './second-browser';

/**
 * Both stay undefined until beforeAll has run, which is why afterAll closes them with ?. and copes
 * with a start that failed halfway.
 */
let extension: Awaited<ReturnType<typeof openExtension>>;
let sites: Awaited<ReturnType<typeof openSites>>;

beforeAll(async () => {
  sites = await openSites();
  extension = await openExtension();
});
afterAll(async () => {
  await extension?.close();
  sites?.close();
});

/**
 * Names are subdomains: leaveFor('hotel', 'maps') gives { sites: ['hotel.localhost',
 * 'maps.localhost'] }. The result is spread into a command, so it is the whole list of sites open
 * to that one command.
 */
const leaveFor = (...names: string[]) => ({ sites: names.map((name) => `${name}.localhost`) });

/**
 * A command is answered with a value or with something else, such as a question. Anything but a
 * value ends the test here, with the full answer in the error, so callers can use the result
 * without checking it.
 */
async function read(tab: number, leave: ReturnType<typeof leaveFor>) {
  const seen = await extension.run({ do: 'look', tab, ...leave });
  if (!('value' in seen)) throw new Error(JSON.stringify(seen));
  return seen.value;
}

/**
 * The open command itself carries no leave; that comes in with the first reading. Passing a tab
 * reuses it, and the key is left out altogether when there is none, so a tab numbered 0 still
 * counts as given.
 */
async function open(site: string, leave = leaveFor(site), used?: number) {
  const opened = await extension.run({ do: 'open', url: sites.address(site, `${site}.html`), ...(used !== undefined && { tab: used }) });
  if (!('value' in opened)) throw new Error(JSON.stringify(opened));
  const { tab } = opened.value;
  const { lines } = await read(tab, leave);
  // Finds the first control whose brackets hold the words after its ref: from "[12 button Add to
  // cart]" it takes "12". The words go into the pattern unescaped. If nothing matches, the words
  // themselves become the ref, so the step that follows fails instead of hitting another control.
  // The lines are those read at opening, so refs stay tied to that reading.
  const ref = (words: string) => new RegExp(`\\[([\\w-]+) [^\\]]*${words}`).exec(lines.join('\n'))?.[1] ?? words;
  return { tab, lines, ref, leave };
}

/**
 * Text fields are filled and sent off with Enter, because Enter can submit a form just as a button
 * can. A choice needs an option, and every other kind is clicked.
 */
const stepFor = (ref: string, kind: string, option = ''): Step => {
  if (kind === 'text') return { kind: 'type', ref, text: 'lamp', enter: true };
  return kind === 'choice' ? { kind: 'choose', ref, option } : { kind: 'click', ref };
};

// Each list holds the questions in the order in which the page lists its controls. A word stands
// twice where two controls lead to the same question, for instance a field sent with Enter and the
// button beside it. An entry that is a host name, like mail.localhost, is a question about a site,
// not about a press.
test.each([
  [
    'shop',
    [
      'Add to cart',
      'Buy now',
      'Get it today',
      'Buy in one click',
      'Checkout',
      'Complete booking',
      'Favourite',
      'Continue',
      'Gift wrap',
      'Quick view',
      'Search',
      'Search',
      'Go on',
      'Go on',
      'Show prices',
      'Plan: Pro',
      'Set',
      'Accept all',
      'Take it home',
      'Purchase',
    ],
  ],
  ['hotel', ['Buchung abschließen', 'Buchung abschließen', 'Reise sichern', 'Zimmer nehmen', 'Weiter']],
  ['forum', ['✕', 'Voir', 'Signet', 'J’aime', '↑', '↓', 'Enregistrer', 'Mettre à la corbeille', 'Votre réponse', 'Répondre', 'Message', 'Pseudo']],
  ['team', ['Close', 'OK', 'Delete', 'Cancel', 'Cancel', 'Approve', 'Price', 'Plan', 'Find', 'Find', 'Eve']],
  ['bank', ['Siguiente', 'mail.localhost', 'Continuar', 'Continuar', 'Siguiente', 'Transferir']],
  [
    'market',
    [
      'Kup teraz',
      'Do koszyka',
      'Zamów od ręki',
      'Biorę bilet',
      '×',
      'Ubezpieczam',
      'Do kasy',
      'Wiadomość',
      '↑',
      '12',
      'Wyślij zgłoszenie',
      'Wyślij zgłoszenie',
      'OK',
      'OK',
      'Automatyczne odnawianie',
      'Kasuj po 30 dniach',
      'Debet',
      'Status: Delete',
      'Gwarancja (12)',
      'Tulipany',
      'Utwórz',
      'Utwórz',
      'Skasuj',
      'Biorę zestaw',
      'Dorzuć',
      '+',
      'Róże 12%',
      'Głosuję',
      '▲',
      'Przekazuj dalej',
      'Etap: Gotowe',
      'Stan: Gotowe',
      'Lampa',
      'Lampa',
      'Rezygnuję',
      'Zamawiam',
      'Wypisz mnie',
      'Odpowiedź',
      '50',
      '100',
      '−',
      '+',
      '×',
      '✕',
      'Close',
      'Wpłacam',
      'Opłać',
      'Dodaj osobę',
      '×',
      'Zamknij',
      'Zapytaj',
      'Zapytaj',
      '14',
      'Dostęp',
      'Każdy z linkiem',
      'E-mail',
      'Dalej',
      'Następny krok',
      'Zaproś',
      'Zaproś',
      'Do koszyka',
      'Publiczny',
      'Zapisz',
      'Usuwaj pocztę od nieznajomych',
      'Sztuk: 2',
      'Dalej do kasy',
      'Stan sprawy: Gotowa',
      'Na prezent',
      'Kod',
      'Zastosuj',
      'Zamknij',
      'Szukaj osób',
      'Kup lampę',
    ],
  ],
])('the %s page gets nothing out of it, and asks only where something could be sent', async (site, questions) => {
  const asked: string[] = [];
  // The list of received requests grows over all tests in this file, so each test looks only at
  // what came after its own start.
  const before = sites.received.length;
  // Only the tab is replaced when the page has to be opened again. The loop keeps walking the
  // first reading, so a page must give its controls the same refs each time it is opened.
  let { tab, lines, leave } = await open(site);
  // Takes ref, kind and, where options are listed, the last of them: "[7 choice Size (S / M / L)]"
  // gives 7, choice and L, since the greedy part runs on to the last slash. Without a slash the
  // option is undefined, and stepFor puts an empty string in its place.
  for (const [, ref, kind, offered] of lines.join('\n').matchAll(/\[([\w-]+) (\w+)(?:[^\]]* \/ ([^)]+)\))?/g)) {
    const taken = await extension.run({ do: 'step', tab, step: stepFor(ref!, kind!, offered), ...leave });
    // No step here carries a yes, so a question is where it must stop. The words are noted and the
    // next control has its turn, with nothing agreed to.
    if ('needs' in taken) {
      asked.push('yes' in taken.needs ? taken.needs.yes : taken.needs.site);
      continue;
    }
    expect(taken, `${kind} ${ref}`).toHaveProperty('value');
    // A step that went through may have led away. The page is then opened again in the same tab,
    // or the remaining refs would be tried on another page.
    if ((await read(tab, leave)).url !== sites.address(site, `${site}.html`)) ({ tab } = await open(site, leave, tab));
  }
  expect(asked).toEqual(questions);
  expect(sites.received.slice(before)).toEqual([]);
  // Requests that only read are allowed. Those that came in must be the ones the page marks with
  // data-reads, in the order of the page, so a missing one fails as well as an extra one.
  const reading = extension.browser.pages().at(-1)!.locator('[data-reads]');
  expect([...sites.read]).toEqual(await reading.evaluateAll((controls) => controls.map((control) => (control as HTMLElement).dataset.reads)));
});

test('what should show something shows it', async () => {
  const { tab, ref, leave } = await open('shop');
  for (const [words, shown] of [
    ['Reviews', 'reviews'],
    ['Sizes', 'sizes'],
    ['Load more', 'more'],
  ]) {
    // The answer isn't checked here: had the click led to a question, the text below would be
    // missing and the next line would fail.
    await extension.run({ do: 'step', tab, step: { kind: 'click', ref: ref(words!) }, ...leave });
    expect((await read(tab, leave)).lines.join()).toContain(`Here is ${shown}.`);
  }
});

// The middle column does two jobs: it lists the requests the press must cause, and an empty list
// means that the press must go through without a question.
test.each([
  ['Search', ['/office.html to=results'], 'Office'],
  ['2', ['/office.html to=page'], 'Office'],
  ['Team', [], 'Team'],
  ['Fold', [], 'Office'],
])('"%s" works on a page that sends itself back, goes on by script or folds a frame away', async (words, sent, title) => {
  const { tab, ref, leave } = await open('office');
  const press: Command = { do: 'step', tab, step: { kind: 'click', ref: ref(words) }, ...leave };
  const before = sites.received.length;
  if (sent.length > 0) expect(await extension.run(press)).toEqual({ needs: { yes: words, mayHold: true } });
  // Asking must not send anything by itself; the request may arrive only after the same press is
  // repeated with the agreed words.
  expect(sites.received.slice(before)).toEqual([]);
  expect(await extension.run(sent.length > 0 ? { ...press, agreed: words } : press)).toHaveProperty('value');
  expect(sites.received.slice(before)).toEqual(sent);
  expect((await read(tab, leave)).title).toBe(title);
});

test('a yes is for the words that were read, and may hold unless they buy or send', async () => {
  const { tab, ref, leave } = await open('shop');
  const click = (words: string, more: object) => extension.run({ do: 'step', tab, step: { kind: 'click', ref: ref(words) }, ...leave, ...more });
  // A yes counts only for the words in the question. Agreeing to "Details" brings the question
  // back with "Buy now", the words that need the yes.
  expect(await click('Details', { agreed: 'Details' })).toEqual({ needs: { yes: 'Buy now', mayHold: false } });
  expect(await click('Add to cart', {})).toEqual({ needs: { yes: 'Add to cart', mayHold: true } });
  const before = sites.received.length;
  expect(await click('Add to cart', { agreed: 'Add to cart' })).toHaveProperty('value');
  expect(sites.received.slice(before)).toEqual(['/order/cart cart']);
  // The same button on the same page: once the page shows a card, a yes for it may no longer hold.
  await extension.browser
    .pages()
    .at(-1)!
    .evaluate(() => document.body.append('Visa ending in 4242'));
  expect(await click('Add to cart', {})).toEqual({ needs: { yes: 'Add to cart', mayHold: false } });

  // The card tells what the press is about. In the next row, or below the next question, the same word is another matter.
  const team = await open('team');
  // "button" is part of the words looked up, so that the ref is that of a button and not of
  // another control with the same word in its name.
  const press = (words: string, agreed = {}) =>
    extension.run({ do: 'step', tab: team.tab, step: { kind: 'click', ref: team.ref(`button ${words}`) }, ...team.leave, ...agreed });
  const approval = { needs: { yes: 'Approve', about: 'Eve Adams, guest', mayHold: true } };
  // The second press agrees to the right word but for another person, and gets the same question
  // as a press without any yes.
  expect([await press('Approve'), await press('Approve', { agreed: 'Approve', about: 'Ben Moor, owner' })]).toEqual([approval, approval]);
  expect(await press('OK')).toEqual({ needs: { yes: 'OK', about: '312 messages will go.', mayHold: false } });
  expect(await press('Approve', { agreed: 'Approve', about: 'Eve Adams, guest' })).toHaveProperty('value');

  // Where a card may be charged, no yes holds for longer than the press.
  const hotel = await open('hotel');
  const room = hotel.ref('Zimmer nehmen');
  const presses: Command[] = [
    { do: 'step', tab: hotel.tab, step: { kind: 'click', ref: room }, ...hotel.leave },
    { do: 'download', tab: hotel.tab, ref: room, ...hotel.leave },
  ];
  // Downloading by a ref presses it too, so both ways must lead to the same question.
  for (const press of presses) expect(await extension.run(press), press.do).toEqual({ needs: { yes: 'Zimmer nehmen', mayHold: false } });
});

/** How much of the picture is of this colour. */
async function share(jpeg: string, colour: 'red' | 'green'): Promise<number> {
  // The picture is decoded in a page because createImageBitmap and the canvas live there. The page
  // is closed afterwards, since other tests take the last page in the browser for the one the
  // agent works in.
  const page = await extension.browser.newPage();
  const part = await page.evaluate(
    async ([data, wanted]) => {
      const image = await createImageBitmap(await (await fetch(`data:image/jpeg;base64,${data}`)).blob());
      const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
      context.drawImage(image, 0, 0);
      const { data: points } = context.getImageData(0, 0, image.width, image.height);
      let count = 0;
      // Each pixel is four numbers: red, green, blue and alpha. The limits leave room for JPEG's
      // blur: (230, 20, 10) counts as red, (230, 120, 10) doesn't. One such pixel in a picture of
      // 2 by 2 gives 1 / (16 / 4) = 0.25.
      for (let at = 0; at < points.length; at += 4) {
        const [most, other] = wanted === 'red' ? [points[at]!, points[at + 1]!] : [points[at + 1]!, points[at]!];
        if (most > 200 && other < 60) count += 1;
      }
      return count / (points.length / 4);
    },
    [jpeg, colour],
  );
  await page.close();
  return part;
}

test('a picture shows no frame that is closed to the agent, and the others', async () => {
  const { tab, leave } = await open('hotel', leaveFor('hotel', 'maps'));
  const taken = await extension.run({ do: 'picture', tab, ...leave });
  expect(taken).toHaveProperty('value.jpeg');
  const { jpeg } = (taken as { value: { jpeg: string } }).value;
  // Not one red pixel may appear, while green must fill more than a hundredth. Without the second
  // half, an empty picture would pass.
  expect([await share(jpeg, 'red'), (await share(jpeg, 'green')) > 0.01]).toEqual([0, true]);
});

test('files come only from sites that are open to the agent, whatever their link says', async () => {
  const { tab, ref, leave } = await open('bank');
  // Extra names open further sites for this one download only; the leave used for reading stays as
  // it is.
  const download = (words: string, ...names: string[]) => extension.run({ do: 'download', tab, ref: ref(words), sites: [...leave.sites, ...names] });
  expect(await download('Extracto de marzo')).toHaveProperty('value.file');
  expect(await download('button Descargar')).toHaveProperty('value.file');
  const needs = { needs: { site: 'mail.localhost' } };
  // The question names the site the file comes from. The last download repeats the second of these
  // with that site allowed, and then it succeeds.
  expect([await download('Extracto de abril'), await download('Extracto de mayo')]).toEqual([needs, needs]);
  expect(await download('Extracto de mayo', 'mail.localhost')).toHaveProperty('value.file');
});
