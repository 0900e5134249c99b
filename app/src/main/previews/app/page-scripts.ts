/** Scripts that the static server puts into every page, as they were built. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

export interface PageScripts {
  /** Fits designs of fixed size into the frame, and keeps the person's place. */
  fit: string;
  /** Lets the person point at an element. */
  picker: string;
}

export function readPageScripts(appRoot: string): PageScripts {
  const element = (name: string) => `<script>${readFileSync(join(appRoot, 'build', 'pages', `${name}.js`), 'utf8').replaceAll('</', '<\\/')}</script>`;
  return { fit: element('fit') + element('keep-place'), picker: element('picker') };
}
