import { expect, it } from 'vitest';
import { createNativeWords } from './native-words';

it.each([
  ['Your task is done.', 'Fertig.'],
  ['Angebot (Müller) $& is done.', '„Angebot (Müller) $&“ ist fertig.'],
  ['Usage reached 80%', '80 % verbraucht'],
  ['Weekly usage reached 90%', 'Weekly usage reached 90%'],
  ['The agent said something else', 'The agent said something else'],
])('a notice that says "%s" reads "%s"', (text, read) => {
  const words = createNativeWords();
  expect(words.sayAny(text)).toBe(text);
  words.learn({ 'Your task is done.': 'Fertig.', '{title} is done.': '„{title}“ ist fertig.', 'Usage reached {percent}%': '{percent} % verbraucht' });
  expect(words.sayAny(text)).toBe(read);
});
