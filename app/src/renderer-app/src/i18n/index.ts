/** The page's one language. */
import { createUiStrings, type UiStrings } from '@agent-vantle/ui/strings';
import { useSyncExternalStore } from 'react';
import { type Catalog, createLookup } from './lookup';

export { LANGUAGES, msg } from './lookup';

const idOf = (file: string) => file.replace(/^.*\/|\.ts$/g, '');
/** Each language is a file of its own beside the page's program, read when it is chosen. */
const files = Object.entries(import.meta.glob<Catalog>('./languages/*.ts', { import: 'default' }));
const unread = new Map(files.map(([file, read]) => [idOf(file), read]));
const catalogs: Record<string, Catalog> = Object.fromEntries([...unread.keys()].map((id) => [id, {}]));

async function readCatalog(id: string): Promise<void> {
  catalogs[id] = await unread.get(id)!();
  unread.delete(id);
}

const lookup = createLookup(catalogs, () => document.documentElement);

export const { t, detectLanguage, language } = lookup;

let chosen = 'en';

/** Applies at once, or as soon as the language's file is read. The last choice counts. */
export function setLanguage(id: string): void {
  chosen = id;
  if (!unread.has(id)) lookup.setLanguage(id);
  else
    void readCatalog(id).then(() => {
      if (chosen === id) lookup.setLanguage(id);
    });
}

// The first paint is already in the system's language.
const first = detectLanguage(null, navigator.languages);
if (unread.has(first)) await readCatalog(first);

/** The current language; the view is drawn again after every change. */
export const useLanguage = (): string => useSyncExternalStore(lookup.subscribe, language);

/** The UI package's words in the current language. */
export const uiStrings = (): UiStrings => createUiStrings(t);
