import { expect, test } from 'vitest';
import { soundsFinal } from './final';
import { withoutCards } from './private';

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
  ['Search', false],
  ['Next month', false],
  ['Sign in', false],
  ['Orders', false],
  ['Books', false],
  ['Add to cart', false],
  ['Weiter', false],
])('the person is asked about "%s": %s', (name, asked) => expect(soundsFinal(name)).toBe(asked));

test('card numbers are cut out of what the agent reads, other long numbers are not', () => {
  expect(withoutCards('Card 4111 1111 1111 1111, order 1234567890123, tel. +49 170 1234567')).toBe('Card •••• 1111, order 1234567890123, tel. +49 170 1234567');
  expect(withoutCards('5555-5555-5555-4444.')).toBe('•••• 4444.');
});
