/** The page's one language. */
import { createUiStrings, type UiStrings } from '@agent-vantle/ui/strings';
import { useSyncExternalStore } from 'react';
import { type Catalog, createLookup, type Values } from './lookup';

export { msg } from './lookup';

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

export const { detectLanguage, language } = lookup;

const LEFT_TO_RIGHT = '\u200e';

/** An English sentence keeps its outer marks and its number on their own side in a right-to-left page. */
export function t(sentence: string, values?: Values): string {
  const text = lookup.t(sentence, values);
  if (document.documentElement.dir !== 'rtl' || !/[a-z]/i.test(text) || /\p{Script=Arabic}/u.test(text)) return text;
  return text.replace(/^(?=\P{L})/u, LEFT_TO_RIGHT).replace(/(?<=[^\p{L}\s])$/u, LEFT_TO_RIGHT);
}

/** Whether the current language has words of its own for a sentence. */
export const isTranslated = (sentence: string): boolean => lookup.t(sentence) !== sentence;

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

// The first paint is already in the system's language; without its file the page still starts, in English.
const first = detectLanguage(null, navigator.languages);
if (unread.has(first)) await readCatalog(first).catch(() => {});

/** The current language; the view is drawn again after every change. */
export const useLanguage = (): string => useSyncExternalStore(lookup.subscribe, language);

/** The UI package's words in the current language. */
export const uiStrings = (): UiStrings => createUiStrings(t);
