/** One file of a chat as the person would want to see it; a web page or app runs. */
import type { PreviewPayload } from '@agent-vantle/contract';
import {
  CodeBlock,
  copyText,
  formatSize,
  IconButton,
  ImageViewer,
  PreviewPanel,
  SurroundingsContext,
  useImageViewer,
  useUiStrings,
  viewerCopy,
} from '@agent-vantle/ui';
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { call, host } from '../bridge';
import { drawnPicture } from '../drawings';
import { attempt, saveCopy, tellFailure } from '../file-actions';
import { failureText } from '../host-errors';
import { t } from '../i18n';
import { openPreview, type PreviewTarget, setState, toast, useStore } from '../store';
import { AppPreview } from './app-preview';
import { PdfView } from './documents/pdf-view';
import { SheetView } from './documents/sheet-view';
import { SlidesView } from './documents/slides-view';
import { WordView } from './documents/word-view';
import { LongMarkdown } from './long-markdown';
import { reportPanelError } from './panel-errors';

const COPIED_MS = 1500;
const LOOK_MS = 1000;
/** Colouring the longest files at once would keep the person waiting. */
const FIRST_LINES = 1000;

/**
 * What `useRecord` knows of the target. In `app` no file is read, because the page is run instead;
 * `shown` carries the record whose kind `Body` chooses a view by.
 */
type Loaded = { state: 'loading' } | { state: 'error'; message: string } | { state: 'app' } | { state: 'shown'; record: PreviewPayload };

/** Runs `look` now, and again each second while the window can be seen; the answer ends it. */
function follow(look: () => Promise<void>): () => void {
  // Stops a look that is still under way from setting another timer after the end.
  let wanted = true;
  let timer: ReturnType<typeof setTimeout>;
  const goOn = () => {
    // The next timer is set when the last look is over, so a slow look is not overtaken by
    // another. While the window is hidden the timer goes round without looking.
    if (wanted) timer = setTimeout(() => (document.visibilityState === 'visible' ? void look().then(goOn) : goOn()), LOOK_MS);
  };
  // `look` must not reject: `goOn` would not run, and the following would end there.
  void look().then(goOn);
  return () => {
    wanted = false;
    clearTimeout(timer);
  };
}

/**
 * A failure becomes a version like the others, so `follow` goes on and a file that comes back is
 * noticed as a change.
 */
const versionOf = (folder: string, path: string) => call(host().engine.fileVersion(folder, path)).catch(() => '');

/** The file as it is now: the agent, or another program, may go on with it while it is shown. */
function useRecord({ directory, path, app }: PreviewTarget): Loaded {
  const [loaded, setLoaded] = useState<Loaded>({ state: 'loading' });
  // Depends on the three values and not on the target object, so a new object for the same file
  // does not start the reading again.
  useEffect(() => {
    if (app) return setLoaded({ state: 'app' });
    let wanted = true;
    // Undefined differs from what `versionOf` gives, so the first look reads the file even if its
    // version could not be told.
    let read: string | undefined;
    setLoaded({ state: 'loading' });
    const end = follow(async () => {
      const version = await versionOf(directory, path);
      // The target may have changed while the version was asked for. An unchanged version ends the
      // look without reading.
      if (!wanted || version === read) return;
      // Noted before the reading: if the file is written meanwhile, the next look finds another
      // version and reads again. A failed reading is likewise not repeated until the version
      // changes.
      read = version;
      const next = await call(host().engine.previewFile(directory, path)).then(
        (record): Loaded => ({ state: 'shown', record }),
        (error: Error): Loaded => {
          if (wanted) reportPanelError('file_preview_failed', error.message, path);
          return { state: 'error', message: failureText(error) };
        },
      );
      // An answer that comes after the person has gone on to another file is dropped.
      if (wanted) setLoaded(next);
    });
    return () => {
      wanted = false;
      end();
    };
  }, [directory, path, app]);
  return loaded;
}

/**
 * A component of its own, because `useImageViewer` has to be called beneath the `ImageViewer` that
 * `PanelImage` puts around it.
 */
