/** What is left of the month's allowance, and where the rest went. */
import type { AccountImages, AccountStatus } from '@agent-vantle/contract';
import { AllowanceSummary, clampPercent, DailyUsage, formatPercent, Icon, ModelShare, type ModelShareRow, SettingsBlock } from '@agent-vantle/ui';
import { useEffect } from 'react';
import { LINKS } from '../bridge';
import { formatDate } from '../format';
import { hostErrorText } from '../host-errors';
import { t } from '../i18n';
import { refreshAccount, useStore } from '../store';
import { SignedOut } from './account-page';
import { open } from './controls';
import { imageFigures, inDays, shareRows, usageFigures, utcDate } from './usage-figures';

type Figures = ReturnType<typeof usageFigures>;

const Notice = ({ children }: { children: string }) => (
  <p role="status" className="av-notice" dir="auto">
    {children}
  </p>
);

const TopUpButton = ({ look = '' }: { look?: string }) => (
  <button type="button" className={`av-btn ${look}`} onClick={() => open(LINKS.billing)}>
    {t('Top up')}
  </button>
);

function Reset({ trial, resetsAt }: Figures) {
  if (trial) return t('One-time allowance. It does not renew.');
  if (!resetsAt) return t('Renews with your next confirmed payment.');
  return (
    <>
      <Icon name="clock" />
      {t('Resets {date}', { date: formatDate(resetsAt) })} · {inDays(resetsAt)}
    </>
  );
}

function Allowance({ account, figures }: { account: AccountStatus; figures: Figures }) {
  const { availability, paid, split } = account;
  const { left, trial, settled, segments, canTopUp } = figures;
  if (left === null) return <Notice>{availability?.message || t('Usage appears here once Agent Vantle answers.')}</Notice>;
  if (figures.awaitsPayment) return <Notice>{t('Your monthly allowance becomes available once this period’s payment is confirmed.')}</Notice>;
  const latest = account.notices.at(-1);
  return (
    <AllowanceSummary
      leftPercent={left}
      caption={t(trial ? 'of your free trial left' : 'of your monthly allowance left')}
      reset={<Reset {...figures} />}
      actions={
        <>
          <button type="button" className="av-btn" onClick={() => open(LINKS.plans)}>
            {t(paid ? 'Change plan' : 'Choose a plan')}
          </button>
          {canTopUp && <TopUpButton look="is-accent" />}
        </>
      }
      segments={segments}
      note={
        <>
          {!split && settled > 0 && (
            <p className="av-hint">{t('A split by web, desktop and CLI appears once usage in this period carries the client that made it.')}</p>
          )}
          {availability?.state === 'blocked' && (
            <p role="status" className="av-notice is-warn" dir="auto">
              {availability.message}
            </p>
          )}
          {latest && (
            <p role="status" className="av-hint" dir="auto">
              {latest.message}
            </p>
          )}
        </>
      }
    />
  );
}

const TOP_UP_STATES = {
  active: 'Your monthly allowance is used. Requests now draw on your top-up balance.',
  exhausted: 'Your top-up balance is used.',
  idle: 'Waiting. It starts paying once your monthly allowance is used.',
} as const;

function TopUp({ account, canTopUp }: { account: AccountStatus; canTopUp: boolean }) {
  const topUp = account.allowance?.topUp;
  const left = clampPercent(topUp?.remainingPercent);
  const date = formatDate(topUp?.lastPurchasedAt);
  return (
    <SettingsBlock
      title={t('Top-up balance')}
      hint={t('Your monthly allowance is used first. Your top-up balance pays only after it runs out, and it never expires.')}
    >
      <div className="av-setcard av-allowance">
        <div className="av-allowance__top">
          <p className="av-allowance__figure">{formatPercent(left, 0)}</p>
          <div className="av-grow">
            <p>{t(topUp ? 'of your top-up balance left' : 'No top-up balance yet')}</p>
            {topUp && date && (
              <p className="av-allowance__reset">
                {topUp.purchases === 1 ? t('1 top-up · last added {date}', { date }) : t('{n} top-ups · last added {date}', { n: topUp.purchases, date })}
              </p>
            )}
          </div>
          {canTopUp && <TopUpButton />}
        </div>
        {topUp && (
          <div className="av-meter" role="img" aria-label={t('Top-up balance: {n}% left', { n: Math.round(left) })}>
            <span style={{ inlineSize: `${left}%` }} />
          </div>
        )}
        <p role="status" className="av-hint" dir="auto">
          {t(topUp ? TOP_UP_STATES[topUp.state] : 'A top-up adds allowance that is used after your monthly allowance and stays until you use it.')}
        </p>
      </div>
    </SettingsBlock>
  );
}

