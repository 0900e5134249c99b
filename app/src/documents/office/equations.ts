/** Equations of Office files in one line, as people type them: (a+b)/2, x^2, √(3). */
import type { Element } from '@xmldom/xmldom';
import { children } from './xml';

/**
 * Works hand in hand with equationText, which comes back here for what lies below a child, so
 * nested equations are written from the inside outwards. A missing node gives an empty text.
 */
const textIn = (node: Element | undefined): string => (node ? children(node).map(equationText).join('') : '');
const part = (node: Element, name: string): string => textIn(children(node).find(({ localName }) => localName === name));
/** What is more than one sign long stays together in brackets. */
const whole = (text: string): string => (/^(?:[\p{L}\p{N}.,]*|\([^()]*\))$/u.test(text) ? text : `(${text})`);
/**
 * Accepts an element just two levels below the node, inside its own properties: a nested equation
 * may hold a setting of the same name, which must not count for the outer one.
 */
const setting = (node: Element, name: string): string | undefined =>
  Array.from(node.getElementsByTagNameNS('*', name))
    .find(({ parentNode }) => parentNode?.parentNode === node)
    ?.getAttributeNS(node.namespaceURI, 'val') ?? undefined;

export function equationText(node: Element): string {
  const raised = () => `^${whole(part(node, 'sup'))}`;
  const lowered = () => `_${whole(part(node, 'sub'))}`;
  switch (node.localName) {
    case 't':
      return node.textContent ?? '';
    case 'f':
      // A numerator a+b gets brackets and a denominator 2 stays bare, which makes (a+b)/2.
      return `${whole(part(node, 'num'))}/${whole(part(node, 'den'))}`;
    case 'sSup':
      return `${whole(part(node, 'e'))}${raised()}`;
    case 'sSub':
      return `${whole(part(node, 'e'))}${lowered()}`;
    case 'sSubSup':
      return `${whole(part(node, 'e'))}${lowered()}${raised()}`;
    case 'rad':
      return `${part(node, 'deg')}√${whole(part(node, 'e'))}`;
    case 'nary':
      // An empty limit is tested for first, as it would otherwise leave a lone _ or ^ behind.
      return `${setting(node, 'chr') ?? '∫'}${part(node, 'sub') && lowered()}${part(node, 'sup') && raised()} ${part(node, 'e')}`;
    case 'd': {
      const inside = children(node).filter(({ localName }) => localName === 'e');
      // The usual signs stand in for a setting that is absent; one that is there but empty stays
      // empty, so a brace open on one side gets no closing sign.
      return `${setting(node, 'begChr') ?? '('}${inside.map(textIn).join(setting(node, 'sepChr') ?? '|')}${setting(node, 'endChr') ?? ')'}`;
    }
    case 'm':
      return `[${children(node)
        .filter(({ localName }) => localName === 'mr')
        .map((row) => children(row).map(textIn).join(', '))
        .join('; ')}]`;
    default:
      return textIn(node);
  }
}
