/*
 * Shows one answer of the agent: its text, the files it names, the files its steps made, and the
 * actions on it. The text is cleaned first, then split into prose and paths that stand as cards.
 * Once the answer is finished, the host is asked which of those paths exist, and the others return
 * to the prose. Files that already stand below as outputs are not shown a second time. Cards of
 * named files and the actions wait until streaming has ended.
 */
import { memo, type ReactNode, useEffect, useState } from 'react';
import { cleanAssistantText } from '../assistant/clean-text';
import type { ExportFormat } from '../assistant/formats';
import { maybeSameFile, tellApart } from '../assistant/produced-files';
import { RevealText } from '../assistant/reveal-text';
import { type FoundPath, pathsInText } from '../chat/thread-tables';
import { closeHalfWritten } from '../markdown/half-written';
import { Markdown } from '../markdown/markdown';
import { OrPlain } from '../or-plain';
import type { AssistantRow, ToolRow, UiFile } from '../rows';
import { useUiStrings } from '../strings';
import { producedFiles } from './deliverables';
import { DocumentChips } from './document-chips';
import type { DownloadAll } from './download';
import { FileCard, type FileHandlers } from './file-views';
import { baseName } from './files';
import { MessageActions, type Rating } from './message-actions';
import { LONGEST_QUOTE, type Quote } from './reply-pill';
import { sameProps } from './same-props';
import { ThreadOutputs } from './turn-outputs';

interface AnswerProps extends FileHandlers {
  row: AssistantRow;
  /** The thread's newest answer. */
  isLast: boolean;
  /** The steps whose files stand under this answer. */
  outputs: ToolRow[];
  marked: ReadonlySet<string>;
  version?: { index: number; total: number; text: string; pick(index: number): void };
  modelLabel?: string;
  onRegenerate?: () => void;
  lastActions?: ReactNode;
  onFeedback?: (row: AssistantRow, rating: Rating, comment?: string) => void;
  onReply?: (quote: Quote) => void;
  onRetryImage?: () => void;
  onDownloadAll?: DownloadAll;
  onCreateDocument?: (row: AssistantRow, format: ExportFormat) => Promise<UiFile | null | undefined>;
}

/**
 * The id is built from answer and path, for example `a1:path:out/x.png`, so a card keeps its React
 * key from render to render. There is no address yet; `fileHref` is asked for one when a picture
 * is drawn.
 */
const fileOfPath = ({ path, kind }: FoundPath, answer: string): UiFile => ({
  id: `${answer}:path:${path}`,
  name: path,
  url: '',
  ...(kind === 'file' ? {} : { kind }),
});

/** A file that the answer names on a line of its own. */
function NamedFile({ file, fileHref, onOpenFile, fileActions, videoCard }: { file: UiFile } & FileHandlers) {
  const strings = useUiStrings();
  // A video without a `videoCard` handler falls through to the plain file card.
  if (file.kind === 'video' && videoCard) return videoCard(file);
  if (file.kind !== 'image') return <FileCard file={file} onOpen={onOpenFile} actions={fileActions} />;
  const href = fileHref(file);
  return (
    <figure className="av-picture">
      <button type="button" className="av-named" aria-label={strings.viewImage(baseName(file.name))} onClick={() => onOpenFile?.(file)}>
        {href && <img src={href} alt="" loading="lazy" />}
      </button>
      <figcaption>
        <bdi className="av-cut">{baseName(file.name)}</bdi>
      </figcaption>
    </figure>
  );
}

/** The names that turn out to be no files; they stay in the text. */
function useMissing(paths: FoundPath[], finished: boolean, filesThere: FileHandlers['filesThere']): ReadonlySet<string> {
  const [missing, setMissing] = useState<ReadonlySet<string>>(new Set());
  // Parsing yields a new array at each render. Joined into one string, the paths compare by value,
  // and the effect asks again only when the names really change.
  const names = paths.map(({ path }) => path).join('\n');
  useEffect(() => {
    if (!names || !finished || !filesThere) return undefined;
    // Turned off by the cleanup, so a late reply about earlier names, or one after the answer has
    // left the page, changes nothing.
    let isShown = true;
    const asked = names.split('\n');
    filesThere(asked).then(
      (there) => isShown && setMissing(new Set(asked.filter((name) => !there.includes(name)))),
      () => {}, // not known: the cards stay
    );
    return () => {
      isShown = false;
    };
  }, [names, finished, filesThere]);
  return missing;
}

