/** Tools that make new files unasked: whether one would take the place of a file that is there. */
import { resolve } from 'node:path';
import type { SERVER_TOOLS, ToolServer } from '@agent-vantle/contract/tools';
import { CUT_INPUT_TEXT } from '../../normalize';

type Input = Record<string, unknown>;
type Making = {
  [S in ToolServer]: { [T in keyof (typeof SERVER_TOOLS)[S]]: (typeof SERVER_TOOLS)[S][T] extends 'make' ? T : never }[keyof (typeof SERVER_TOOLS)[S]];
}[ToolServer];

const text = (value: unknown, otherwise: string) => (typeof value === 'string' && value ? value : otherwise);

/** What each writes; a folder stands for the pictures in it, however many they are. */
const WRITES: Record<Making, (input: Input) => string[]> = {
  render_pdf: ({ out, preview_dir }) => [text(out, '.'), text(preview_dir, 'work/pdf-preview')],
  brand_analyze: ({ out }) => ['brand-analysis.json', 'palette-preview.png'].map((name) => `${text(out, 'work/brand')}/${name}`),
};

export function makesOnlyNew(action: string, input: Input | null, folder: string | undefined, exists: (path: string) => boolean): boolean {
  const tool = /^agent-vantle-browser_(.+)$/.exec(action)?.[1] ?? '';
  if (!folder || !input || !Object.hasOwn(WRITES, tool)) return false;
  return WRITES[tool as Making](input).every((path) => path.length < CUT_INPUT_TEXT && !exists(resolve(folder, path)));
}
