import { afterAll, beforeAll, expect, it, vi } from 'vitest';

/** Files of tests share their modules: one before this may have read a language already. */
let i18n: typeof import('.');
beforeAll(async () => {
  vi.resetModules();
  i18n = await import('.');
});
afterAll(() => i18n.setLanguage('en'));

it('shows a language once its file is read, and only the last one chosen', async () => {
  const { language, setLanguage, t } = i18n;
  setLanguage('ar');
  setLanguage('fr');
  expect([language(), t('Cancel')]).toEqual(['en', 'Cancel']);
  await vi.waitFor(() => expect([language(), t('Cancel'), document.documentElement.dir]).toEqual(['fr', 'Annuler', 'ltr']), 20_000);
  setLanguage('ar');
  await vi.waitFor(() => expect([language(), document.documentElement.dir]).toEqual(['ar', 'rtl']), 20_000);
  // A file that was read applies at once.
  setLanguage('fr');
  expect(t('Cancel')).toBe('Annuler');
});
