/** A web page as text that a model reads well: headings, links and lists kept, everything else left out. */
import { type Handler, Parser } from 'htmlparser2';

const HIDDEN = new Set(['script', 'style', 'noscript', 'template', 'svg', 'iframe', 'nav', 'button', 'select']);
const BLOCKS = new Set(
  'p div section article main header footer form ul ol table tr h1 h2 h3 h4 h5 h6 blockquote pre figure figcaption dl dt dd br hr li'.split(' '),
);

/** Pages go this deep at most; one that seems deeper leaves its tags open, and each would take longer than the one before. */
const DEEPEST = 500;
/** Their content is no markup, so reading can't begin anew within them. */
const RAW = new Set('script style title textarea iframe noembed noframes xmp plaintext'.split(' '));

export interface PageText {
  title: string;
  text: string;
}

export function pageText(html: string, address: string): PageText {
  let title = '';
  const pieces: string[] = [];
  let hidden = 0;
  let inTitle = false;
  let inPre = 0;
  /** How many pieces so far can be read. */
  let readable = 0;
  /** Open links: where each leads, its opening piece, and what could be read before it. */
  const links: { target: string | null; from: number; before: number }[] = [];

  function write(words: string): void {
    pieces.push(words);
    if (words.trim()) readable += 1;
  }

  function openLink(href: string | undefined): void {
    const target = href && !href.startsWith('#') && URL.canParse(href, address) ? new URL(href, address) : null;
    const leads = target && /^https?:$/.test(target.protocol);
    links.push({ target: leads ? target.href : null, from: pieces.length, before: readable });
    if (leads) pieces.push('[');
  }

  function closeLink(): void {
    const link = links.pop();
    if (!link?.target) return;
    // A link around nothing readable, such as an icon, leaves no trace.
    if (readable > link.before) pieces.push(`](${link.target})`);
    else pieces[link.from] = '';
  }

  let depth = 0;
  let rest = html;
  let parser: Parser;
  /** Takes everything that is open as closed. */
  function beginAnew(): void {
    parser.pause();
    rest = rest.slice(parser.endIndex + 1);
    while (links.length > 0) closeLink();
    depth = 0;
    hidden = 0;
    inPre = 0;
  }

  const handler: Partial<Handler> = {
    onopentag(name, attributes) {
      depth += 1;
      if (depth > DEEPEST && !RAW.has(name)) return beginAnew();
      if (name === 'title' && !title && !hidden) inTitle = true;
      if (HIDDEN.has(name)) hidden += 1;
      if (hidden) return;
      if (BLOCKS.has(name)) pieces.push(name === 'li' ? '\n- ' : '\n');
      if (/^h[1-6]$/.test(name)) pieces.push(`\n${'#'.repeat(Number(name[1]))} `);
      if (name === 'td' || name === 'th') pieces.push(' | ');
      if (name === 'pre') inPre += 1;
      if (name === 'img' && attributes.alt) write(`[image: ${attributes.alt}]`);
      if (name === 'a') openLink(attributes.href);
    },
    ontext(words) {
      if (inTitle) title += words;
      else if (!hidden) write(inPre ? words : words.replace(/\s+/g, ' '));
    },
    onclosetag(name) {
      depth = Math.max(0, depth - 1);
      if (name === 'title') inTitle = false;
      if (HIDDEN.has(name)) hidden = Math.max(0, hidden - 1);
      else if (!hidden && name === 'a') closeLink();
      else if (!hidden && name === 'pre') inPre = Math.max(0, inPre - 1);
      else if (!hidden && BLOCKS.has(name)) pieces.push('\n');
    },
  };
  for (let read = ''; rest !== read; ) {
    read = rest;
    parser = new Parser(handler);
    parser.end(read);
  }
  const lines = pieces
    .join('')
    .split('\n')
    .map((line) => line.trimEnd().replace(/^ (?! )/, ''));
  return {
    title: title.replace(/\s+/g, ' ').trim(),
    text: lines
      .join('\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim(),
  };
}
