/** Content that should be there and isn't: pictures that didn't load, parts that stay invisible, links to nothing. */
import { areaOf, boxOf, clipsOf, opacityOf, quote, selectorOf, shared, styleOf, upwards } from './boxes';
import { type Item, type Problem, problem } from './problems';

const nameOf = (address: string) => (address.startsWith('data:') ? 'a picture inside the page' : address);

export async function missingPictures(): Promise<Problem[]> {
  const items: Item[] = [];
  for (const image of document.images) {
    if (!image.checkVisibility()) continue;
    const asked = image.getAttribute('src') ?? image.getAttribute('srcset') ?? '';
    if (!asked) items.push({ selector: selectorOf(image), detail: 'has no address' });
    else if (image.complete && image.naturalWidth === 0 && !/\.svg(?:$|[?#])|^data:image\/svg/i.test(asked))
      items.push({ selector: selectorOf(image), detail: `${nameOf(asked)} did not load` });
    else if (
      image.complete &&
      image.naturalWidth === 0 &&
      !(await image.decode().then(
        () => true,
        () => false,
      ))
    )
      items.push({ selector: selectorOf(image), detail: `${nameOf(asked)} did not load` });
  }
  const behind = new Map<string, Element>();
  for (const element of document.body.querySelectorAll('*')) {
    for (const [, address] of styleOf(element).backgroundImage.matchAll(/url\("((?!data:)[^"]+)"\)/g)) if (!behind.has(address!)) behind.set(address!, element);
  }
  await Promise.all(
    [...behind].map(async ([address, element]) => {
      const picture = new Image();
      picture.src = address;
      const good = await picture.decode().then(
        () => true,
        () => false,
      );
      if (!good && element.checkVisibility())
        items.push({ selector: selectorOf(element), detail: `${decodeURI(address.split('/').slice(-2).join('/'))} did not load` });
    }),
  );
  return problem('image-broken', 'Pictures are missing.', items);
}

/** Selectors of what appears when the pointer or the keyboard gets there. */
export function shownOnDemand(): string[] {
  const found: string[] = [];
  const read = (rules: CSSRuleList) => {
    for (const rule of rules) {
      if (
        rule instanceof CSSStyleRule &&
        /:(?:hover|focus|checked|target|active)/.test(rule.selectorText) &&
        (rule.style.opacity || rule.style.visibility || rule.style.display)
      ) {
        found.push(
          ...rule.selectorText.split(',').map((selector) => selector.replace(/:(?:hover|focus(?:-within|-visible)?|checked|target|active)/g, '').trim()),
        );
      }
      if ('cssRules' in rule) read(rule.cssRules as CSSRuleList);
    }
  };
  for (const sheet of document.styleSheets) {
    try {
      read(sheet.cssRules);
    } catch {
      // A foreign style sheet keeps its rules to itself.
    }
  }
  return found.filter(Boolean);
}

export const matches = (element: Element, selector: string) => {
  try {
    return element.matches(selector);
  } catch {
    // What is left of the selector is none.
    return false;
  }
};

/** Parts that take up room and stay invisible, as after an entrance that never came. */
export function hiddenContent(): Problem[] {
  const onDemand = shownOnDemand();
  const hidden = [...document.body.querySelectorAll<HTMLElement>('*')].filter((element) => {
    const style = styleOf(element);
    if (!(Number(style.opacity) < 0.1 || style.visibility === 'hidden') || style.display === 'contents') return false;
    const parent = element.parentElement!;
    return opacityOf(parent) >= 0.1 && styleOf(parent).visibility !== 'hidden';
  });
  const items: Item[] = [];
  for (const element of hidden) {
    const text = element.textContent?.trim() ?? '';
    const box = clipsOf(element).reduce((part, clip) => shared(part, clip.box), boxOf(element));
    if (
      (text.length < 12 && !element.querySelector('img,svg,video,canvas')) ||
      areaOf(box) < 1500 ||
      element.closest('[aria-hidden="true"],[inert],[hidden],dialog,template')
    )
      continue;
    // Menus, tips and dialogs stand outside the flow until they are called.
    if ([...upwards(element)].some((node) => ['absolute', 'fixed'].includes(styleOf(node).position))) continue;
    if (onDemand.some((selector) => matches(element, selector))) continue;
    // Slides lie on top of each other, and one of them shows.
    const instead = [...(element.parentElement?.children ?? [])].some(
      (other) => other !== element && opacityOf(other) > 0.5 && styleOf(other).visibility !== 'hidden' && areaOf(shared(boxOf(other), box)) > areaOf(box) * 0.5,
    );
    if (!instead) items.push({ selector: selectorOf(element), detail: text ? `${quote(text)} can not be seen` : 'can not be seen' });
  }
  return problem('hidden-content', 'Content stays invisible.', items);
}

/** Links inside the page whose target is missing. Addresses such as #/cart belong to the page's own navigation. */
export function deadAnchors(): Problem[] {
  const items = [...document.querySelectorAll<HTMLAnchorElement>('a[href^="#"]')].flatMap((link) => {
    const name = link.getAttribute('href')!.slice(1);
    if (!name || name === 'top' || !/^[\p{L}\p{N}_-]+$/u.test(name) || document.getElementById(name) || document.getElementsByName(name).length > 0) return [];
    return [{ link, name }];
  });
  // A page that names no target at all finds its way by script.
  const used = [...document.querySelectorAll('a[href^="#"]')].some((link) => document.getElementById(link.getAttribute('href')!.slice(1)));
  return used
    ? problem(
        'link-dead',
        'Links lead to parts that the page does not have.',
        items.map(({ link, name }) => ({ selector: selectorOf(link), detail: `#${name}` })),
      )
    : [];
}

/** Files that the page links to; the application sees whether they are there. */
export const linkedFiles = (): { address: string; selector: string }[] =>
  location.protocol !== 'file:'
    ? []
    : [...document.querySelectorAll<HTMLAnchorElement>('a[href]')]
        .filter((link) => link.protocol === 'file:' && link.pathname !== location.pathname)
        .slice(0, 200)
        .map((link) => ({ address: link.href, selector: selectorOf(link) }));
