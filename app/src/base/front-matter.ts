/** Reads a skill's name and description from the block at the top of its `SKILL.md`. Line by line: descriptions are often no valid YAML. */

export interface FrontMatter {
  name: string;
  description: string;
}

const BLOCK = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;

/** The lines below `key: |` or `key: >`, up to the next one that starts in the first column. */
function readBlock(lines: string[], folded: boolean): string {
  const end = lines.findIndex((line) => /^[^ \t]/.test(line) && line.trim());
  const block = (end < 0 ? lines : lines.slice(0, end)).map((line) => line.trimEnd());
  while (block.at(-1) === '') block.pop();
  if (!folded) {
    const indent = Math.min(...block.filter(Boolean).map((line) => line.length - line.trimStart().length));
    return block.map((line) => line.slice(indent)).join('\n');
  }
  const paragraphs: string[][] = [[]];
  for (const line of block) {
    if (line) paragraphs.at(-1)!.push(line.trim());
    else paragraphs.push([]);
  }
  return paragraphs
    .filter((paragraph) => paragraph.length > 0)
    .map((paragraph) => paragraph.join(' '))
    .join('\n');
}

function pick(lines: string[], key: string): string {
  const at = lines.findIndex((line) => line.startsWith(`${key}:`));
  if (at < 0) return '';
  const value = lines[at]!.slice(key.length + 1).replace(/^[ \t]+|[ \t]+$/g, '');
  if (/^[|>][\d+-]*$/.test(value)) return readBlock(lines.slice(at + 1), value.startsWith('>'));
  const quoted = value.length >= 2 && /^["']/.test(value) && value.at(-1) === value[0];
  return quoted ? value.slice(1, -1) : value;
}

export function parse(text: unknown): FrontMatter | null {
  if (typeof text !== 'string') return null;
  const block = BLOCK.exec(text.replace(/^\uFEFF/, ''))?.[1];
  if (block === undefined) return null;
  const lines = block.split(/\r?\n/);
  return { name: pick(lines, 'name'), description: pick(lines, 'description') };
}