function WholeAnswer(props: AnswerProps) {
  const { row, isLast, outputs, marked, version, modelLabel, onRegenerate, lastActions, onFeedback, onReply, onRetryImage, onDownloadAll, ...rest } = props;
  const { onCreateDocument, ...files } = rest;
  // An older version that the person picked replaces the text everywhere below, except where the
  // row itself is handed on.
  const source = version?.text ?? row.text;
  const finished = !row.streaming;
  const clean = cleanAssistantText(source);
  const claimed = pathsInText(clean);
  // Asks about the paths of the first parse, never those of the second. The second lacks the
  // missing names, so asking about it would change the question, empty the set, bring the names
  // back and start over without end.
  const missing = useMissing(claimed.paths, finished, files.filesThere);
  const { text, paths } = missing.size > 0 ? pathsInText(clean, missing) : claimed;

  const produced = outputs.length > 0 ? producedFiles(outputs, row.text, marked) : [];
  const shownBelow = produced.flatMap((out) => out.files);
  const ownVideos = row.files ?? [];
  // Leaves out a path that may be the same file as one shown below, so "out/report.docx" gets no
  // second card beside its output.
  const named = tellApart(paths.map((path) => fileOfPath(path, row.id)).filter(({ name }) => !shownBelow.some((file) => maybeSameFile(file.name, name))));
  // A name with blanks is whole only where it has a line of its own.
  const otherVideos = ownVideos.filter(({ name }) => !missing.has(name) && !paths.some(({ path }) => path.endsWith(name)));

  // Trimmed again after the cut, which may fall right behind a blank. An answer that leaves no
  // text here gets no reply action, and `end` is the length of this shortened quote.
  const quoted = text.trim().slice(0, LONGEST_QUOTE).trim();
  return (
    <article className={`av-msg av-msg--ai${isLast ? ' is-last' : ''}${finished ? '' : ' is-streaming'}`} data-row={row.id}>
      <RevealText
        text={text}
        live={row.streaming}
        draw={(shown) => <Markdown text={row.streaming || shown.length < text.length ? closeHalfWritten(shown) : shown} />}
      />
      {finished && named.map((file) => <NamedFile key={file.id} file={file} {...files} />)}
      {finished && otherVideos.map((file) => <NamedFile key={file.id} file={file} {...files} />)}
      {produced.length > 0 && <ThreadOutputs outs={produced} onRetryImage={onRetryImage} onDownloadAll={onDownloadAll} {...files} />}
      {finished && text && onCreateDocument && (
        <DocumentChips row={{ ...row, text }} onCreate={onCreateDocument} onOpenFile={files.onOpenFile} fileActions={files.fileActions} />
      )}
      {finished && row.text && (
        <MessageActions
          text={text}
          at={row.at}
          modelLabel={modelLabel}
          onRegenerate={onRegenerate}
          extra={lastActions}
          version={version}
          onFeedback={onFeedback && ((rating, comment) => onFeedback(row, rating, comment))}
          onReply={onReply && quoted ? () => onReply({ text: quoted, messageId: row.id, start: 0, end: quoted.length }) : undefined}
        />
      )}
    </article>
  );
}

/** A turn's answer, with the files of the turn and what can be done with it. */
export const Answer = memo(function Answer(props: AnswerProps) {
  // `WholeAnswer` is a component of its own so that its parsing and hooks run below `OrPlain`,
  // which is given the same text that is about to be drawn.
  return (
    <OrPlain text={props.version?.text ?? props.row.text}>
      <WholeAnswer {...props} />
    </OrPlain>
  );
}, sameProps);
