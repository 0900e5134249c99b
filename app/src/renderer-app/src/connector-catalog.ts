/** The apps that the window knows by name, from the catalog that ships with the main process. */
import type { Connector } from './connectors';

const files = import.meta.glob<Connector[]>('../../main/**/connector-catalog.json', { eager: true, import: 'default' });

export const CONNECTORS: readonly Connector[] = Object.values(files)[0] ?? [];
