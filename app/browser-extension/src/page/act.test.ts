// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { act, Final } from './act';
import { numberOf } from './elements';

test('Enter sends a form only when the person has agreed to what its button says', () => {
  document.body.innerHTML = '<form><input name="seat"><button>Book now</button></form>';
  // jsdom lacks both functions. With execCommand giving false, the text gets in by setting the
  // field's value instead.
  Object.assign(Element.prototype, { scrollIntoView() {} });
  Object.assign(document, { execCommand: () => false });
  // Counts the submissions and cancels each, so that no form is really sent.
  const sent = vi.fn((event: Event) => event.preventDefault());
  document.querySelector('form')!.addEventListener('submit', sent);
  const field = document.querySelector('input')!;
  const step = { kind: 'type', ref: String(numberOf(field)), text: '12A', enter: true } as const;
  // jsdom lays nothing out, and so shows no text.
  document.querySelector('button')!.setAttribute('aria-label', 'Book now');

  expect(() => act(step, undefined)).toThrow(Final);
  expect(() => act(step, 'Next page')).toThrow('Book now');
  // Being refused must leave no trace: neither a submission nor a typed letter, though typing
  // comes before Enter.
  expect([sent.mock.calls.length, field.value]).toEqual([0, '']);
  act(step, 'Book now');
  expect([sent.mock.calls.length, field.value]).toEqual([1, '12A']);
});