function PanelImageButton({ src, name }: { src: string; name: string }) {
  const strings = useUiStrings();
  const open = useImageViewer();
  return (
    <button
      type="button"
      className="av-preview__picture"
      aria-label={strings.viewImage(name)}
      onClick={() => open?.([{ file: { id: name, name, url: '' }, src }], 0)}
    >
      <img src={src} alt={name} />
    </button>
  );
}

export function PanelImage({ src, name }: { src: string; name: string }) {
  return (
    <ImageViewer copy={viewerCopy(useUiStrings())}>
      <PanelImageButton src={src} name={name} />
    </ImageViewer>
  );
}

/**
 * Finds the pictures and links of a Markdown text from the folder of the file. The map of pictures
 * is filled in place while they are read, which draws nothing again; putting a new map in the
 * state is what makes them be read anew.
 */
function MarkdownView({ target: { directory, path }, text }: { target: PreviewTarget; text: string }) {
  /** The pictures in it, each as it was when it was read; when one is written anew, all are read again. */
  const [pictures, setPictures] = useState(() => new Map<string, string>());
  useEffect(
    () =>
      follow(async () => {
        // The first picture that has changed is enough. The new map restarts this following and
        // renews `surroundings`.
        for (const [place, version] of pictures) if ((await versionOf(directory, place)) !== version) return setPictures(new Map());
      }),
    [pictures, directory],
  );
  const surroundings = useMemo(() => {
    // An address from the root or a drive stays as it is; another is put after the file's folder,
    // so img/c.png in docs/a.md becomes docs/img/c.png.
    const placeOf = (address: string) => (/^(?:\/|[a-z]:[\\/])/i.test(address) ? address : `${path.replace(/[^\\/]*$/, '')}${address}`);
    return {
      /** As far as it lies in the chat's folder. */
      async findPicture(address: string) {
        const place = placeOf(address);
        // The version is taken before the picture is read, so a change in between shows at the
        // next look.
        pictures.set(place, await versionOf(directory, place));
        const record = await call(host().engine.previewFile(directory, place));
        return record.kind === 'image' ? drawnPicture(record.dataUrl) : null;
      },
      open: (address: string) => openPreview({ directory, path: placeOf(address), name: address.split('/').at(-1)! }),
    };
  }, [directory, path, pictures]);
  return (
    <SurroundingsContext value={surroundings}>
      <LongMarkdown text={text} />
    </SurroundingsContext>
  );
}

/** Laying out a line of a megabyte holds up the window for many seconds, its pieces one by one for none. */
const inPieces = (text: string) =>
  text
    .split('\n')
    .map((line) => line.match(/.{1,10000}/gsu)?.join('\n') ?? '')
    .join('\n');

/**
 * Chooses by the letters after the last dot, in lower case: report.LOG is plain text, and so is
 * Makefile, which has none. Markdown is laid out, and other files are shown as code with the
 * extension as the language.
 */
function TextView({ target, text }: { target: PreviewTarget; text: string }) {
  const { name } = target;
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '';
  if (['md', 'markdown', 'mdx'].includes(extension)) return <MarkdownView target={target} text={text} />;
  if (['', 'txt', 'text', 'log'].includes(extension)) {
    return (
      <pre className="av-preview__text" dir="auto">
        {inPieces(text)}
      </pre>
    );
  }
  return <CodeBlock language={extension} text={text} first={FIRST_LINES} />;
}

interface BodyProps {
  target: PreviewTarget;
  loaded: Loaded;
  source: boolean;
}

const State = ({ role, children }: { role?: 'status' | 'alert'; children: ReactNode }) => (
  <p role={role} className="av-preview__state" dir="auto">
    {children}
  </p>
);

/**
 * Turns the state of loading, and then the kind of the record, into one view. `source` matters for
 * web pages alone.
 */
