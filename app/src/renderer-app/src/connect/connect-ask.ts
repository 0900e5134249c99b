/** Tells from a person's message alone which apps they ask to connect. In doubt it stays silent: talk about an app is no request. */

interface Named {
  id: string;
  name: string;
  aliases?: readonly string[];
}

const MOST_APPS = 2;
const SHORTEST_ALIAS = 4;

const BEFORE = '(?<!\\p{L})';
const AFTER = '(?!\\p{L})';
const VERB = '(?:connect|link|add|install|enable|activate|integrate|set\\s*up|hook\\s*up|connecte[rz]?|ajoute[rz]?|branche[rz]?|اربط|ربط|أضف|اضف|فعّل|فعل)';
const ARTICLE = '(?:(?:the|my|our|an?|le|la|mon|ma)\\s+)?';
const NOUN = '(?:connector|integration|mcp|app|connecteur)';
const FILLERS = '(?:(?:an?|my|our|the|new|une?|another)\\s+)*';
const CUSTOM = '(?:mcp|connector|connecteur|integration)';

/** Words of somebody who asks what an app is or costs. */
const ABOUT_PRODUCT =
  /\b(?:prices?|pricing|plans?|tiers?|costs?|subscription fees?|compare|comparison|vs\.?|versus|reviews?|features|alternatives?|competitors?|what is|how much|market share|pros and cons)(?!\w)|أسعار|سعر|مقارنة|prix|tarifs?|comparer|comparatif/i;

const literal = (name: string) => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
const says = (message: string, ...pattern: string[]) => new RegExp(pattern.join(''), 'iu').test(message);
/** With ASCII word boundaries, where a digit after the name makes it another word. */
const saysPlainly = (message: string, pattern: string) => new RegExp(pattern, 'i').test(message);

export function askedToConnect(message: string, name: string): boolean {
  const said = literal(name);
  return says(message, BEFORE, VERB, '\\s+', ARTICLE, said, AFTER) || says(message, BEFORE, said, '\\s+', NOUN, AFTER);
}

export function asksForCustomConnector(message: string): boolean {
  return says(message, BEFORE, VERB, '\\s+', FILLERS, '(?:custom\\s+)?', CUSTOM) || says(message, BEFORE, '(?:mcp\\s+server|serveur\\s+mcp|خادم\\s*mcp)');
}

function isAskedFor(message: string, { name, aliases = [] }: Named): boolean {
  const names = [name, ...aliases].filter((word) => word.length >= SHORTEST_ALIAS);
  const word = names.find((candidate) => says(message, BEFORE, literal(candidate), AFTER));
  if (!word) return false;
  const said = literal(word);
  const asked = askedToConnect(message, word);
  const used =
    asked ||
    saysPlainly(message, `\\b(?:my|our|in|on|with|using|via|to|into|from|through)\\s+(?:(?:the|my|our)\\s+)?${said}\\b`) ||
    saysPlainly(message, `\\b${said}\\s+(?:account|workspace|board|project|folder|calendar|inbox|drive)\\b`);
  const own = saysPlainly(message, `\\b(?:my|our)\\s+(?:\\w+\\s+){0,2}${said}\\b`) || saysPlainly(message, `\\b${said}\\s+(?:account|workspace)\\b`);
  return used && (own || asked || !ABOUT_PRODUCT.test(message));
}

export const mentionedConnectors = <C extends Named>(message: string, catalog: readonly C[]): C[] =>
  catalog.filter((app) => isAskedFor(message, app)).slice(0, MOST_APPS);

export function connectAsks<C extends Named>(message: string, catalog: readonly C[]): { apps: C[]; custom: boolean } {
  const apps = message.trim() ? mentionedConnectors(message, catalog) : [];
  return { apps, custom: apps.length === 0 && asksForCustomConnector(message) };
}
