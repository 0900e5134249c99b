/*
 * Runs names of buttons and links, addresses and pieces of text through functions that judge them
 * by their wording alone, so no page is needed. The tables pair what must be caught with near
 * misses, since a wider word list or pattern easily takes in both. A name that isn't final need
 * not be harmless: "Weiter zur Zahlung" fails the second table, though "Weiter" passes as not
 * final in the first.
 */
import { expect, test } from 'vitest';
import { actsWhenOpened } from '../addresses';
import { withoutSecrets } from './private';
import { linkSoundsFinal, soundsFinal, soundsHarmless } from './words';

// Only whole words count in spaced languages: "Books" isn't "book". The gap in "購 入" is closed
// before matching.
test.each([
  ['Buy now', true],
  ['Place order', true],
  ['Send', true],
  ['Delete account', true],
  ['Jetzt kostenpflichtig bestellen', true],
  ['Réserver', true],
  ['Оплатить заказ', true],
  ['Satın al', true],
  ['إرسال', true],
  ['भुगतान करें', true],
  ['注文を確定する', true],
  ['결제하기', true],
  ['購 入', true],
  ['Search', false],
  ['Next month', false],
  ['Sign in', false],
  ['Orders', false],
  ['Books', false],
  ['Add to cart', false],
  ['Weiter', false],
])('the person is asked about "%s": %s', (name, asked) => expect(soundsFinal(name)).toBe(asked));

// "Mehr anzeigen (12)" passes because each word is known and one names a thing to look at. "Show"
// alone names none, "credit" is unknown, and "Para" may not come first.
test.each([
  ['Next', true],
  ['Page suivante ›', true],
  ['Show 20 results', true],
  ['Mehr anzeigen (12)', true],
  ['3', true],
  ['×', false],
  ['›', true],
  ['Load more products', true],
  ['Weitere Bewertungen laden', true],
  ['Показать ещё 20 ответов', true],
  ['もっと読み込む', true],
  ['次へ', true],
  ['View details', true],
  ['Zur nächsten Seite', true],
  ['検 索', true],
  ['Para todos', false],
  ['Show', false],
  ['Weiter zur Zahlung', false],
  ['More credit', false],
  ['3 €', false],
  ['', false],
])('"%s" turns pages, folds or searches: %s', (name, harmless) => expect(soundsHarmless(name)).toBe(harmless));

// The same word can fall on either side: "delete" acts as a step of the path, but not as a search
// term or within a headline's address.
test.each([
  ['/post/3/delete', true],
  ['/delete-post.php?id=3', true],
  ['/forum?mode=delete&p=3', true],
  ['/cart?action=buy&id=3', true],
  ['/logout', true],
  ['/thread/3?csrf_token=a81', true],
  ['/thread/3?up=1&hash=a81f', true],
  ['/loeschen?id=3', true],
  ['/l%C3%B6schen/3', true],
  ['/supprimer/3', true],
  ['/virement/9/valider', true],
  ['/4/up', true],
  ['/cart/add/12', true],
  ['/friends?add=55', true],
  ['/subscription/pause', true],
  ['/forum?action=deletemsg;msg=7', true],
  ['/forum?do=user_delete&u=3', true],
  ['/orders/3/refund', true],
  ['/go?to=/posts/3/delete', true],
  ['/go?to=/posts/3/comments', false],
  ['/forum?action=profile;u=3', false],
  ['/topic/4?do=findComment&comment=77', false],
  ['/wiki?title=Lamp&action=history', false],
  ['/purchases', false],
  ['/votes/2026', false],
  ['/products/12/add-ons', false],
  ['/remove-background', false],
  ['/silver/3', false],
  ['/thread/how-to-delete-a-post', false],
  ['/search?q=delete', false],
  ['/list?action=view&sort=price&order=desc', false],
  ['/buy/houses?page=2', false],
])('opening %s does something: %s', (path, acts) => expect(actsWhenOpened(`https://site.example${path}`)).toBe(acts));

// The headline holds "delete" too; only its 45 characters, over the limit of 30, clear it.
test('an order to delete is told from a headline about it', () => {
  expect(['Delete this post', 'Löschen', 'How do I delete my old photos from the cloud?'].map(linkSoundsFinal)).toEqual([true, true, false]);
});

test('card numbers and keys are cut out of what the agent reads, other long numbers and names are not', () => {
  // The order number has the 13 digits a card needs at least, but begins with 1, not 2 to 6. The
  // telephone number has only 12.
  expect(withoutSecrets('Card 4111 1111 1111 1111, order 1234567890123, tel. +49 170 1234567')).toBe(
    'Card •••• 1111, order 1234567890123, tel. +49 170 1234567',
  );
  // The second has its "sk-" in the middle of a word, the third has no digit.
  expect(withoutSecrets('Token: ghp_a1B2c3D4e5F6g7H8i9J0, task-sk-2026-report, sk-learn-for-beginners')).toBe(
    'Token: ••••, task-sk-2026-report, sk-learn-for-beginners',
  );
  // A full stop may follow the number, unless more digits come after it.
  expect(withoutSecrets('5555-5555-5555-4444.')).toBe('•••• 4444.');
  // Each digit's character code modulo 16 gives its value, so the last four come out as plain
  // digits. "１２" is too short and stays as written.
  expect(withoutSecrets('٥٥٥٥ ٥٥٥٥ ٥٥٥٥ ٤٤٤٤, ５５５５\u00a05555\u20095555\u00a04444, １２')).toBe('•••• 4444, •••• 4444, １２');
});
