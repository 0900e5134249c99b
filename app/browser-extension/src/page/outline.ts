/** Writes a page down as a person would read it aloud: its text line by line, and what can be used on it with a number. */
import { childrenOf, isSeen, nameOf, numberOf, shownText, tidy } from './elements';
import { MARK } from './mark';
import { isSecret, withoutSecrets } from './private';
import { REF } from './sign';

const SKIPPED = new Set(['SCRIPT', 'STYLE', 'NOSCRIPT', 'TEMPLATE', 'IFRAME', 'FRAME', 'OBJECT', 'HEAD', MARK.toUpperCase()]);
const ROLES =
  'button link checkbox radio switch tab menuitem menuitemcheckbox menuitemradio option combobox textbox searchbox slider spinbutton treeitem'.split(' ');
const USABLE = `a[href], button, input, select, textarea, summary, [tabindex="0"], [onclick], ${ROLES.map((role) => `[role=${role}]`).join(', ')}`;
const MOST_OPTIONS = 15;
/** A row of things side by side with no more text than this is one line. */
const ROW_TEXT = 240;
const MOST_LINES = 4000;
/** As it is drawn on a picture of the card. */
const CARD_IN_PIECES = /^\d{4}(?: \| \d{4}){3}$/;

function stateOf(element: Element): string {
  const says = (name: string, value = 'true') => element.getAttribute(`aria-${name}`) === value;
  const states = [
    (element.matches(':disabled') || says('disabled')) && 'disabled',
    says('expanded') && 'open',
    says('expanded', 'false') && 'closed',
    (says('selected') || says('pressed') || (element.hasAttribute('aria-current') && !says('current', 'false'))) && 'chosen',
    says('invalid') && 'invalid',
  ].filter(Boolean);
  return states.length > 0 ? ` (${states.join(', ')})` : '';
}

function optionsOf(select: HTMLSelectElement): string {
  const texts = [...select.options].map(({ text }) => tidy(text, 60));
  const more = texts.length - MOST_OPTIONS;
  return `${texts.slice(0, MOST_OPTIONS).join(' / ')}${more > 0 ? ` / … ${more} more` : ''}`;
}

/** Kind, name and value of a form's field. */
function fieldWords(field: Element): string {
  const named = (kind: string, value: string) => `${kind} "${nameOf(field)}": ${value || '-'}`;
  if (isSecret(field)) return named('secret field', 'only the person fills it in');
  if (field instanceof HTMLSelectElement) {
    const chosen = [...field.selectedOptions].map(({ text }) => tidy(text, 60)).join(', ');
    return `${named('choice', chosen)} (of ${optionsOf(field)})`;
  }
  if (!(field instanceof HTMLInputElement)) return named('text', tidy((field as HTMLTextAreaElement).value ?? shownText(field), 1000));
  switch (field.type) {
    case 'checkbox':
    case 'radio':
      return named(field.type, field.checked ? 'on' : 'off');
    case 'submit':
    case 'button':
    case 'reset':
    case 'image':
      return `button ${nameOf(field)}`;
    case 'file':
      return named('file', field.files?.[0]?.name ?? 'the person chooses it');
    case 'range':
      return named('range', `${field.value} (${field.min || 0} to ${field.max || 100})`);
    default:
      return named(
        field.type === 'search' || field.type === 'email' || field.type === 'tel' || field.type === 'url' ? 'text' : field.type,
        tidy(field.value, 1000),
      );
  }
}

const isField = (element: Element) =>
  element.matches('input, select, textarea, [role=textbox]') ||
  (element instanceof HTMLElement && element.isContentEditable && !element.parentElement?.isContentEditable);

/** What the element is to someone who wants to use it; null for mere content. */
function kindOf(element: Element, style: CSSStyleDeclaration): string | null {
  if (element.matches('a[href]')) return 'link';
  if (element.matches('button, summary')) return 'button';
  const role = element.getAttribute('role') ?? '';
  if (ROLES.includes(role)) return role;
  if (element.matches('[onclick], [tabindex="0"]') && element.matches(':not(body, html, main, [role=dialog], [role=region])') && style.cursor === 'pointer')
    return 'button';
  // A handler leaves no trace in the page, the hand-shaped pointer does.
  const parent = element.parentElement;
  return style.cursor === 'pointer' && parent && getComputedStyle(parent).cursor !== 'pointer' && !element.closest('label, a, button') ? 'button' : null;
}

