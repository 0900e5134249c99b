/** Asks where a new chat should work, before its first message goes out. */
import { Icon, type IconName, useModal } from '@agent-vantle/ui';
import { type ReactNode, useId, useRef, useState } from 'react';
import { call, host } from '../bridge';
import { t } from '../i18n';
import { answerFolder, setSavedPlacement, useStore } from '../store';

type Choice = 'new' | 'same' | 'other';

/** Long enough for the last keys of somebody who was still typing when the question came. */
const SETTLE_MS = 500;

export function FolderChoice() {
  const ask = useStore((state) => state.folderAsk);
  return ask ? <OpenFolderChoice key={`${ask.project}\n${ask.suggested}`} {...ask} /> : null;
}

function OpenFolderChoice({ project, suggested }: { project: string; suggested: string }) {
  const [choice, setChoice] = useState<Choice>('new');
  const [folderName, setFolderName] = useState(suggested);
  const [remember, setRemember] = useState(false);
  const submitButton = useRef<HTMLButtonElement>(null);
  const dialog = useModal(submitButton);
  const title = useId();
  const openedAt = useRef(performance.now());
  const name = project.split(/[\\/]/).filter(Boolean).at(-1) ?? project;

  async function submit(): Promise<void> {
    if (choice === 'other') {
      // A cancelled dialog leaves the question open.
      const folder = await call(host().engine.pickFolder({ connect: false })).catch(() => null);
      if (folder) answerFolder({ directory: folder, placement: 'same' });
      return;
    }
    if (remember) setSavedPlacement(choice);
    answerFolder({ directory: project, placement: choice, ...(choice === 'new' && folderName.trim() && { folderName: folderName.trim() }) });
  }

  const option = (value: Choice, icon: IconName, label: ReactNode, description: string, extra?: ReactNode) => (
    <div className={choice === value ? 'av-place is-selected' : 'av-place'}>
      <label>
        <input type="radio" name={title} checked={choice === value} onChange={() => setChoice(value)} />
        <Icon name={icon} />
        <span className="av-grow">
          <strong>{label}</strong>
          <small>{description}</small>
        </span>
      </label>
      {choice === value && extra}
    </div>
  );

  return (
    <dialog
      ref={dialog}
      className="av-dialog av-folder-choice"
      aria-labelledby={title}
      onKeyDown={(event) => {
        if ([' ', 'Enter'].includes(event.key) && performance.now() - openedAt.current < SETTLE_MS) event.preventDefault();
      }}
      onCancel={(event) => {
        event.preventDefault();
        answerFolder(null);
      }}
    >
      <form
        method="dialog"
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <h2 id={title} className="av-dialog__title">
          {t('Where should this chat work?')}
        </h2>
        <p className="av-row av-muted">
          <Icon name="folder" />
          {t('Project')} <strong dir="auto">{name}</strong>
        </p>
        <div role="radiogroup" aria-labelledby={title} className="av-places">
          {option(
            'new',
            'folder-plus',
            t('New folder in {name}', { name }),
            t('For something new: its files stay on their own.'),
            <input
              className="av-input"
              aria-label={t('Folder name')}
              value={folderName}
              maxLength={48}
              dir="auto"
              onChange={(event) => setFolderName(event.target.value)}
            />,
          )}
          {option('same', 'folder', t('The {name} folder itself', { name }), t('To work on files that are there already.'))}
          {option('other', 'external', t('Another folder…'), t('Pick any folder on this computer.'))}
        </div>
        {choice !== 'other' && (
          <label className="av-check">
            <input type="checkbox" checked={remember} onChange={(event) => setRemember(event.target.checked)} />
            {t("Always use my choice, don't ask again")}
          </label>
        )}
        <div className="av-dialog__actions">
          <button type="button" className="av-btn" onClick={() => answerFolder(null)}>
            {t('Cancel')}
          </button>
          <button ref={submitButton} type="submit" className="av-btn is-accent">
            {choice === 'other' ? t('Choose folder…') : t('Start chat')}
          </button>
        </div>
      </form>
    </dialog>
  );
}
