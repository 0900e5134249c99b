/** All translation catalogs at once, and what the tests hold them to. */
import type { Catalog } from './lookup';

export { EN_STRINGS } from '@agent-vantle/ui/strings';

const files = import.meta.glob<Catalog>('./languages/*.ts', { import: 'default', eager: true });

/** By language id. English needs none. The page itself reads only the one it shows. */
export const CATALOGS: Record<string, Catalog> = Object.fromEntries(
  Object.entries(files).map(([file, catalog]) => [file.replace(/^.*\/|\.ts$/g, ''), catalog]),
);
