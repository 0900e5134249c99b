import { Component, type ErrorInfo, type ReactNode } from 'react';
import { reportError } from '../error-reports';
import { t } from '../i18n';

/** A crash in a screen leaves the rest of the window working, and never a blank one. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { error: Error | null }> {
  override state: { error: Error | null } = { error: null };

  static getDerivedStateFromError(error: unknown): { error: Error } {
    return { error: error instanceof Error ? error : new Error(String(error)) };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo): void {
    console.error('[agent-vantle] render', error?.message, error?.stack);
    reportError(`Window crashed: ${(error?.message ?? String(error)).slice(0, 240)}`, `${error?.stack ?? ''}\n${componentStack ?? ''}`, 'render_crash');
  }

  override render(): ReactNode {
    const { error } = this.state;
    if (!error) return this.props.children;
    return (
      <main className="av-crash" role="alert">
        <h1 className="av-title">{t('Something went wrong')}</h1>
        <p className="av-muted">{t('This window hit an error. Your conversations are safe.')}</p>
        <pre className="av-ltr">{error.message.slice(0, 400)}</pre>
        <button type="button" className="av-btn is-accent" onClick={() => location.reload()}>
          {t('Reload')}
        </button>
      </main>
    );
  }
}
