import { expect, it } from 'vitest';
import { setLanguage, t } from '.';

const MARK = '\u200e';

it('keeps the marks of an English sentence on its own side in a right-to-left page, and leaves every other text alone', async () => {
  const hint = 'The service says this in English only.';
  const step = '1. Say this in English';
  expect(t(hint)).toBe(hint);
  setLanguage('ar');
  await expect.poll(() => document.documentElement.dir).toBe('rtl');
  expect([t(hint), t(step), t('English only')]).toEqual([hint + MARK, MARK + step, 'English only']);
  expect(t('Agent Vantle is up to date.')).toBe('Agent Vantle محدَّث.');
  setLanguage('en');
  expect(t(hint)).toBe(hint);
});
