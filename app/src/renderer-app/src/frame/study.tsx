/** Prepares a request to study an installed program or a website and to build an own version of it. */
import { Icon, isTooLong, TextLimit, useModal } from '@agent-vantle/ui';
import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { call, host } from '../bridge';
import { msg, t } from '../i18n';
import { siteAddress } from './study-address';
import './study.css';

export type StudySide = 'app' | 'site';

const EXAMPLE = 'https://example.com';
const CHROME = 'https://www.google.com/chrome/';
const LONGEST_WISH = 300;

const NOT_PREPARED = msg('The analysis tools could not be prepared. Check your connection and try again.');

const SIDES = {
  app: {
    icon: 'cube',
    tab: msg('Installed app'),
    title: msg('Reverse engineer an app'),
    lead: msg('Point Agent Vantle at an installed app. It studies how the app works and builds your own original version.'),
    steps: [
      msg('Choose the folder where the app is installed.'),
      msg('The agent maps how it works: its technology, screens and features, with evidence.'),
      msg('It writes a feature spec in its own words.'),
      msg('It builds an original version of the features you want in a new folder, then reports what it made.'),
    ],
    promise: msg(
      "Original work only: it never copies another company's code, design or branding. Use it for your own apps, or to learn how something works and build your own take.",
    ),
    start: msg("Choose the app's folder"),
    busy: msg('Preparing the analysis tools...'),
  },
  site: {
    icon: 'globe',
    tab: msg('Website'),
    title: msg('Reverse engineer a website'),
    lead: msg('Agent Vantle studies how a public website is built, then creates your own original version.'),
    steps: [
      msg('Opens the site in a private browser window, separate from your usual browser.'),
      msg('Maps its technology, pages, data calls and design system, with evidence.'),
      msg('It writes a feature spec in its own words.'),
      msg('Builds your original version and tests every button and screen.'),
    ],
    promise: msg("Original work only: the site's code, text, images and branding are never copied. Logins, paywalls and private pages stay off limits."),
    start: msg('Start the analysis'),
    busy: msg('Opening the website...'),
  },
} as const;

export interface ReverseEngineerProps {
  open: boolean;
  /** The side it opens on. */
  start?: StudySide;
  onClose: () => void;
  /** Takes the prepared request, for the person to finish. */
  onRequest: (text: string) => void;
}

export function ReverseEngineer({ open, ...props }: ReverseEngineerProps) {
  // What was typed outlives a look elsewhere.
  const site = useState({ address: '', wish: '' });
  return open ? <OpenStudy {...props} site={site} /> : null;
}

type Site = { address: string; wish: string };
type OpenProps = Omit<ReverseEngineerProps, 'open'> & { site: [Site, (site: Site) => void] };

