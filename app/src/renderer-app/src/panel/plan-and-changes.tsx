/** What the agent means to do, and what it has changed. */
import type { Session } from '@agent-vantle/contract';
import { DiffList, TodoList } from '@agent-vantle/ui';
import { useEffect } from 'react';
import { basename } from '../format';
import { t } from '../i18n';
import { loadChanges, openPreview, setState, useChat } from '../store';
import { PanelFrame } from './panel-frame';

const close = () => setState({ panel: null });

export function PlanPanel({ chat }: { chat: Session }) {
  const plan = useChat(chat.id, ({ plan }) => plan);
  return (
    <PanelFrame title={t('Plan')} icon="list" onClose={close}>
      {plan.length > 0 ? (
        <TodoList todos={plan} />
      ) : (
        <p className="av-muted">{t('When a task has several steps, the plan appears here and updates as the agent works.')}</p>
      )}
    </PanelFrame>
  );
}

/**
 * The list stays hidden only when the read failed and there is nothing to list, so an empty list
 * is not shown as if nothing had changed. With two files held and a failed read, the alert and the
 * two files appear together.
 */
export function ChangesPanel({ chat: { id, directory } }: { chat: Session }) {
  const { changes, isUnread } = useChat(id, (chat) => ({ changes: chat.changes, isUnread: chat.changesUnread }));
  // Asks again whenever the conversation changes. The result is read from the store above, not
  // from this call, and `void` keeps its return value from reaching React, which would take it for
  // a cleanup function.
  useEffect(() => void loadChanges(id), [id]);
  return (
    <PanelFrame title={t('Changes')} icon="code" onClose={close}>
      <p className="av-hint">{t('Files this conversation changed in {folder}.', { folder: basename(directory) })}</p>
      {isUnread && <p role="alert">{t('The changes could not be read.')}</p>}
      {(changes.length > 0 || !isUnread) && <DiffList files={changes} onOpen={({ path }) => openPreview({ directory, path, name: basename(path) })} />}
    </PanelFrame>
  );
}