/** A label whose own box or dot is drawn by the page stands for the field behind it. */
function standsFor(element: Element): HTMLInputElement | null {
  const field = element instanceof HTMLLabelElement ? element.control : null;
  return field instanceof HTMLInputElement && ['checkbox', 'radio', 'file'].includes(field.type) && !isSeen(field) ? field : null;
}

export function outline(root: Element): string[] {
  const lines: string[] = [];
  let line = '';
  let inRow = 0;

  /** A line that has only its sign so far waits for its words. */
  function end(): void {
    const said = line
      .replace(/\s+/g, ' ')
      .replace(/(?:\| )+(?=\|)/g, '')
      .replace(/^[ |]+|[ |]+$/g, '');
    const text = withoutSecrets(said.replace(CARD_IN_PIECES, (pieces) => withoutSecrets(pieces.replaceAll(' |', '')).replace(/^\d.*/, pieces)));
    if (inRow > 0) line += ' ';
    else if (/[^\s#|-]/.test(text)) {
      lines.push(text);
      line = '';
    }
  }

  const put = (element: Element, words: string) => {
    line += ` [${REF}${numberOf(element)} ${words}${stateOf(element)}] `;
  };
  /** In a line of its own, so that little changes in the outline when something is filled in. */
  const putField = (element: Element, field: Element) => {
    end();
    put(element, fieldWords(field));
    end();
  };

  function inside(element: Element, between = ''): void {
    for (const child of childrenOf(element)) {
      visit(child);
      if (between && child instanceof Element) line += between;
    }
  }

  function visit(node: Node): void {
    if (lines.length >= MOST_LINES) return;
    if (node instanceof Text) line += node.data;
    if (node instanceof HTMLBRElement) end();
    if (!(node instanceof Element) || SKIPPED.has(node.tagName.toUpperCase())) return;
    const style = getComputedStyle(node);
    if (style.display === 'none' || style.opacity === '0') return;
    if (style.display !== 'contents' && !isSeen(node)) {
      // A hidden part may hold visible ones.
      for (const child of childrenOf(node)) if (child instanceof Element) visit(child);
      return;
    }
    visitSeen(node, style);
  }

  function visitSeen(element: Element, style: CSSStyleDeclaration): unknown {
    const behind = standsFor(element);
    if (behind) return putField(element, behind);
    if (element instanceof HTMLLabelElement && element.control && isSeen(element.control)) {
      // Its words stand with the field.
      if (element.contains(element.control)) visit(element.control);
      return;
    }
    if (isField(element)) return element instanceof HTMLInputElement && element.type === 'hidden' ? undefined : putField(element, element);
    if (element instanceof HTMLImageElement) {
      if (element.alt.trim()) line += ` (picture: ${tidy(element.alt, 120)}) `;
      return;
    }
    if (element instanceof SVGElement) return;

    const kind = kindOf(element, style);
    const holdsOthers = kind !== null && element.querySelector(USABLE) !== null;
    if (kind && !holdsOthers) return put(element, `${kind} ${nameOf(element)}`.trim());
    // Rows and cards that open something, and hold buttons of their own as well.
    const sign = () => kind && put(element, kind);

    const { display } = style;
    if (/^(?:inline|contents|ruby)/.test(display)) {
      sign();
      return inside(element);
    }
    if (display === 'table-cell') {
      sign();
      inside(element);
      line += ' | ';
      return;
    }
    const aside = /^(?:flex|grid)/.test(display) && !style.flexDirection.startsWith('column');
    const row = display === 'table-row' || (aside && element.childElementCount > 1 && (element.textContent ?? '').length < ROW_TEXT);
    end();
    const level = /^H([1-6])$/.exec(element.tagName)?.[1];
    if (level) line += `${'#'.repeat(Number(level))} `;
    else if (element.tagName === 'LI') line += '- ';
    sign();
    if (row) inRow += 1;
    inside(element, row && aside ? ' | ' : '');
    if (row) inRow -= 1;
    end();
    if (inRow === 0) line = '';
  }

  visit(root);
  end();
  return lines;
}

/** A dialog that covers the page is all that can be used. */
export function topmost(): Element {
  const modal = [...document.querySelectorAll('dialog:modal, [aria-modal=true]')].findLast(isSeen);
  return modal ?? document.body ?? document.documentElement;
}
