import { afterEach, expect, it, vi } from 'vitest';
import { language, setLanguage, t } from '.';

afterEach(() => setLanguage('en'));

it('shows a language once its file is read, and only the last one chosen', async () => {
  setLanguage('ar');
  setLanguage('fr');
  expect([language(), t('Cancel')]).toEqual(['en', 'Cancel']);
  await vi.waitFor(() => expect([language(), t('Cancel'), document.documentElement.dir]).toEqual(['fr', 'Annuler', 'ltr']));
  setLanguage('ar');
  await vi.waitFor(() => expect([language(), document.documentElement.dir]).toEqual(['ar', 'rtl']));
  // A file that was read applies at once.
  setLanguage('fr');
  expect(t('Cancel')).toBe('Annuler');
});
