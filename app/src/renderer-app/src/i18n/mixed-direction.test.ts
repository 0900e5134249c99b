import { expect, it } from 'vitest';
import { setLanguage, t } from '.';

const MARK = '\u200e';

it('keeps the marks of an English sentence on its own side in a right-to-left page, and leaves every other text alone', async () => {
  const hint = 'Click any part of the page to comment on it. Esc stops.';
  const step = '1. Allow screen recording';
  expect(t(hint)).toBe(hint);
  setLanguage('ar');
  await expect.poll(() => document.documentElement.dir).toBe('rtl');
  expect([t(hint), t(step), t('Remote access')]).toEqual([hint + MARK, MARK + step, 'Remote access']);
  expect(t('Agent Vantle is up to date.')).toBe('Agent Vantle محدَّث.');
  setLanguage('en');
  expect(t(hint)).toBe(hint);
});
