/** What both remote-access pages begin with. */

export const query = new URLSearchParams(location.search);

export const part = <T extends HTMLElement>(id: string): T => document.getElementById(id) as T;

let words: Readonly<Record<string, string>> = {};

/** In the language of the application's window. What the other computer says may be no words of ours. */
export const t = (text: string, values: Record<string, string | number> = {}): string =>
  (words[text] ?? text).replace(/\{(\w+)\}/g, (whole, name: string) => String(values[name] ?? whole));

/** What already stands on the page. */
function translatePage(): void {
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const { currentNode: node } = texts;
    if (words[node.nodeValue!]) node.nodeValue = words[node.nodeValue!]!;
  }
  for (const name of ['aria-label', 'title'])
    for (const element of document.querySelectorAll(`[${name}]`)) element.setAttribute(name, t(element.getAttribute(name)!));
}

/** Answers when the page speaks the person's language. */
export async function openPage(): Promise<void> {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  const wanted = query.get('theme');
  const apply = () => {
    document.documentElement.dataset.theme = wanted === 'light' || wanted === 'dark' ? wanted : dark.matches ? 'dark' : 'light';
  };
  apply();
  dark.addEventListener('change', apply);
  // A file that is let go here must not take the page's place.
  addEventListener('drop', (event) => event.preventDefault());
  addEventListener('dragover', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
  words = await window.avRemote.words().catch(() => ({}));
  translatePage();
}
