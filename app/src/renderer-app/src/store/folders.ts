/** The project folder of a new chat, the sidebar's folders, and the question where a new chat works. */
import { type Session, suggestedFolderName } from '@agent-vantle/contract';
import { basename, homeFolder, within } from '../format';
import { t } from '../i18n';
import { savedValue } from '../saved-value';
import type { FolderActions } from './actions';
import type { Page } from './page';
import type { Refreshes } from './refreshes';
import type { FolderChoiceAnswer } from './state';

/**
 * A saved value other than 'new' or 'same' reads as null, which stands for no saved choice.
 */
const placement = savedValue('av-new-chat-folder', (stored) => (stored === 'new' || stored === 'same' ? stored : null));

export type Folders = ReturnType<typeof createFolders>;

/** `openNewChat` because an open chat stays in its own folder. */
export function createFolders(page: Page, refreshes: Refreshes, openNewChat: () => void) {
  const { getState, setState, ask, toast, fail } = page;
  const { quietly, refreshFolders, refreshSessions, warmFolder } = refreshes;
  // Resolves the promise of the open folder question; undefined when none is open. There is one
  // question at a time.
  let pendingAnswer: ((answer: FolderChoiceAnswer | null) => void) | undefined;

  function useFolder(folder: string): void {
    setState({ folder });
    warmFolder(folder);
    void quietly(async () => void (await ask((engine) => engine.saveSettings({ lastFolder: folder }))));
  }

  async function folderExists(folder: string): Promise<boolean> {
    // A check that fails counts as "not there", so callers need not handle an error.
    return ask((engine) => engine.folderExists(folder)).catch(() => false);
  }

  function answerFolder(answer: FolderChoiceAnswer | null): void {
    // The pending answer is taken and cleared before it is called, so each question is answered
    // once and a second call finds nothing to resolve.
    const answered = pendingAnswer;
    pendingAnswer = undefined;
    setState({ folderAsk: null });
    answered?.(answer);
  }

  function askFolder(project: string, text: string): Promise<FolderChoiceAnswer | null> {
    // Settles a question still open with null; otherwise its promise would be overwritten below
    // and its caller would wait forever.
    answerFolder(null);
    return new Promise((resolve) => {
      pendingAnswer = resolve;
      setState({ folderAsk: { project, suggested: suggestedFolderName(text) } });
    });
  }

  /** The same place below another folder, when it is there. */
  async function counterpart(session: Session, from: string, to: string): Promise<string> {
    // With 'src/app' as the part below the old folder and 'D:\work\' as the new one, the place
    // becomes 'D:\work\src\app': the separator follows the new folder, and its trailing one is cut
    // so it isn't doubled. A session with no part below gets the new folder itself.
    const below = within(session.directory, from, getState().platform);
    if (!below) return to;
    const separator = to.includes('\\') ? '\\' : '/';
    const place = `${to.replace(/[\\/]+$/, '')}${separator}${below.replace(/[\\/]+/g, separator)}`;
    return (await folderExists(place)) ? place : to;
  }

  function reloadLists(): void {
    void refreshFolders();
    void refreshSessions();
  }

  const actions: FolderActions = {
    async chooseFolder() {
      try {
        const folder = await ask((engine) => engine.pickFolder());
        // Closing the picker without a choice changes nothing and isn't an error.
        if (!folder) return null;
        useFolder(folder);
        openNewChat();
        void refreshFolders();
        return folder;
      } catch (error) {
        fail(error);
        return null;
      }
    },
    useFolder,
    folderExists,
    answerFolder,
    suggestedFolderName,
    async disconnectFolder(folder) {
      try {
        await ask((engine) => engine.disconnectFolder(folder));
        await refreshFolders();
        toast(t('Folder disconnected. Its files and chats were not changed.'));
      } catch (error) {
        fail(error);
      }
    },
    revealFolder: async (folder) => void (await ask((engine) => engine.revealFolder(folder)).catch(fail)),
    terminalAt: async (folder) => void (await ask((engine) => engine.terminalAt(folder)).catch(fail)),
    async copyFolderPath(folder) {
      if (!navigator.clipboard) return;
      const copied = await navigator.clipboard.writeText(folder).then(
        () => true,
        () => false,
      );
      // When the clipboard refuses, the toast shows the path itself so it can still be read.
      toast(copied ? t('Path copied.') : folder);
    },
    async relinkChat(chatId) {
      try {
        const folder = await ask((engine) => engine.pickFolder());
        if (!folder) return;
        await ask((engine) => engine.moveSession(chatId, folder));
        useFolder(folder);
        // The list is corrected at once, so the chat shows its new folder before the reloads below
        // have answered.
        setState((state) => ({
          sessions: state.sessions.map((session) => (session.id === chatId ? { ...session, directory: folder } : session)),
        }));
        reloadLists();
        toast(t('This chat now uses {name}.', { name: basename(folder) }));
      } catch (error) {
        fail(error);
      }
    },
    async relinkFolder(from) {
      try {
        const to = await ask((engine) => engine.pickFolder());
        if (!to || to === from) return;
        const { sessions, connectedFolders, platform } = getState();
        const listed = sessions.filter((session) => homeFolder(session, connectedFolders, platform) === from);
        // Chats move one after another, and a failure stops the rest. Those already moved stay
        // moved, which is why the lists are reloaded in `finally`, whatever the outcome.
        for (const session of listed) {
          const place = await counterpart(session, from, to);
          await ask((engine) => engine.moveSession(session.id, place));
        }
        useFolder(to);
        // It was found again elsewhere; one that is still there stays connected.
        if (connectedFolders.includes(from) && !(await folderExists(from))) await ask((engine) => engine.disconnectFolder(from));
        toast(t('{n} chat(s) now use {name}.', { n: listed.length, name: basename(to) }));
      } catch (error) {
        fail(error);
      } finally {
        reloadLists();
      }
    },
    savedPlacement: placement.get,
    // 'ask' isn't a value the reader above accepts, so choosing it removes the saved choice
    // instead of storing the word.
    setSavedPlacement: (chosen) => placement.set(chosen === 'ask' ? undefined : chosen),
  };

  return { ...actions, askFolder };
}
