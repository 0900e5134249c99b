/*
 * Turns the account in the store into what the account menu shows, and gives the menu its actions.
 * The account may still be missing, so each value taken from it has a fallback or stays undefined.
 */
import { type AccountLink, AccountMenu } from '@agent-vantle/ui';
import { host, LINKS } from '../../bridge';
import { allowance, formatDate, shortcut } from '../../format';
import { t } from '../../i18n';
import { setState, signOut, useStore } from '../../store';
import { chooseTheme } from '../../theme';

/**
 * Called while rendering, this and the next helper only return a handler; the browser or the
 * settings page opens when that handler runs.
 */
const browse = (address: string) => () => void host().openExternal(address);
const settings = (page: string) => () => setState({ view: { name: 'settings', page } });

export function AccountFooter({ collapsed }: { collapsed: boolean }) {
  const account = useStore((state) => state.account);
  const theme = useStore((state) => state.theme);
  // The share that is left and the date of the reset come from one helper. Without a date the menu
  // gets no reset label.
  const { left, resets } = allowance(account);
  const topUp = account?.allowance?.topUp;
  const links: AccountLink[] = [
    { label: t('Settings'), icon: 'settings', shortcut: shortcut(host().platform, ','), onSelect: settings('account') },
    { label: t('Usage and plan'), icon: 'gauge', onSelect: settings('usage') },
    { label: t('Chrome extension'), icon: 'download', onSelect: () => void host().engine.installBrowserExtension() },
  ];
  // The name is the part of the email before the @. A missing or empty email gives the app's name
  // instead.
  return (
    <AccountMenu
      name={account?.email?.split('@')[0] || 'Agent Vantle'}
      email={account?.email || undefined}
      planName={account?.plan?.name ?? ''}
      percentLeft={left}
      unreachable={account?.stale}
      resetsLabel={resets ? t('Resets {date}', { date: formatDate(resets) }) : undefined}
      topUpPercentLeft={topUp?.remainingPercent}
      topUpPaused={topUp?.paused}
      collapsed={collapsed}
      links={links}
      theme={theme}
      onTheme={chooseTheme}
      onTopUp={browse(LINKS.billing)}
      onSignOut={() => void signOut()}
    />
  );
}
