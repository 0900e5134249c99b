/** Who is signed in, and on what terms. */
import { ConfirmDialog, SettingsBlock, SettingsRow } from '@agent-vantle/ui';
import { useEffect, useState } from 'react';
import { siGithub } from 'simple-icons';
import { host, LINKS } from '../bridge';
import { t } from '../i18n';
import { refreshAccount, signOut, startSignIn, useStore } from '../store';
import { AccountSync } from './account-sync';
import { Card, open } from './controls';

export function GithubMark() {
  return (
    <svg viewBox="0 0 24 24" width={20} height={20} fill="currentColor" aria-hidden focusable={false}>
      <path d={siGithub.path} />
    </svg>
  );
}

export function SignedOut() {
  return (
    <Card>
      <SettingsRow
        name={t('Not signed in')}
        description={t('Sign in to use your Agent Vantle allowance.')}
        control={
          <button type="button" className="av-btn is-accent" onClick={() => void startSignIn()}>
            {t('Sign in')}
          </button>
        }
      />
    </Card>
  );
}

/**
 * Two states work together: `asks` opens the dialog, and `removeData` follows the checkbox inside
 * it. The checkbox changes the dialog's message and its danger look as well, so the person reads
 * what will happen before confirming.
 */
function SignOutRow() {
  const [asks, setAsks] = useState(false);
  const [removeData, setRemoveData] = useState(false);
  return (
    <Card>
      <SettingsRow
        name={t('Sign out')}
        description={t('This computer forgets your account key. Your conversations stay on this computer.')}
        control={
          <button type="button" className="av-btn" onClick={() => setAsks(true)}>
            {t('Sign out')}
          </button>
        }
      />
      <ConfirmDialog
        open={asks}
        danger={removeData}
        title={t('Sign out of Agent Vantle?')}
        message={t(
          removeData
            ? 'This computer forgets your account key and removes your conversations from it.'
            : 'This computer forgets your account key. Your conversations stay on this computer.',
        )}
        confirm={t('Sign out')}
        onCancel={() => {
          setAsks(false);
          // Clears the tick, so the dialog opens next time with the conversations being kept.
          // Without this a cancelled choice to delete would still be ticked.
          setRemoveData(false);
        }}
        onConfirm={() => {
          // The dialog closes at once and does not wait for signOut, which gets the checkbox as it
          // stood at the click.
          setAsks(false);
          void signOut({ removeData });
        }}
      >
        <label className="av-check av-signout">
          <input type="checkbox" checked={removeData} onChange={(event) => setRemoveData(event.target.checked)} />
          {t("Also remove this account's conversations from this computer")}
        </label>
      </ConfirmDialog>
    </Card>
  );
}

/**
 * Shows the account from the store and asks for a newer one when the page opens. The parts below
 * the profile, from the sign-in methods to the sign-out row, appear only for a signed-in account.
 */
export function AccountPage() {
  const account = useStore((state) => state.account);
  // `void` makes the effect return undefined. React takes whatever an effect returns for its
  // clean-up function, and a promise is not one.
  useEffect(() => void refreshAccount(), []);
  // An account that has not loaded yet is treated like a signed-out one. After this line the
  // account is known to be there, which the next line needs.
  if (!account?.signedIn) return <SignedOut />;
  // The avatar takes the first character of the email by spreading the string, so a character made
  // of two code units is not split; an empty email gives "A". A plan that is missing or has an
  // empty name reads as Free, and GitHub counts as linked only when it has a login.
  const { email, plan, github } = account;
  return (
    <>
      <div className="av-setcard av-profile">
        <span className="av-avatar" aria-hidden>
          {[...email][0]?.toUpperCase() ?? 'A'}
        </span>
        <dl>
          <dt>{t('Email')}</dt>
          <dd dir="ltr">{email}</dd>
          <dt>{t('Your plan')}</dt>
          <dd>{plan?.name || t('Free')}</dd>
        </dl>
        <button type="button" className="av-btn" onClick={() => open(LINKS.plans)}>
          {t('Compare plans')}
        </button>
      </div>
      <SettingsBlock title={t('Sign-in methods')}>
        <ul className="av-setcard">
          <li className="av-setitem">
            <GithubMark />
            <div className="av-grow">
              <b>{t('GitHub')}</b> {github?.login && <span className="av-badge is-good">{t('Connected')}</span>}
              <p>{github?.login ? <bdi dir="ltr">@{github.login}</bdi> : t('Not linked')}</p>
            </div>
            {!github?.login && (
              <button type="button" className="av-btn is-small" onClick={() => void host().accountLinkGithub()}>
                {t('Link GitHub')}
              </button>
            )}
          </li>
        </ul>
      </SettingsBlock>
      <AccountSync />
      <SettingsBlock title={t('This computer')}>
        <SignOutRow />
      </SettingsBlock>
    </>
  );
}
