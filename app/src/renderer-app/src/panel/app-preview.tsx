/** A web page or app of the project, running. The main process serves or starts it; no command is typed. */
import { legible } from '@agent-vantle/contract';
import { ExactCommand } from '@agent-vantle/ui';
import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { call, host } from '../bridge';
import { basename } from '../format';
import { failureText } from '../host-errors';
import { t } from '../i18n';
import { setState, useStore } from '../store';
import { reportPanelError } from './panel-errors';
import { PreviewStage } from './preview-stage';

const NOTHING_HERE = /no web page or app was found/i;

function Log({ lines }: { lines: readonly string[] }) {
  if (lines.length === 0) return null;
  return (
    <pre className="av-applog" dir="ltr">
      {lines.join('\n')}
    </pre>
  );
}

interface AppPreviewProps {
  folder: string;
  /** The file that was opened. */
  hint: string;
  /** The folder holds no web page or app. */
  onNothing?: () => void;
}

export function AppPreview({ folder, hint, onNothing }: AppPreviewProps) {
  const app = useStore((state) => state.app);
  const [error, setError] = useState<string | null>(null);
  /** What is known of the app before this start is about another one. */
  const [isAnswered, setAnswered] = useState(false);
  const newest = useRef(0);
  const fallBack = useEffectEvent(() => {
    onNothing?.();
    return onNothing !== undefined;
  });

  const start = useCallback(
    async (options: { confirm?: boolean; restart?: boolean } = {}) => {
      const own = ++newest.current;
      setError(null);
      try {
        const state = await call(host().engine.appStart(folder, hint, { confirm: false, restart: false, ...options }));
        if (own !== newest.current) return;
        setState({ app: state });
        setAnswered(true);
      } catch (failure) {
        if (own !== newest.current) return;
        const { message } = failure as Error;
        if (NOTHING_HERE.test(message) && fallBack()) return;
        reportPanelError('app_preview_failed', message, hint);
        setError(failureText(failure));
      }
    },
    [folder, hint],
  );
  useEffect(() => {
    setAnswered(false);
    void start();
    return () => {
      newest.current++;
    };
  }, [start]);

  if (error !== null) {
    return (
      <div role="alert" className="av-preview__notice">
        <p>{error}</p>
        <button type="button" className="av-btn" onClick={() => void start({ restart: true })}>
          {t('Try again')}
        </button>
      </div>
    );
  }
  const log = app?.log ?? [];
  if (!app || !isAnswered || app.phase === 'installing' || app.phase === 'starting') {
    const isOurs = app && isAnswered;
    return (
      <div role="status" className="av-preview__notice">
        <p className="av-shimmer">{(isOurs && app.message && t(app.message)) || t('Starting the app…')}</p>
        {isOurs && <Log lines={log.slice(-6)} />}
      </div>
    );
  }
  if (app.phase === 'confirm') {
    return (
      <div className="av-preview__notice">
        <p>{t(app.message)}</p>
        <ExactCommand text={legible((app.commands ?? []).join('\n'))} />
        <button type="button" className="av-btn is-accent" onClick={() => void start({ confirm: true })}>
          {t('Run and show')}
        </button>
      </div>
    );
  }
  if (app.phase === 'failed') {
    return (
      <div role="alert" className="av-preview__notice">
        <p>{t(app.message)}</p>
        <Log lines={log.slice(-12)} />
        <button type="button" className="av-btn" onClick={() => void start({ restart: true })}>
          {t('Retry')}
        </button>
      </div>
    );
  }
  return <PreviewStage address={app.url ?? 'about:blank'} pickable={app.kind === 'static'} page={basename(hint) || 'index.html'} folder={folder} path={hint} />;
}
