/*
 * Pins down how an unfinished last line is completed or trimmed, while earlier lines and open code
 * fences stay untouched.
 */
import { expect, test } from 'vitest';
import { closeHalfWritten } from './half-written';

// Each row holds the written text, then what is shown.
test.each([
  ['Done: **the re', 'Done: **the re**'],
  ['Done: **the report*', 'Done: **the report**'],
  ['Done: **', 'Done:'],
  ['**a** and **b', '**a** and **b**'],
  ['**a** and b', '**a** and b'],
  ['Run `npm te', 'Run `npm te`'],
  ['Run `', 'Run '],
  ['`**` stays, `a`', '`**` stays, `a`'],
  ['See [the docs](https://exam', 'See the docs'],
  ['**An earlier line\nis left alone', '**An earlier line\nis left alone'],
  ['```js\na ** b', '```js\na ** b'],
])('%j shows as %j', (written, shown) => expect(closeHalfWritten(written)).toBe(shown));
