import { DeckCard } from '@agent-vantle/ui';
import type { DeckRow } from '@agent-vantle/ui/rows';
import { useEffect, useState } from 'react';
import { attempt, saveCopy } from '../file-actions';
import { t } from '../i18n';
import { useChat } from '../store';
import { pagesOf } from './deck-pages';

/** How long a deck of this many slides and pictures usually takes. */
export const deckEtaMs = (slides: number, pictures: number): number => 1500 + 350 * slides + 2200 * pictures;

/** A designed deck, with the files on this computer behind its buttons. */
export function DeckPanel({ row, chatId, folder }: { row: DeckRow; chatId: string; folder: string }) {
  const { id, callId, status, title, slides, pictures, pptx, pdf } = row;
  const waits = useChat(chatId, ({ approvals }) => approvals.some(({ toolCallId }) => toolCallId === callId));
  const [pages, setPages] = useState<string[] | null>(null);
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    setPages(null);
    setFailed(false);
    if (status !== 'ok' || !pdf) return;
    let wanted = true;
    pagesOf(folder, pdf, id).then(
      (made) => wanted && setPages(made),
      () => wanted && setFailed(true),
    );
    return () => {
      wanted = false;
    };
  }, [status, pdf, id, folder]);
  // The question stands below; nothing is designed before its answer.
  if (waits) return null;
  return (
    <DeckCard
      title={title}
      status={status}
      slides={slides}
      pages={pages}
      pagesError={failed ? t('The slide previews could not be shown. The files are ready to download.') : undefined}
      etaMs={deckEtaMs(slides, pictures)}
      onDownloadPptx={pptx ? () => void saveCopy(folder, pptx, false) : undefined}
      onDownloadPdf={pdf ? () => void saveCopy(folder, pdf, false) : undefined}
      onOpen={pptx ? () => void attempt((engine) => engine.openFile(folder, pptx)) : undefined}
      t={t}
    />
  );
}
