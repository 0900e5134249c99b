import { Icon, Mark } from '@agent-vantle/ui';
import { SITE } from '../bridge';
import { t } from '../i18n';
import { cancelSignIn, startSignIn, useStore } from '../store';

export function SignIn() {
  const { phase, code, error } = useStore((state) => state.signIn);
  const revoked = useStore((state) => state.account?.signedOut === 'revoked');
  return (
    <main className="av-signin">
      <Mark className="av-signin__mark" />
      <h1 className="av-display">{t('Sign in to Agent Vantle')}</h1>
      {revoked && (
        <p role="alert" className="av-notice is-warn">
          <Icon name="alert" />
          {t('You were signed out on this computer, for example because your account signed in on another device. Sign in again to carry on.')}
        </p>
      )}
      <p className="av-signin__lead">{t('One account for the web, this desktop app and the terminal. Your allowance is shared across all of them.')}</p>
      {phase === 'waiting' && code ? (
        <div className="av-signin__code" role="status" aria-live="polite">
          <p>{t('Confirm this code in your browser:')}</p>
          <output className="av-ltr">{code}</output>
          <p className="av-muted">{t('Waiting for you to approve. This window updates on its own.')}</p>
          <button type="button" className="av-btn is-ghost" onClick={() => void cancelSignIn()}>
            {t('Cancel')}
          </button>
        </div>
      ) : (
        <>
          <button
            type="button"
            className="av-btn is-accent av-signin__button"
            disabled={phase === 'starting' || phase === 'waiting'}
            onClick={() => void startSignIn()}
          >
            {phase === 'starting' ? t('Opening your browser') : t('Sign in with your browser')}
            <Icon name="external" />
          </button>
          {phase === 'error' && error && (
            <p role="alert" className="av-error">
              {t(error)}
            </p>
          )}
        </>
      )}
      <p className="av-hint">{t(`By signing in you agree to the Terms and the Privacy Policy on ${new URL(SITE).hostname}.`)}</p>
    </main>
  );
}
