/** A web page as text that a model reads well: headings, links and lists kept, everything else left out. */
import { Parser } from 'htmlparser2';

const HIDDEN = new Set(['script', 'style', 'noscript', 'template', 'svg', 'iframe', 'nav', 'footer', 'form', 'button', 'select']);
const BLOCKS = new Set('p div section article main header ul ol table tr h1 h2 h3 h4 h5 h6 blockquote pre figure figcaption dl dt dd br hr li'.split(' '));

export interface PageText {
  title: string;
  text: string;
}

export function pageText(html: string, address: string): PageText {
  let title = '';
  let text = '';
  let hidden = 0;
  let inTitle = false;
  let inPre = 0;
  const links: (string | null)[] = [];

  const parser = new Parser({
    onopentag(name, attributes) {
      if (name === 'title' && !title) inTitle = true;
      if (HIDDEN.has(name)) hidden += 1;
      if (hidden) return;
      if (BLOCKS.has(name)) text += name === 'li' ? '\n- ' : '\n';
      if (/^h[1-6]$/.test(name)) text += `\n${'#'.repeat(Number(name[1]))} `;
      if (name === 'td' || name === 'th') text += ' | ';
      if (name === 'pre') inPre += 1;
      if (name === 'img' && attributes.alt) text += `[image: ${attributes.alt}]`;
      if (name === 'a') {
        const target = attributes.href && URL.canParse(attributes.href, address) ? new URL(attributes.href, address) : null;
        links.push(target && /^https?:$/.test(target.protocol) && !attributes.href.startsWith('#') ? target.href : null);
        if (links.at(-1)) text += '[';
      }
    },
    ontext(words) {
      if (inTitle) title += words;
      else if (!hidden) text += inPre ? words : words.replace(/\s+/g, ' ');
    },
    onclosetag(name) {
      if (name === 'title') inTitle = false;
      if (HIDDEN.has(name)) hidden = Math.max(0, hidden - 1);
      else if (!hidden && name === 'a') {
        const target = links.pop();
        if (target) text += `](${target})`;
      } else if (!hidden && name === 'pre') inPre = Math.max(0, inPre - 1);
      else if (!hidden && BLOCKS.has(name)) text += '\n';
    },
  });
  parser.end(html);
  const lines = text.split('\n').map((line) => line.trimEnd().replace(/^ (?! )/, ''));
  return {
    title: title.replace(/\s+/g, ' ').trim(),
    text: lines
      .join('\n')
      .replace(/\[\s*\]\([^)]*\)/g, '')
      .replace(/\n{3,}/g, '\n\n')
      .trim(),
  };
}
