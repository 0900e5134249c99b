/** Everything a person can do with the files of a chat. Each operation ends in the main process; a refusal is told as a toast. */
import type { Session } from '@agent-vantle/contract';
import { baseName, copyText, DownloadMenu, type ExportFormat, extensionOf, type FileHref, type ViewerHost } from '@agent-vantle/ui';
import type { AssistantRow, ToolRow, UiFile } from '@agent-vantle/ui/rows';
import { useCallback, useMemo, useState } from 'react';
import { call, host } from '../../bridge';
import { drawnPicture } from '../../drawings';
import { attempt, saveCopy, saveFromWeb } from '../../file-actions';
import { t } from '../../i18n';
import { useRemoteImages } from '../../images';
import { ChatVideo } from '../../panel/chat-video';
import { runResultFor } from '../../panel/run-result';
import { getState, openPreview, toast, useChat } from '../../store';
import { fullPath, isInProject, isWebAddress, relativePath } from './project-paths';

/** The program that opens a kind of file, by extension. Asked for once in the window's life. */
const appNames = new Map<string, string>();

/**
 * Looked up by the platform string in the store. A platform without an entry, such as linux, falls
 * through to 'Show in folder' where FileMenu builds its items.
 */
const REVEAL_WORDS: Record<string, string> = { darwin: 'Reveal in Finder', win32: 'Show in Explorer' };

/**
 * Never rejects for a refused clipboard: the toast then carries the text itself instead of the
 * success words, so the person can still read the link or path. Callers may therefore drop the
 * promise with `void`.
 */
async function copy(text: string, done: string): Promise<void> {
  await copyText(text).then(
    () => toast(done),
    () => toast(text),
  );
}

/**
 * A web file is saved and copied by its address; a local one goes to the engine as `folder` plus
 * `path`, while `file.name` serves for the label and the extension. The state hook must stay above
 * the early return for web files, because React needs the same hooks in the same order on each
 * draw.
 */
export function FileMenu({ file, folder, path }: { file: UiFile; folder: string; path: string }) {
  const extension = extensionOf(file.name);
  // The shared map doesn't redraw anything when it changes, so the name is mirrored in state. A
  // menu mounted after the program is known starts with the right label.
  const [app, setApp] = useState(() => appNames.get(extension) ?? '');
  const name = baseName(file.name);
  if (isWebAddress(file.url)) {
    const items = [{ label: t('Copy link'), onSelect: () => void copy(file.url, t('Link copied.')) }];
    return <DownloadMenu name={name} onDownload={() => void saveFromWeb(file.url)} items={items} />;
  }
  const learnApp = async () => {
    // Another menu may have filled the map since this one was mounted. `has` is used because a
    // failed lookup is stored as an empty string, which counts as an answer and isn't asked for
    // again.
    if (appNames.has(extension)) return setApp(appNames.get(extension)!);
    const found = await call(host().engine.defaultApp(folder, path)).catch(() => ''); // the item then says only "Open"
    appNames.set(extension, found);
    setApp(found);
  };
  const items = [
    { label: app ? t('Open in {app}', { app }) : t('Open'), onSelect: () => void attempt((engine) => engine.openFile(folder, path)) },
    { label: t(REVEAL_WORDS[getState().platform] ?? 'Show in folder'), onSelect: () => void attempt((engine) => engine.revealFile(folder, path)) },
    { label: t('Copy path'), onSelect: () => void copy(fullPath(folder, path), t('Path copied.')) },
  ];
  return <DownloadMenu name={name} onDownload={() => void saveCopy(folder, path, false)} items={items} onOpenMenu={() => void learnApp()} />;
}

/** Shows a file beside the conversation; one on the web opens there. */
function openFile(folder: string, file: UiFile): void {
  if (isWebAddress(file.url)) void host().openExternal(file.url);
  else openPreview({ directory: folder, path: relativePath(folder, file.name), name: baseName(file.name) });
}

const menuOf = (folder: string, file: UiFile) => <FileMenu file={file} folder={folder} path={relativePath(folder, file.name)} />;

function usePictureAddress(chatId: string, folder: string): FileHref {
  const addressOf = useRemoteImages(
    folder,
    useChat(chatId, (chat) => chat.changes),
  );
  // A file with an address is passed on untouched. A local one is looked up by its full path
  // through a copy, so the row's own file object keeps its name.
  return useCallback((file) => addressOf(file.url ? file : { ...file, name: fullPath(folder, file.name) }), [addressOf, folder]);
}

