/** Equations as people type them in one line: "(a+b)/2 h^2". */
import type { Element } from '@xmldom/xmldom';
import { children } from './xml';

/**
 * Goes down child by child, so settings of nested equations can't slip in. Undefined means that
 * the setting isn't there, an empty text that its element is there without a value; isOn and the
 * defaults below rely on that difference.
 */
const settingOf = (node: Element, properties: string, name: string): string | undefined => {
  const found = children(node).find(({ localName }) => localName === properties);
  const setting = found && children(found).find(({ localName }) => localName === name);
  return setting && (Array.from(setting.attributes).find(({ localName }) => localName === 'val')?.value ?? '');
};
/** What is no single name or number needs brackets to stay together. */
const whole = (text: string): string => (/^(?:[\p{L}\p{M}]|[\d.,]+|\([^()]*\))$/u.test(text) ? text : `(${text})`);
/**
 * An element without a value counts as on, so the mere presence of degHide hides the degree.
 */
const isOn = (value: string | undefined): boolean => value !== undefined && !/^(?:0|false|off)$/.test(value);

export function mathText(node: Element): string {
  const all = children(node);
  const part = (name: string): string => all.flatMap((child) => (child.localName === name ? mathText(child) : [])).join('');
  // Empty text passes through unchanged, so an absent index or exponent leaves no lone sign.
  const low = (text: string) => text && `_${whole(text)}`;
  const high = (text: string) => text && `^${whole(text)}`;
  switch (node.localName) {
    case 't':
      return node.textContent ?? '';
    case 'f':
      return settingOf(node, 'fPr', 'type') === 'noBar' ? `(${part('num')} over ${part('den')})` : `${whole(part('num'))}/${whole(part('den'))}`;
    case 'sSup':
    case 'sSub':
    case 'sSubSup':
      // One line serves all three forms, as low and high add nothing for the part that is absent:
      // x with 1 below and 2 above gives x_1^2.
      return `${whole(part('e'))}${low(part('sub'))}${high(part('sup'))}`;
    case 'sPre':
      return `${low(part('sub'))}${high(part('sup'))}${whole(part('e'))}`;
    case 'rad':
      return `${isOn(settingOf(node, 'radPr', 'degHide')) ? '' : part('deg')}√${whole(part('e'))}`;
    case 'nary':
      return `${settingOf(node, 'naryPr', 'chr') ?? '∫'}${low(part('sub'))}${high(part('sup'))} ${part('e')}`;
    case 'limLow':
      return `${part('e')}${low(part('lim'))}`;
    case 'limUpp':
      return `${part('e')}${high(part('lim'))}`;
    case 'func':
      return `${part('fName')} ${part('e')}`;
    case 'd': {
      // Defaults apply to undefined alone. A sign set to an empty text stays empty, as for a brace
      // that is open on one side.
      const [open = '(', close = ')', between = '|'] = ['begChr', 'endChr', 'sepChr'].map((name) => settingOf(node, 'dPr', name));
      return open + all.flatMap((child) => (child.localName === 'e' ? mathText(child) : [])).join(between) + close;
    }
    case 'm':
      // Commas part the cells and semicolons the rows: [1, 0; 0, 1].
      return `[${all.flatMap((child) => (child.localName === 'mr' ? children(child).map(mathText).join(', ') : [])).join('; ')}]`;
    case 'eqArr':
      return all.flatMap((child) => (child.localName === 'e' ? mathText(child) : [])).join('; ');
    default: {
      // Properties go before the texts are made, so that both lists share their indexes in the
      // steps below.
      const parts = all.filter(({ localName }) => !localName?.endsWith('Pr'));
      const texts = parts.map(mathText);
      // Tells whether a text would read as multiplied with what stands before it. After the
      // fraction 1/2, x^2 is such a factor and the line becomes (1/2) x^2, while +x leaves the
      // fraction bare. The default covers the last part, which has no neighbour.
      const isFactor = (text = '') => /^[\p{L}\d(√]/u.test(text);
      // In one line, a factor after a fraction would seem to stand below it.
      return texts
        .map((text, index) => (parts[index]!.localName === 'f' && isFactor(texts[index + 1]) ? `(${text})` : text))
        .reduce(
          (line, text, index) => line + (index > 0 && parts[index]!.localName !== 'r' && isFactor(text) && /[\p{L}\d)]$/u.test(line) ? ' ' : '') + text,
          '',
        );
    }
  }
}
