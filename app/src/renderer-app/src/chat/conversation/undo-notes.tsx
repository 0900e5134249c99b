/** What an undo can't put back, or keeps under another name: said before it and after. */
import type { Undone } from '@agent-vantle/contract';
import { IconButton } from '@agent-vantle/ui';
import { basename } from '../../format';
import { t } from '../../i18n';
import { openPreview, setChat, useChat } from '../../store';

/**
 * Holds for each list by itself: eleven names show eight and "+ 3 more".
 */
const MOST_NAMES = 8;

function Files({ title, files }: { title: string; files: readonly string[] | undefined }) {
  // Only a missing list hides the block. An empty array would still draw the title, so a field
  // with nothing to tell has to be left out.
  if (!files) return null;
  return (
    <div>
      {title}
      <ul>
        {files.slice(0, MOST_NAMES).map((file) => (
          <li key={file} className="av-cut" title={file}>
            <bdi>{file}</bdi>
          </li>
        ))}
        {files.length > MOST_NAMES && <li>{t('+ {n} more', { n: files.length - MOST_NAMES })}</li>}
      </ul>
    </div>
  );
}

/**
 * `folder` tells the two uses apart. The question before an undo leaves it out, so the names of
 * changed files are plain text. The note afterwards passes it, and the names become buttons that
 * open a preview. The line about commands belongs to the question alone, and gives way to the
 * wider one about unrecorded changes when both apply. The `bdi` elements keep a name's writing
 * direction from disturbing the text around it.
 */
export function UndoNotes({ undone: { unrecorded, commands, lost, stayed, older, asides, history }, folder }: { undone: Undone; folder?: string }) {
  return (
    <div className="av-undonotes">
      <Files title={t('These can’t be restored, as no copy of them was kept:')} files={lost} />
      <Files title={t('These stay, as not all in them may be the agent’s work:')} files={stayed} />
      <Files title={t('These stay, as an earlier version of Agent Vantle changed them and kept no copy that still counts:')} files={older} />
      {asides && (
        <div>
          {t('These were changed later. Both versions stay, one of them under a new name:')}
          <ul>
            {asides.map(({ name }) => (
              <li key={name} className="av-cut" title={name}>
                {folder ? (
                  <button type="button" className="av-linkbtn" onClick={() => openPreview({ directory: folder, path: name, name: basename(name) })}>
                    <bdi>{name}</bdi>
                  </button>
                ) : (
                  <bdi>{name}</bdi>
                )}
              </li>
            ))}
          </ul>
        </div>
      )}
      {history && <p>{t('What was committed stays in the repository’s history.')}</p>}
      {commands && !unrecorded && !folder && <p>{t('Only this folder goes back. What commands changed elsewhere stays.')}</p>}
      {unrecorded && <p>{t('Some changes were not recorded, such as those outside this folder. They stay.')}</p>}
    </div>
  );
}

/** Stays until the person closes it or goes on. */
export function UndoneNote({ chatId, folder }: { chatId: string; folder: string }) {
  // The note lives in the chat's state, not in the component, so it is still there after switching
  // to another chat and back. Closing it sets the field to null, which is also what makes this
  // render nothing.
  const undone = useChat(chatId, (chat) => chat.undone);
  return undone ? (
    <section className="av-undonenote" role="status">
      <UndoNotes undone={undone} folder={folder} />
      <IconButton icon="x" label={t('Close')} className="is-small" onClick={() => setChat(chatId, { undone: null })} />
    </section>
  ) : null;
}
