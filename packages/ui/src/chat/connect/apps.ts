/** The apps that a person may connect, as the banner and the dialog show them. */

export interface ConnectApp {
  id: string;
  name: string;
  category: string;
  summary: string;
  /** Its steps spend the person's own credits there. */
  paid: boolean;
  /** A picture's address, or nothing. */
  logo: string;
  state: 'connected' | 'pending' | 'not-connected' | 'unavailable';
  /** Stands in place of the summary. */
  note?: string;
}

export const POPULAR_APPS: readonly string[] = ['google-drive', 'google-calendar', 'notion', 'github', 'canva', 'magnific', 'linear', 'figma'];

/** With as many connected apps nobody is invited any more. */
export const BANNER_MAX_CONNECTED = 3;

export function popularRank(id: string): number {
  const rank = POPULAR_APPS.indexOf(id);
  return rank < 0 ? POPULAR_APPS.length : rank;
}

export const popularFirst = (apps: readonly ConnectApp[]): ConnectApp[] => apps.toSorted((a, b) => popularRank(a.id) - popularRank(b.id));

export type Wording = (text: string, values?: Record<string, string | number>) => string;

/** A placeholder without a value leaves nothing behind. */
export const formatPlaceholders: Wording = (text, values) => (values ? text.replace(/\{(\w+)\}/g, (_all, name) => String(values[name] ?? '')) : text);
