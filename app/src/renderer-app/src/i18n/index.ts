/** The page's one language. */
import { createUiStrings, type UiStrings } from '@agent-vantle/ui/strings';
import { useSyncExternalStore } from 'react';
import { CATALOGS } from './catalogs';
import { createLookup } from './lookup';

export { type Catalog, LANGUAGES, msg } from './lookup';

const lookup = createLookup(CATALOGS, () => document.documentElement);

export const { t, detectLanguage, setLanguage, language } = lookup;

/** The current language; the view is drawn again after every change. */
export const useLanguage = (): string => useSyncExternalStore(lookup.subscribe, language);

/** The UI package's words in the current language. */
export const uiStrings = (): UiStrings => createUiStrings(t);
