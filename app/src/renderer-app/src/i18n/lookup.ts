/** Every text of the window, keyed by its English sentence. What a catalog lacks shows in English. */
import { LANGUAGES } from '@agent-vantle/contract';
import { fillPlaceholders } from '@agent-vantle/ui/strings';

export type Catalog = Record<string, string>;
export type Values = Record<string, string | number>;

/** Marks a sentence that stands in a table and is translated where it is shown. */
export const msg = <T extends string>(sentence: T): T => sentence;

type RootElement = { lang: string; dir: string };

export function createLookup(catalogs: Record<string, Catalog>, root?: () => RootElement) {
  let current = 'en';
  const listeners = new Set<() => void>();
  const hasCatalog = (id: string) => Object.hasOwn(catalogs, id);
  const isKnown = (id: string) => id === 'en' || hasCatalog(id);

  function t(sentence: string, values?: Values): string {
    const catalog = hasCatalog(current) ? catalogs[current]! : {};
    const text = (Object.hasOwn(catalog, sentence) && catalog[sentence]) || sentence;
    return values ? fillPlaceholders(text, values) : text;
  }

  function detectLanguage(saved: string | null | undefined, system: readonly string[] = []): string {
    if (saved && isKnown(saved)) return saved;
    for (const tag of system) {
      const base = tag.split('-')[0]!;
      if (hasCatalog(tag)) return tag;
      if (isKnown(base)) return base;
      if (base === 'pt' && hasCatalog('pt-BR')) return 'pt-BR';
    }
    return 'en';
  }

  function setLanguage(id: string): void {
    current = isKnown(id) ? id : 'en';
    const row = LANGUAGES.find((language) => language.id === current);
    const element = root?.();
    if (element) {
      element.lang = current;
      element.dir = row && 'rtl' in row ? 'rtl' : 'ltr';
    }
    for (const listener of [...listeners]) listener();
  }

  function subscribe(listener: () => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
  }

  return { t, detectLanguage, setLanguage, subscribe, language: () => current };
}
