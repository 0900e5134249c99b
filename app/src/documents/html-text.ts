/** The HTML that a word-processing document was turned into, as plain text with a line for each block. */
import { Parser } from 'htmlparser2';

const BLOCK = new Set(['p', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'li', 'tr', 'ul', 'ol', 'table', 'pre', 'blockquote', 'dt', 'dd']);

export function htmlToText(html: string): string {
  const lines: string[] = [];
  let text = ''; // the line that is being written: looking at all of it each time would take ever longer
  const lists: { ordered: boolean; count: number }[] = [];
  let cell = 0; // how many table cells are open: inside one, blocks are only set apart by blanks
  const line = () => {
    if (cell > 0) text = `${text.trimEnd()} `;
    else if (text) {
      lines.push(text.endsWith('\n') ? text : `${text}\n`);
      text = '';
    }
  };
  const parser = new Parser({
    onopentag(name) {
      if (BLOCK.has(name) && !text.endsWith('- ') && !/\d+\. $/.test(text)) line();
      const heading = /^h([1-6])$/.exec(name);
      if (heading && cell === 0) text += `${'#'.repeat(Number(heading[1]))} `;
      if (name === 'ul' || name === 'ol') lists.push({ ordered: name === 'ol', count: 0 });
      if (name === 'li') {
        const list = lists.at(-1);
        text += '  '.repeat(Math.max(0, lists.length - 1)) + (list?.ordered ? `${++list.count}. ` : '- ');
      }
      if (name === 'br') text += cell > 0 ? ' ' : '\n';
      if (name === 'tr') text += '|';
      if (name === 'td' || name === 'th') {
        text += ' ';
        cell++;
      }
    },
    ontext(words) {
      text += words;
    },
    onclosetag(name) {
      if (name === 'ul' || name === 'ol') lists.pop();
      if (name === 'td' || name === 'th') {
        cell--;
        text = `${text.trimEnd()} |`;
      } else if (BLOCK.has(name)) line();
    },
  });
  parser.write(html);
  parser.end();
  return [...lines, text].join('').trim();
}