function Body({ target, loaded, source }: BodyProps) {
  const { directory, path, name } = target;
  if (loaded.state === 'loading') return <State role="status">{t('Loading')}</State>;
  if (loaded.state === 'error') return <State role="alert">{loaded.message}</State>;
  // Just an element here; nothing starts until it is returned below. If there is nothing to run,
  // `app` becomes false in the store, and `useRecord` reads the file itself instead.
  const live = <AppPreview folder={directory} hint={path} onNothing={() => setState({ preview: { ...target, app: false } })} />;
  if (loaded.state === 'app') return live;
  const { record } = loaded;
  switch (record.kind) {
    case 'web':
      return source ? <CodeBlock language="html" text={record.text} first={FIRST_LINES} /> : live;
    case 'image':
      return <PanelImage src={drawnPicture(record.dataUrl)} name={name} />;
    case 'video':
      // biome-ignore lint/a11y/useMediaCaption: the agent's videos carry their own
      return <video className="av-preview__video" src={record.url} controls playsInline preload="metadata" aria-label={name} />;
    case 'sound':
      // biome-ignore lint/a11y/useMediaCaption: nobody has written down what it says
      return <audio className="av-preview__sound" src={record.url} controls preload="metadata" aria-label={name} />;
    case 'text':
      return (
        <>
          <TextView target={target} text={record.text} />
          {record.truncated && <p className="av-hint">{t('Showing the first 2 MB.')}</p>}
        </>
      );
    case 'pdf':
      return <PdfView data={record.data} />;
    case 'html':
      return <WordView html={record.html} />;
    case 'slides':
      return <SlidesView slides={record.slides} />;
    case 'sheet':
      return <SheetView sheets={record.sheets} />;
    case 'too-large':
      return <State>{t('This file is too large to preview.')}</State>;
    case 'binary':
      return <State>{t('This file cannot be previewed. Open it in its app instead.')}</State>;
    default:
      // Fails the type check when a kind of record is added without a case here.
      return record satisfies never;
  }
}

function CopyButton({ text }: { text: string }) {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Keeps the timer from setting state after the button is gone.
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = async () => {
    try {
      await copyText(text);
    } catch {
      return toast(t('That did not work.'));
    }
    // Without this, the timer of an earlier click would take the tick away too soon after a second
    // one.
    clearTimeout(timer.current);
    setCopied(true);
    timer.current = setTimeout(() => setCopied(false), COPIED_MS);
  };
  return <IconButton icon={copied ? 'check' : 'copy'} label={copied ? t('Copied') : t('Copy')} onClick={() => void copy()} />;
}

const close = () => setState({ preview: null, panel: null });

/**
 * `Preview` is mounted only while there is a target, so its hooks can count on one.
 */
export function FilePreview() {
  const target = useStore((state) => state.preview);
  return target && <Preview target={target} />;
}

function Preview({ target }: { target: PreviewTarget }) {
  const { directory, path, name } = target;
  const loaded = useRecord(target);
  const [source, setSource] = useState(false);
  const record = loaded.state === 'shown' ? loaded.record : undefined;
  // Text and web records have this field. An empty file gives an empty text, and then there is no
  // copy button.
  const text = record && 'text' in record ? record.text : '';
  const isPage = record?.kind === 'web';
  // Decides the class around the body. `LongMarkdown` looks for `av-preview__page` as the box that
  // scrolls, so that name must stay the same in both places.
  const isRunning = loaded.state === 'app' || (isPage && !source);
  const actions = (
    <>
      <IconButton icon="external" label={t('Open in the default app')} onClick={() => void call(host().engine.openFile(directory, path)).catch(tellFailure)} />
      <IconButton icon="folder" label={t('Show in folder')} onClick={() => void attempt((engine) => engine.revealFile(directory, path))} />
      <IconButton icon="download" label={t('Download a copy')} onClick={() => void saveCopy(directory, path, false)} />
      <IconButton icon="save" label={t('Save a copy as')} onClick={() => void saveCopy(directory, path, true)} />
      {text && <CopyButton text={text} />}
      {isPage && text && (
        <button type="button" className="av-btn is-small" onClick={() => setSource(!source)}>
          {source ? t('Preview') : t('Source')}
        </button>
      )}
    </>
  );
  return (
    <PreviewPanel title={name} meta={[path !== name && path, formatSize(record?.size)].filter(Boolean).join(' · ')} onClose={close} actions={actions}>
      <div tabIndex={isRunning ? undefined : 0} className={isRunning ? 'av-preview__live' : 'av-preview__page'}>
        <Body target={target} loaded={loaded} source={source} />
      </div>
    </PreviewPanel>
  );
}
