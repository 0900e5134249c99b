/** A designed slide deck as the card that the conversation shows for it. */
import { type ToolPart, toolName } from '@agent-vantle/contract';
import type { DeckRow } from '@agent-vantle/ui/rows';
import { savedPaths } from './files';
import { inputText } from './tool-summary';

export const DECK_TOOLS = new Set(['presentation_create', 'presentation_update']);

const isPdf = (path: string) => /\.pdf$/i.test(path);

/** A deck that others have worked on is changed without making the PDF that the card shows: then it is a file like others. */
export const hasCard = (part: ToolPart): boolean =>
  toolName(part.tool) !== 'presentation_update' || part.status !== 'completed' || savedPaths(part).some(isPdf);

export function deckRow(part: ToolPart, id: string): DeckRow {
  const saved = savedPaths(part);
  const pptx = saved.find((path) => /\.pptx$/i.test(path)) ?? (inputText(part, 'path') || undefined);
  const pdf = saved.find(isPdf);
  const outline: unknown[] = Array.isArray(part.input?.slides) ? part.input.slides : [];
  const counted = part.output?.match(/\ba (\d+)-slide deck/);
  const fileName = pptx?.split(/[\\/]/).at(-1) ?? '';
  return {
    kind: 'deck',
    id,
    callId: part.id,
    status: part.status === 'completed' && pdf ? 'ok' : part.status === 'running' ? 'running' : 'error',
    title: inputText(part, 'title') || fileName.replace(/\.pptx$/i, ''),
    slides: counted ? Number(counted[1]) : outline.length,
    pictures: outline.filter((slide) => Boolean((slide as { image?: unknown } | null)?.image)).length,
    ...(pptx ? { pptx } : {}),
    ...(pdf ? { pdf } : {}),
  };
}
