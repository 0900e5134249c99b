/** What stands beside the conversation: the agent's plan, or the files that it changed. */
import type { Session } from '@agent-vantle/contract';
import { DiffList, Icon, IconButton, type IconName, TodoList } from '@agent-vantle/ui';
import { type ReactNode, useEffect } from 'react';
import { basename } from '../../format';
import { t } from '../../i18n';
import { loadChanges, setState, useChat, useStore } from '../../store';
import { attempt } from '../conversation/chat-files';

/**
 * Needs nothing from a component, so the key listener and the close button share it, and the
 * effect that uses it has no dependencies.
 */
const close = () => setState({ panel: null });

/**
 * The frame around either panel. It owns the Escape key for as long as it is mounted, so a panel
 * drawn inside it needs no listener of its own.
 */
function PanelFrame({ title, icon, children }: { title: string; icon: IconName; children: ReactNode }) {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // Someone typing in a text area keeps Escape for that field. Only text areas count here, not
      // single-line inputs.
      const writes = event.target instanceof Element && event.target.closest('textarea');
      // The key is left alone when something else has already handled it, and when an open dialog
      // lies over the page, so one press doesn't close two things.
      if (event.key !== 'Escape' || event.defaultPrevented || writes || document.querySelector('dialog[open]')) return;
      // The window would take the same key as a wish to stop the agent.
      event.stopPropagation();
      close();
    };
    // Listens on the document because the focus may be anywhere on the page while the panel is
    // open, not just inside it.
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, []);
  return (
    <aside className="av-panel" aria-label={title}>
      <header className="av-panel__head">
        <Icon name={icon} />
        <strong className="av-grow">{title}</strong>
        <IconButton icon="x" label={t('Close panel')} onClick={close} />
      </header>
      <div className="av-panel__body">{children}</div>
    </aside>
  );
}

function PlanPanel({ chat }: { chat: Session }) {
  // Follows the store, so the open panel changes along with the plan. An empty plan shows the
  // explanation instead of a list.
  const plan = useChat(chat.id, ({ plan }) => plan);
  return (
    <PanelFrame title={t('Plan')} icon="list">
      {plan.length > 0 ? (
        <TodoList todos={plan} />
      ) : (
        <p className="av-muted">{t('When a task has several steps, the plan appears here and updates as the agent works.')}</p>
      )}
    </PanelFrame>
  );
}

/**
 * Draws what the store holds for the chat at once, while loadChanges asks for the current state.
 * The list is replaced when the store changes.
 */
function ChangesPanel({ chat: { id, directory } }: { chat: Session }) {
  const changes = useChat(id, (chat) => chat.changes);
  // Asked for when the panel opens, so closing and reopening it loads the changes afresh.
  useEffect(() => void loadChanges(id), [id]);
  // Paths are opened relative to the chat's directory. A deleted file gets no button, as there is
  // nothing left to open.
  return (
    <PanelFrame title={t('Changes')} icon="code">
      <p className="av-hint">{t('Files this conversation changed in {folder}.', { folder: basename(directory) })}</p>
      <DiffList
        files={changes}
        actions={({ path, status }) =>
          status !== 'deleted' && (
            <IconButton
              icon="external"
              label={`${t('Open')} ${path}`}
              className="is-small"
              onClick={() => void attempt((engine) => engine.openFile(directory, path))}
            />
          )
        }
      />
    </PanelFrame>
  );
}

/**
 * Without an open chat nothing is drawn, though the choice of panel stays in the store and applies
 * again with the next chat.
 */
export function SidePanel({ chat }: { chat: Session | null }) {
  const panel = useStore((state) => state.panel);
  if (!chat) return null;
  if (panel === 'plan') return <PlanPanel chat={chat} />;
  // The key gives each chat its own changes panel, mounted anew. A panel value other than the two
  // handled here draws nothing.
  return panel === 'changes' ? <ChangesPanel key={chat.id} chat={chat} /> : null;
}