function OpenStudy({ start = 'app', onClose, onRequest, site: [{ address, wish }, setSite] }: OpenProps) {
  const [side, setSide] = useState<StudySide>(start);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const [lacksBrowser, setLacksBrowser] = useState(false);
  const dialog = useModal();
  const field = useRef<HTMLInputElement>(null);
  const main = useRef<HTMLButtonElement>(null);
  const id = useId();
  const texts = SIDES[side];

  useEffect(() => (side === 'site' ? field : main).current?.focus(), [side]);

  const clear = () => {
    setError('');
    setLacksBrowser(false);
  };

  /** Undefined when it fails. */
  async function prepare<T>(work: Promise<T>): Promise<T | undefined> {
    setBusy(true);
    clear();
    const answer = await work.catch(() => undefined);
    setBusy(false);
    return answer;
  }

  const handOver = (text: string) => {
    onClose();
    onRequest(text);
  };

  async function studyApp(): Promise<void> {
    const folder = await call(host().engine.pickFolder({ app: true })).catch(() => null);
    if (!folder) return;
    if (!(await prepare(call(host().engine.reverseEnable())))) return setError(t(NOT_PREPARED));
    handOver(t('Reverse engineer the app in "{folder}" with the reverse-engineer skill and build an original version. Features I want: ', { folder }));
  }

  async function studySite(): Promise<void> {
    const url = siteAddress(address);
    if (!url) return setError(t('Enter a full website address, like https://example.com.'));
    const opened = await prepare(call(host().engine.reverseWebsite(url)));
    if (opened?.error === 'no-browser') return setLacksBrowser(true);
    if (!opened || opened.error) return setError(t(NOT_PREPARED));
    const { endpoint, browser = 'browser' } = opened;
    const request = endpoint
      ? t(
          'Reverse engineer the website {url} with the reverse-engineer skill and build my own original version. A private {browser} window is open on it for the website tools at {endpoint}. What I want from it: ',
          { url, browser, endpoint },
        )
      : t('Reverse engineer the website {url} with the reverse-engineer skill and build my own original version. What I want from it: ', { url });
    handOver(request + wish.trim());
    setSite({ address: '', wish: '' });
  }

  const isHeld = busy || (side === 'site' && isTooLong(wish, LONGEST_WISH));
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!isHeld) void (side === 'site' ? studySite() : studyApp());
  };

  return (
    <dialog
      ref={dialog}
      className="av-dialog av-study"
      aria-labelledby={`${id}title`}
      onCancel={(event) => {
        event.preventDefault();
        if (!busy) onClose();
      }}
    >
      <form noValidate onSubmit={submit}>
        <header className="av-study__head">
          <span className="av-card__icon">
            <Icon name={texts.icon} />
          </span>
          <div>
            <h2 id={`${id}title`} className="av-dialog__title">
              {t(texts.title)}
            </h2>
            <p className="av-muted">{t(texts.lead)}</p>
          </div>
        </header>

        <div role="group" aria-label={t('What to reverse engineer')} className="av-segments">
          {(['app', 'site'] as const).map((one) => (
            <button
              key={one}
              type="button"
              aria-pressed={one === side}
              disabled={busy}
              onClick={() => {
                setSide(one);
                setError('');
              }}
            >
              {t(SIDES[one].tab)}
            </button>
          ))}
        </div>

        {side === 'site' && (
          <>
            <div className="av-field">
              <label htmlFor={`${id}address`}>{t('Website address')}</label>
              <input
                ref={field}
                id={`${id}address`}
                className="av-input"
                type="url"
                dir="ltr"
                placeholder={EXAMPLE}
                value={address}
                disabled={busy}
                aria-invalid={error !== ''}
                aria-describedby={error ? `${id}error` : undefined}
                onChange={({ target }) => {
                  setSite({ address: target.value, wish });
                  clear();
                }}
              />
            </div>
            {error && (
              <p id={`${id}error`} role="alert" className="av-error">
                {error}
              </p>
            )}
            <div className="av-field">
              <label htmlFor={`${id}wish`}>
                {t('What do you want from it?')} <small className="av-muted">{t('Optional')}</small>
              </label>
              <input
                id={`${id}wish`}
                className="av-input"
                dir="auto"
                placeholder={t('For example: the pricing page in my brand')}
                value={wish}
                disabled={busy}
                onChange={({ target }) => setSite({ address, wish: target.value })}
              />
              <TextLimit text={wish} most={LONGEST_WISH} />
            </div>
          </>
        )}

        <ol className="av-study__steps">
          {texts.steps.map((step) => (
            <li key={step}>{t(step)}</li>
          ))}
        </ol>
        <p className="av-notice">
          <Icon name="shield" />
          {t(texts.promise)}
        </p>
        {lacksBrowser && side === 'site' && (
          <div role="alert" className="av-study__browser">
            <p>{t('Analysing a website needs Google Chrome, Microsoft Edge or Brave on this computer.')}</p>
            <button type="button" className="av-btn" onClick={() => void host().openExternal(CHROME)}>
              {t('Get Google Chrome')}
            </button>
          </div>
        )}
        {error && side === 'app' && (
          <p role="alert" className="av-error">
            {error}
          </p>
        )}

        <div className="av-dialog__actions">
          <button type="button" className="av-btn" disabled={busy} onClick={onClose}>
            {t('Cancel')}
          </button>
          <button ref={main} type="submit" className="av-btn is-accent" disabled={isHeld}>
            {t(busy ? texts.busy : texts.start)}
          </button>
        </div>
      </form>
    </dialog>
  );
}