function viewerHostOf(folder: string, chatId: string, title: string): ViewerHost {
  const pathOf = (file: UiFile) => relativePath(folder, file.name);
  return {
    async load(file) {
      // An empty string stands for no picture: it is the result for an address that isn't on the
      // web, for a web picture the host returns nothing for, and below for a preview of another
      // kind than an image.
      if (file.url) return isWebAddress(file.url) ? ((await host().fileImage(file.url)) ?? '') : '';
      const preview = await call(host().engine.previewFile(folder, pathOf(file)));
      return preview.kind === 'image' ? drawnPicture(preview.dataUrl) : '';
    },
    download: (file) => (isWebAddress(file.url) ? saveFromWeb(file.url, chatId) : saveCopy(folder, pathOf(file), true)),
    async downloadAll(files) {
      // Files that have an address are left out, because the engine zips by path within the
      // folder.
      const paths = files.filter(({ url }) => !url).map(pathOf);
      const archive = await zipAll(folder, paths, `${title} pictures`);
      if (archive) toast(t('Saved a copy to {path}', { path: archive }));
    },
    reveal: (file) => void attempt((engine) => engine.revealFile(folder, pathOf(file))),
    openInPanel: (file) => openFile(folder, file),
  };
}

/** What one archive may hold. */
const MOST_ZIPPED = 500;

/** As many archives as it takes; their paths, or nothing where one could not be made. */
async function zipAll(folder: string, paths: string[], name: string, options?: { into: 'project' }): Promise<string> {
  const made: string[] = [];
  // Steps through the list in slices: 501 paths give one call with 500 and one with 1. The test
  // for zero makes an empty list still produce one call, so the engine gets to answer it.
  for (let at = 0; at === 0 || at < paths.length; at += MOST_ZIPPED) {
    const archive = await attempt((engine) => engine.zipFiles(folder, paths.slice(at, at + MOST_ZIPPED), name, options));
    // One failure ends the loop. Callers take the empty string as a sign to show no success toast.
    if (!archive) return '';
    made.push(archive);
  }
  return made.join(t(', '));
}

async function zipTurn(folder: string, title: string, files: UiFile[]): Promise<void> {
  // Filtered before the paths are shortened, since relativePath leaves a name outside the folder
  // as it is.
  const paths = files.filter((file) => isInProject(folder, file)).map(({ name }) => relativePath(folder, name));
  if (paths.length === 0) {
    toast(t('These files are not in the project folder.'));
    return;
  }
  // A run of white space becomes one underscore, so "Tide  report" starts the name as
  // "Tide_report_". The date is the UTC day, as toISOString gives it.
  const name = `${title.replace(/\s+/g, '_')}_${new Date().toISOString().slice(0, 10)}`;
  const archive = await zipAll(folder, paths, name, { into: 'project' });
  if (archive) toast(t('Saved {path}', { path: archive }));
}

/** The thread's file callbacks. They stay the same for as long as the chat does, so that its rows are not drawn again. */
export function useChatFiles({ id, directory, title: given }: Session) {
  const title = given || 'Agent Vantle';
  const fileHref = usePictureAddress(id, directory);
  // `fileHref` stays out of this memo, so a new address function doesn't replace the callbacks
  // along with it.
  const operations = useMemo(
    () => ({
      onOpenFile: (file: UiFile) => openFile(directory, file),
      fileActions: (file: UiFile) => menuOf(directory, file),
      videoCard: (file: UiFile) => <ChatVideo key={file.id} file={file} chat={{ id, directory }} path={relativePath(directory, file.name)} />,
      // Paths are compared in relative form, but the names come back in the spelling and order
      // they were given. A failed call rejects to the caller here, unlike the operations that go
      // through `attempt`.
      async filesThere(names: string[]) {
        const there = new Set(
          await call(
            host().engine.filesThere(
              directory,
              names.map((name) => relativePath(directory, name)),
            ),
          ),
        );
        return names.filter((name) => there.has(relativePath(directory, name)));
      },
      toolExtra: (row: ToolRow) => runResultFor(row, directory),
      onPath: (path: string) => void attempt((engine) => engine.revealFile(directory, path)),
      onDownloadAll: (files: UiFile[]) => zipTurn(directory, title, files),
      async onCreateDocument({ text }: AssistantRow, format: ExportFormat): Promise<UiFile | null> {
        const made = await attempt((engine) => engine.documentFromMarkdown(directory, text, format, given));
        // The empty `url` marks the new document as a local file, so opening or saving it goes
        // through the folder and not the web.
        return made ? { id: `doc:${made.path}`, name: made.path, url: '', size: made.size } : null;
      },
      viewerHost: viewerHostOf(directory, id, title),
    }),
    [id, directory, title, given],
  );
  return { fileHref, ...operations };
}
