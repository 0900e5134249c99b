/*
 * Shows a button for each format suggested for an answer's text and, beneath them, a card for each
 * file already made from it. A press runs create, which waits for onCreate, files the result in a
 * module-wide map under the row's id, and then copies that map entry into state to redraw the
 * cards. While the thread is busy or no format fits, nothing is drawn, but the map keeps its
 * files.
 */
import { useContext, useState } from 'react';
import { type ExportFormat, suggestedFormats } from '../assistant/formats';
import { Icon, type IconName } from '../icon';
import type { AssistantRow, UiFile } from '../rows';
import { useUiStrings } from '../strings';
import { FileCard, type FileHandlers } from './file-views';
import { ThreadBusy } from './turn-outputs';

const ICONS: Partial<Record<ExportFormat, IconName>> = { xlsx: 'table', pptx: 'slides' };

/** By answer: what was made of it is there again when the person comes back from another chat or the settings. */
const madeOf = new Map<string, UiFile[]>();

interface DocumentChipsProps extends Pick<FileHandlers, 'onOpenFile' | 'fileActions'> {
  row: AssistantRow;
  onCreate(row: AssistantRow, format: ExportFormat): Promise<UiFile | null | undefined>;
}

/** Offers to turn an answer into the documents that it would make. */
export function DocumentChips({ row, onCreate, onOpenFile, fileActions }: DocumentChipsProps) {
  const strings = useUiStrings();
  const [making, setMaking] = useState<ExportFormat>();
  const [made, setMade] = useState(madeOf.get(row.id) ?? []);
  const busy = useContext(ThreadBusy);
  const formats = suggestedFormats(row.text);
  // Stands after every hook, so that their order stays the same whether or not something is drawn.
  if (busy || formats.length === 0) return null;

  const labels = { docx: strings.createWord, pdf: strings.createPdf, xlsx: strings.createSheet, pptx: strings.createDeck };
  const create = async (format: ExportFormat) => {
    setMaking(format);
    // A rejection becomes null, so the lines below still run and the buttons are enabled again.
    const file = await onCreate(row, format).catch(() => null); // whoever makes it tells why it failed
    // Reads the map again after the wait and builds a new array, since React would skip a redraw
    // for the same one.
    if (file) madeOf.set(row.id, [...(madeOf.get(row.id) ?? []), file]);
    setMade(madeOf.get(row.id) ?? []);
    setMaking(undefined);
  };
  return (
    <div className="av-exports">
      <div className="av-row is-wrapping">
        {formats.map((format) => (
          <button
            key={format}
            type="button"
            className="av-chip is-boxed"
            disabled={making !== undefined}
            aria-busy={making === format}
            onClick={() => create(format)}
          >
            <Icon name={making === format ? 'refresh' : (ICONS[format] ?? 'file')} className={making === format ? 'av-turning' : undefined} />
            {making === format ? strings.creatingFile : labels[format]}
          </button>
        ))}
      </div>
      {made.map((file, index) => (
        <FileCard key={`${file.id}:${index}`} file={file} onOpen={onOpenFile} actions={fileActions} />
      ))}
    </div>
  );
}
