/*
 * Lets the person choose how much the agent may do without asking, in a menu that joins two
 * separate settings. The approval mode is one saved setting for the whole app, while Accept all is
 * switched for the active chat alone. Their combination of full access and Accept all changes the
 * picker's icon, text and tooltip into a warning. Turning Accept all on goes through a dialog
 * until it has been confirmed once; turning it off takes effect directly, from the menu or from
 * the chip beside it.
 */
import type { ApprovalMode } from '@agent-vantle/contract';
import { Choice, ConfirmDialog, Icon, type IconName, Picker } from '@agent-vantle/ui';
import { useState } from 'react';
import { msg, t } from '../../i18n';
import { savedValue } from '../../saved-value';
import { acceptAllFor, getState, saveSettings, setAcceptAll, useStore } from '../../store';

/**
 * The order here is the order in the menu, and the first entry also serves as the fallback for an
 * unknown mode. The texts pass through `t` when drawn, so this table can be built once and still
 * follow the language.
 */
export const APPROVAL: readonly { id: ApprovalMode; icon: IconName; title: string; summary: string }[] = [
  { id: 'ask', icon: 'shield', title: msg('Read only'), summary: msg('The agent reads freely and asks before it edits files or runs commands.') },
  {
    id: 'edit',
    icon: 'pencil',
    title: msg('Default'),
    summary: msg('Edits files and runs commands in the project without asking. Risky commands and paid generation still ask.'),
  },
  { id: 'full', icon: 'bolt', title: msg('Full access'), summary: msg('Also generates paid media without asking. Risky commands still ask.') },
];

const ACCEPT_ALL = msg(
  'Everything in this chat runs without asking. Risky commands, deleting, sending, publishing and paid steps above your limit still ask once.',
);
const RISK = msg(
  'Full access with Accept all: the agent changes your files, runs commands and uses paid tools without asking. Only deleting, sending and publishing still ask the first time.',
);
/**
 * One value for all chats, as its key names none: a person who has confirmed in one chat is not
 * asked in the next. Anything stored other than 1 reads as 0, so the question comes up again.
 */
const confirmed = savedValue('av-accept-all-confirmed', (stored) => (stored === 1 ? 1 : 0));

export function ApprovalPicker({ disabled }: { disabled?: boolean }) {
  const mode = useStore((state) => state.settings?.approval ?? 'edit');
  const chatId = useStore((state) => state.activeId);
  // Accept all is kept outside the store's record; this changes with it.
  useStore((state) => state.workModeNonce);
  const [asks, setAsks] = useState(false);

  // Read afresh at each render. Without the subscription to `workModeNonce` above, a switch made
  // elsewhere would not redraw the picker.
  const acceptsAll = acceptAllFor(chatId);
  // Settings that are not there yet count as "edit", whereas a mode that the table does not know
  // falls back to "ask", the one that asks most.
  const current = APPROVAL.find(({ id }) => id === mode) ?? APPROVAL[0]!;
  const risky = mode === 'full' && acceptsAll;
  const text = risky ? t('Full access, no confirmations') : t(current.title);

  const toggleAcceptAll = () => {
    // The dialog stands only before the first switch to on. If Accept all is on, or was confirmed
    // earlier, the value is flipped at once.
    if (acceptsAll || confirmed.get()) setAcceptAll(chatId, !acceptsAll);
    else setAsks(true);
  };
  return (
    <>
      <Picker
        icon={risky ? 'alert' : current.icon}
        text={text}
        name={`${t('Approvals')}${t(': ')}${text}`}
        tooltip={t(risky ? RISK : 'Choose how actions are approved')}
        menuName={t('Choose how actions are approved')}
        warning={risky}
        disabled={disabled}
      >
        {(close) => (
          <>
            <p className="av-menu__label">{t('Approvals')}</p>
            {APPROVAL.map(({ id, icon, title, summary }) => (
              <Choice
                key={id}
                icon={icon}
                title={t(title)}
                summary={t(summary)}
                checked={id === current.id}
                onPick={() => {
                  close();
                  // Compares with the stored setting, not with the mode on display. With nothing
                  // stored, "edit" is shown as chosen, yet picking it still saves it.
                  if (id !== getState().settings?.approval) void saveSettings({ approval: id });
                }}
              />
            ))}
            <p className="av-menu__label">{t('Connected apps')}</p>
            <Choice
              toggles
              icon="bolt"
              title={t('Accept all')}
              summary={t(ACCEPT_ALL)}
              checked={acceptsAll}
              onPick={() => {
                // The menu closes first, so that the dialog does not open on top of it.
                close();
                toggleAcceptAll();
              }}
            />
            <p className="av-choices__note">
              {t('Only you can change this. It applies at once.')}{' '}
              {t('Asking before commands leave the project prevents accidents: a script can still do whatever you can.')}
            </p>
          </>
        )}
      </Picker>
      {acceptsAll && (
        <button
          type="button"
          className="av-chip av-acceptall"
          aria-label={t('Turn off Accept all')}
          title={t('Turn off Accept all')}
          onClick={() => setAcceptAll(chatId, false)}
        >
          <Icon name="bolt" />
          <span className="av-picker__text">{t('Accept all')}</span>
          <Icon name="x" />
        </button>
      )}
      <ConfirmDialog
        open={asks}
        title={t('Accept all in this chat?')}
        message={t(ACCEPT_ALL)}
        confirm={t('Accept all')}
        onCancel={() => setAsks(false)}
        onConfirm={() => {
          // Remembered here and not when the dialog opens: cancelling leaves it at 0, and the next
          // try asks again.
          confirmed.set(1);
          setAsks(false);
          setAcceptAll(chatId, true);
        }}
      />
    </>
  );
}
