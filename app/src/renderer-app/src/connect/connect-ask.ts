/**
 * Tells from a person's message whether they wish to use an app in this chat: they ask to connect it, or give an order that is
 * carried out there. Whoever tells of an app or asks about it ("I got charged twice on PayPal") wants an answer, no card.
 */

interface Named {
  id: string;
  name: string;
  aliases?: readonly string[];
}

const MOST_APPS = 2;
const SHORTEST_ALIAS = 4;

const BEFORE = '(?<!\\p{L})';
const AFTER = '(?![\\p{L}\\p{N}])';
const CONNECT = '(?:connect|link|integrate|hook\\s*up|connecte[rz]?|branche[rz]?|اربط|ربط)';
/** Said of many other things, too: "add a buffer between the meetings". */
const ADD = '(?:add|install|enable|activate|set\\s*up|ajoute[rz]?|أضف|اضف|فعّل|فعل)';
const THE = '(?:(?:the|my|our|le|la|mon|ma)\\s+)?';
const CONNECTOR = '(?:connector|connecteur|mcp)';
const PLACE = '(?:account|workspace|board|project|folder|calendar|inbox|drive|page|database|list)';
/** The name is not the beginning of a longer one ("linear regression", "a PayPal button"). */
const ENDS = `(?=\\s*(?:$|[^\\p{L}\\p{N}\\s]|${BEFORE}(?:and|or|to|into|from|for|about|as|with|so|if|please|here|now|today|tomorrow|this|using|et|und|y)${AFTER}))`;
/** Somebody else is to be connected: "connect PayPal to my shop". */
const TO_OTHERS = '(?!\\s+(?:to|with)\\s+(?!(?:this|the)\\s+chat|you|it))';

const literal = (name: string) => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
const says = (message: string, ...pattern: string[]) => new RegExp(pattern.join(''), 'iu').test(message);

export function askedToConnect(message: string, name: string): boolean {
  const said = literal(name);
  return (
    says(message, BEFORE, CONNECT, '\\s+', THE, said, AFTER, TO_OTHERS) ||
    says(message, BEFORE, ADD, '\\s+', THE, said, `(?:\\s+${CONNECTOR})?(?:\\s+(?:here|please|to (?:this|the) chat))?\\s*(?:$|[.,!?]|and${AFTER})`) ||
    says(message, `^\\s*${THE}`, said, '\\s+', CONNECTOR, '\\W*$')
  );
}

const asksForCustomConnector = (message: string): boolean =>
  says(message, BEFORE, `(?:${CONNECT}|${ADD})`, '\\s+(?:(?:an?|my|our|the|new|une?|another|custom|خادم)\\s+)*', CONNECTOR, AFTER, '(?!\\s+(?:to|between)\\s)');

/** How people begin to tell something or to ask about it; whatever else a clause begins with is an order. */
const TELLS =
  /^\W*(?:i|i['’]\p{L}+|we|you|he|she|it|they|there|my|our|the|an?|this|that|these|is|are|was|do|does|did|has|have|how|why|when|where|who|which|what|whats|should|if|because|since|explain|compare)(?!\p{L})/iu;
const ASKS_WHAT_IS_THERE = /^\W*what(?:['’]?s| is| are| do i have)?\b.*\b(?:on|in)\s+(?:my|our)\s*$/i;
const POLITE = /^\W*(?:(?:please|hey|hi|ok|okay|now|then|and|can you|could you|would you|will you|i want you to|i['’]d like you to)\s+)+/i;
/** What stands before the name makes it a subject of the order, not its place. */
const SUBJECT =
  /\b(?:how|why|whether|that|which)\b|\b(?:paragraph|essay|article|text|report|presentation|talk|guide|tutorial|tips|summary|lesson)s?\s+on\s*$|\b(?:log ?in|sign ?in|sign ?up|pay\w*|checkout)\s+(?:with|via|through|using)\s*$/i;

/** Names that are words as well, when they are written small: "crop it to square". */
const WORD = /^(?:square|linear|buffer|runway|katana)$/i;

function isPlaceOfOrder(clause: string, name: string): boolean {
  const place = new RegExp(
    `${BEFORE}(?:(?:in|on|with|using|via|to|into|from|through)\\s+(?:(?:the|my|our)\\s+)?|(?:my|our)\\s+)${literal(name)}${AFTER}(?:\\s+${PLACE}${AFTER}|${ENDS})`,
    'iu',
  );
  const order = clause.replace(POLITE, '');
  const found = place.exec(order);
  if (!found || (WORD.test(name) && !found[0].includes(name))) return false;
  const lead = order.slice(0, found.index + found[0].toLowerCase().indexOf(name.toLowerCase()));
  return ASKS_WHAT_IS_THERE.test(lead) || (!TELLS.test(order) && !SUBJECT.test(lead));
}

function isAskedFor(message: string, { name, aliases = [] }: Named): boolean {
  const clauses = message.replace(/["“„«][^"“”„«»]*["”“»]/g, ' ').split(/[.;:!?\n,]+(?=\s|$)/);
  const names = [name, ...aliases].filter((word) => word.length >= SHORTEST_ALIAS);
  return names.some((word) => clauses.some((clause) => askedToConnect(clause, word) || isPlaceOfOrder(clause, word)));
}

const mentionedConnectors = <C extends Named>(message: string, catalog: readonly C[]): C[] =>
  catalog.filter((app) => isAskedFor(message, app)).slice(0, MOST_APPS);

export function connectAsks<C extends Named>(message: string, catalog: readonly C[]): { apps: C[]; custom: boolean } {
  const apps = message.trim() ? mentionedConnectors(message, catalog) : [];
  return { apps, custom: apps.length === 0 && asksForCustomConnector(message) };
}
