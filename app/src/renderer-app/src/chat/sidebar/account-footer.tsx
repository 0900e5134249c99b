import { type AccountLink, AccountMenu } from '@agent-vantle/ui';
import { host, LINKS } from '../../bridge';
import { allowance, formatDate } from '../../format';
import { t } from '../../i18n';
import { setState, signOut, useStore } from '../../store';

const browse = (address: string) => () => void host().openExternal(address);

export function AccountFooter({ collapsed }: { collapsed: boolean }) {
  const account = useStore((state) => state.account);
  const theme = useStore((state) => state.theme);
  const { left, resets } = allowance(account);
  const topUp = account?.allowance?.topUp;
  const links: AccountLink[] = [{ label: t('Usage and plan'), icon: 'gauge', onSelect: browse(LINKS.dashboard) }];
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
      onTheme={(choice) => {
        setState({ theme: choice });
        host()
          .themeSet({ appearance: choice })
          .catch(() => undefined); // this window keeps the choice for now
      }}
      onTopUp={browse(LINKS.billing)}
      onSignOut={() => void signOut()}
    />
  );
}
