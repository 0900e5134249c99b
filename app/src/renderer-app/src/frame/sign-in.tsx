import { Icon, IconButton, Mark, takeFocus, useCopied } from '@agent-vantle/ui';
import { useEffect, useId, useLayoutEffect, useRef } from 'react';
import { host, SITE } from '../bridge';
import { t } from '../i18n';
import { cancelSignIn, getState, setState, startSignIn, useStore } from '../store';

/** A page that was loaded anew during a sign-in goes on with it. */
function useRunningSignIn(): void {
  useEffect(() => {
    host()
      .deviceLoginCurrent()
      .then((current) => {
        if (current && getState().signIn.phase === 'idle') setState({ signIn: { phase: 'waiting', code: current.userCode, url: current.verifyUrl } });
      })
      .catch(() => undefined); // then it begins with the button, as ever
  }, []);
}

/** Where the code is asked for: the browser may have opened behind this window, or not at all. */
function ApprovalPage({ url }: { url: string }) {
  const [copied, copy] = useCopied();
  return (
    <p className="av-signin__page">
      <button type="button" className="av-linkbtn av-ltr" title={url} onClick={() => void host().openExternal(url)}>
        {url.replace(/^https?:\/\//, '').replace(/\?.*$/, '')}
      </button>
      <IconButton icon={copied ? 'check' : 'copy'} label={copied ? t('Copied') : t('Copy link')} className="is-small" onClick={() => copy(url)} />
    </p>
  );
}

/** What the person confirms; it has the focus, so that it is read out, and again when they come back from the browser. */
function Code({ code, url }: { code: string; url?: string | null }) {
  const id = useId();
  const part = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => takeFocus(part.current), []);
  return (
    <div ref={part} role="group" tabIndex={-1} aria-labelledby={`${id}ask ${id}code`} aria-describedby={`${id}wait`} className="av-signin__code">
      <p id={`${id}ask`}>{t('Confirm this code in your browser:')}</p>
      <output id={`${id}code`} aria-live="off" className="av-ltr">
        {code}
      </output>
      {url && <ApprovalPage url={url} />}
      <p id={`${id}wait`} className="av-muted">
        {t('Waiting for you to approve. This window updates on its own.')}
      </p>
      <button type="button" className="av-btn is-ghost" onClick={() => void cancelSignIn()}>
        {t('Cancel')}
      </button>
    </div>
  );
}

export function SignIn() {
  const { phase, code, url, error } = useStore((state) => state.signIn);
  useRunningSignIn();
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
        <Code code={code} url={url} />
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
      <p className="av-hint">{t('By signing in you agree to the Terms and the Privacy Policy on {site}.', { site: new URL(SITE).hostname })}</p>
    </main>
  );
}
