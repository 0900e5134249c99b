import { extname } from 'node:path';

/** "report.pdf", then "report (2).pdf", "report (3).pdf" and so on. */
export function freeName(name: string, taken: (candidate: string) => boolean, first = 2): string {
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  let candidate = name;
  for (let number = first; taken(candidate); number += 1) candidate = `${stem} (${number})${extension}`;
  return candidate;
}
