/** Where the person is: the chat's name, its folder, how far its plan got, and the panels beside it. */
import type { Session, Todo } from '@agent-vantle/contract';
import { Icon, IconButton, type IconName, useRename } from '@agent-vantle/ui';
import { t } from '../../i18n';
import { compact, renameSession, setPanel, setState, useChat, useStore } from '../../store';
import { HeaderFolderChip } from './folder-chip';
import { planStep } from './plan-step';
import { RemoteButton } from './remote-button';

function ChatTitle({ chat }: { chat: Session }) {
  // The new title is sent with this chat's id, and the result of the renaming is not awaited.
  const rename = useRename({ name: chat.title, label: t('Conversation name'), onRename: (title) => void renameSession(chat.id, title) });
  // During a rename the box takes the place of the whole heading, including the button that opened
  // it.
  if (rename.box) return rename.box;
  return (
    <h1>
      <button ref={rename.opener} type="button" className="av-topbar__title" title={t('Rename')} onClick={rename.start}>
        <span className="av-cut" dir="auto">
          {chat.title || t('New conversation')}
        </span>
        <Icon name="pencil" />
      </button>
    </h1>
  );
}

/**
 * Shows the step in hand and opens the plan on a click. With three steps, the first completed and
 * the second in progress, it reads "Step 2 of 3"; when `planStep` gives null there is no chip.
 */
function StepChip({ plan }: { plan: readonly Todo[] }) {
  const step = planStep(plan);
  if (!step) return null;
  return (
    <button type="button" className="av-chip av-topbar__step" title={t('Open the plan')} onClick={() => setPanel('plan')}>
      <strong className="av-number">{t('Step {n} of {total}', { n: step.n, total: step.total })}</strong>
      <span className="av-cut" dir="auto">
        {step.content}
      </span>
    </button>
  );
}

function PanelSwitch({ panel, icon, label, disabled, news }: { panel: 'plan' | 'changes'; icon: IconName; label: string; disabled: boolean; news: boolean }) {
  // Each switch watches only whether its own panel is the open one. A click passes the same name
  // whether the panel is open or not, so what a second click does is decided in `setPanel`.
  const open = useStore((state) => state.panel === panel);
  return (
    <IconButton icon={icon} label={label} className={news ? 'has-news' : undefined} aria-pressed={open} disabled={disabled} onClick={() => setPanel(panel)} />
  );
}

export function Topbar({ chat, onOpenChats }: { chat: Session | null; onOpenChats(): void }) {
  // Hooks must run in the same order on every render, so the `useChat` calls below need an id even
  // when no chat is open.
  const id = chat?.id ?? '';
  // A chat's own directory wins. `||` rather than `??` makes an empty one fall back to the store's
  // folder too.
  const folder = useStore((state) => chat?.directory || state.folder);
  const terminalOpen = useStore((state) => state.terminalOpen);
  const plan = useChat(id, (chat) => chat.plan);
  // Reduced to yes or no inside the selector: going from one changed file to two gives the same
  // value.
  const changed = useChat(id, (chat) => chat.changes.length > 0);
  const busy = useChat(id, (chat) => chat.busy);
  // The title is keyed by the chat's id, so switching chats mounts a fresh one and a half-typed
  // name cannot carry over to another chat. Both panels need a chat, while the terminal needs only
  // a folder and so works before the first message.
  return (
    <header className="av-topbar">
      <IconButton icon="menu" label={t('Open chats')} className="av-topbar__menu" onClick={onOpenChats} />
      {chat ? <ChatTitle key={chat.id} chat={chat} /> : <span className="av-topbar__title">{t('New conversation')}</span>}
      {folder && <HeaderFolderChip dir={folder} sessionId={chat?.id ?? null} />}
      <StepChip plan={plan} />
      <span className="av-grow" />
      <RemoteButton />
      <PanelSwitch panel="plan" icon="list" label={t('Plan')} disabled={!chat} news={plan.length > 0} />
      <PanelSwitch panel="changes" icon="code" label={t('Changes')} disabled={!chat} news={changed} />
      <IconButton
        icon="terminal"
        label={t('Terminal')}
        aria-pressed={terminalOpen}
        disabled={!folder}
        onClick={() => setState({ terminalOpen: !terminalOpen })}
      />
      {chat && <IconButton icon="compress" label={t('Compact conversation')} disabled={busy} onClick={() => void compact(chat.id)} />}
    </header>
  );
}