function Daily({ title, caption, days }: { title: string; caption(month: string): string; days: readonly { day: string; percent: number }[] }) {
  return (
    <DailyUsage
      title={title}
      caption={caption(utcDate(days[0]!.day, { month: 'long' }))}
      columns={[t('Day'), t('Share of monthly allowance')]}
      days={days.map(({ day, percent }) => ({ label: utcDate(day, { month: 'short', day: 'numeric' }), percent }))}
    />
  );
}

function ByModel({ account, settled, groups }: { account: AccountStatus; settled: number; groups: NonNullable<Figures['groups']> }) {
  const ultra = useStore((state) => state.models.find(({ id }) => id === 'vantle-ultra'));
  const rows: ModelShareRow[] = shareRows(groups, settled, ultra);
  if (ultra?.availability.available === false) {
    const label = (
      <>
        {ultra.label}{' '}
        <span className="av-badge">
          <Icon name="lock" />
          {hostErrorText(ultra.availability.reason ?? '') || t('Upgrade')}
        </span>
      </>
    );
    rows.push({ key: 'ultra', label, percent: null, requests: null, note: t('Not available on {plan}', { plan: account.plan?.name || t('Free') }) });
  }
  return (
    <SettingsBlock title={t('By model')} hint={t('Share of this period’s usage. Automatic mode picks the model per step.')}>
      <ModelShare columns={[t('Model'), t('Share of usage'), t('Requests')]} rows={rows} />
    </SettingsBlock>
  );
}

function ImageCount({ images }: { images: AccountImages & { awaitingPayment?: boolean } }) {
  const { limit, used, remaining, percent = 0 } = imageFigures(images);
  if (limit === 0) return <p>{t('Image generation is included with a paid plan.')}</p>;
  if (images.awaitingPayment) return <p>{t('Your image allowance becomes available once this period’s payment is confirmed.')}</p>;
  const told = [
    limit === null ? `${t('AI images used')}${t(': ')}${used}` : t('{used} of {limit} used', { used, limit }),
    ...(images.resetsAt ? [t('Resets {date}', { date: formatDate(images.resetsAt) })] : []),
  ];
  return (
    <>
      <p>
        {remaining !== null && <b>{remaining === 1 ? t('1 image remaining') : t('{n} images remaining', { n: remaining })}</b>}
        <span className="av-muted">{told.join(' · ')}</span>
      </p>
      {limit !== null && (
        <div
          role="progressbar"
          aria-label={t('AI images used')}
          aria-valuemin={0}
          aria-valuemax={limit}
          aria-valuenow={used}
          className={`av-meter ${percent >= 100 ? 'is-danger' : percent >= 80 ? 'is-warn' : ''}`}
        >
          <span style={{ inlineSize: `${percent}%` }} />
        </div>
      )}
    </>
  );
}

export function UsagePage() {
  const account = useStore((state) => state.account);
  useEffect(() => void refreshAccount(), []);
  if (!account?.signedIn) return <SignedOut />;
  const figures = usageFigures(account);
  const { left, trial, groups, settled } = figures;
  const { split, topUpDaily, images } = account;
  return (
    <>
      {account.stale && <Notice>{t('Could not reach Agent Vantle. Showing the last known values.')}</Notice>}
      <Allowance account={account} figures={figures} />
      {account.paid && !trial && left !== null && <TopUp account={account} canTopUp={figures.canTopUp} />}
      {split && split.daily.length > 0 && (
        <Daily title={t('Daily usage')} caption={(month) => t('% of monthly allowance · {month}', { month })} days={split.daily} />
      )}
      {topUpDaily?.some(({ percent }) => percent > 0) && (
        <Daily
          title={t('Daily top-up usage')}
          caption={(month) => t('Paid from your top-up balance, as % of the monthly allowance · {month}', { month })}
          days={topUpDaily}
        />
      )}
      {groups && settled > 0 && <ByModel account={account} groups={groups} settled={settled} />}
      {images && (
        <SettingsBlock title={t('AI images')} hint={t('Searching real, licensed photography is included, unlimited, and never uses your image allowance.')}>
          <div className="av-setcard av-images">
            <ImageCount images={images} />
          </div>
        </SettingsBlock>
      )}
    </>
  );
}
