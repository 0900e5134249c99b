/** Which documents the window can show, and as what. Kept apart so that asking costs nothing. */
import { kindOfFile } from '@agent-vantle/contract/file-kinds';

const DOCUMENTS = ['pdf', 'html', 'slides', 'sheet'] as const;

export function kindOf(path: string): (typeof DOCUMENTS)[number] | undefined {
  const { view } = kindOfFile(path);
  return DOCUMENTS.find((kind) => kind === view);
}
