/*
 * Joins the open chat's send queue in the store to the QueueBar, which draws it. Each action goes
 * back to the store with the chat's id, and the next render shows the result. Without an open chat
 * or queued messages nothing is drawn.
 */
import { QueueBar } from '@agent-vantle/ui';
import { t } from '../../i18n';
import { chatOf, clearQueued, editQueued, isQueueHeld, moveQueued, removeQueued, runQueuedNow, useStore } from '../../store';

/** What waits in the open chat until the agent has finished. */
export function SendQueue() {
  const chatId = useStore((state) => state.activeId);
  const items = useStore((state) => chatOf(state, state.activeId).sendQueue);
  // An approval or a question that still waits for its answer is enough. It changes the note and
  // takes the run-now action away.
  const asked = useStore((state) => {
    const { approvals, questions } = chatOf(state, state.activeId);
    return approvals.length + questions.length > 0;
  });
  const isHeld = useStore((state) => isQueueHeld(chatOf(state, state.activeId)));
  if (!chatId || items.length === 0) return null;
  // An open request wins over a held queue in the note, since run now is not on offer until the
  // request is answered.
  return (
    <QueueBar
      items={items}
      note={asked ? t('Waits until you have answered the request above.') : isHeld ? t('Waits for you: run it now, or send a message first.') : undefined}
      words={{
        // The first place has no number: 1 gives "Next", 3 gives "Next 3".
        next: (n) => (n === 1 ? t('Next') : t('Next {n}', { n })),
        edit: t('Edit'),
        remove: t('Remove'),
        runNow: t('Run now'),
        clear: t('Clear queue'),
        reorder: t('Drag to reorder (Alt+Arrow keys)'),
        attachment: t('Attachment'),
        list: t('Queued messages'),
      }}
      onEdit={(id) => editQueued(chatId, id)}
      onRemove={(id) => removeQueued(chatId, id)}
      // The agent reads nothing before it has its answer.
      onRunNow={asked ? undefined : (id) => void runQueuedNow(chatId, id)}
      onMove={(from, to) => moveQueued(chatId, from, to)}
      onClear={() => clearQueued(chatId)}
    />
  );
}
