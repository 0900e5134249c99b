/** A designed presentation in the conversation: how far it got, then its slides and files. */
import { type ReactNode, useEffect, useState } from 'react';
import { Icon, type IconName } from '../icon';
import type { RowStatus } from '../rows';
import { DeckSlideshow } from './deck-slideshow';
import { type DeckTranslate, inEnglish } from './deck-texts';

const CLOCK_MS = 400;
/**
 * Pages beyond this get no tile of their own but can still be reached in the slideshow, which is
 * given all of them.
 */
const MOST_TILES = 8;

interface DeckCardProps {
  title: string;
  status: RowStatus;
  /**
   * The expected number. With 0 the progress line names no numbers; once there are pages, their
   * own count is shown instead.
   */
  slides: number;
  /** Pictures of the pages; null while they are made. */
  pages: readonly string[] | null;
  /**
   * Takes the place of the tiles, even when there are pages as well.
   */
  pagesError?: string;
  /** How long the design usually takes; 0 without an estimate. */
  etaMs: number;
  /**
   * The three handlers are optional: without one its button is left out, not disabled.
   */
  onDownloadPptx?: () => void;
  onDownloadPdf?: () => void;
  onOpen?: () => void;
  t?: DeckTranslate;
}

/**
 * An estimate from time alone, counted from 1. Of 10 slides in an expected 5,000 ms, 2,800 ms give
 * floor(5.6) + 1 = 6. When the design takes longer than expected it waits at the last slide;
 * without an estimate it stays at 1.
 */
export function currentSlide(elapsedMs: number, etaMs: number, total: number): number {
  return etaMs > 0 ? Math.min(total, Math.floor((elapsedMs / etaMs) * total) + 1) : 1;
}

/**
 * Milliseconds since the component was first drawn, not since the work began: mounted anew, it
 * counts from 0 again. The clock ticks only while `running`, and the last value stands after that.
 */
function useElapsed(running: boolean): number {
  // `Date.now` is handed over uncalled, so React asks it once, for the first drawing, and the
  // start stays fixed.
  const [first] = useState(Date.now);
  const [now, setNow] = useState(first);
  useEffect(() => {
    if (!running) return;
    const timer = setInterval(() => setNow(Date.now()), CLOCK_MS);
    return () => clearInterval(timer);
  }, [running]);
  return now - first;
}

function Head({ icon, title, children }: { icon: IconName; title: string; children: ReactNode }) {
  return (
    <div className="av-card__head">
      <span className="av-card__icon">
        <Icon name={icon} />
      </span>
      <div className="av-grow">
        <h3 dir="auto">{title}</h3>
        {children}
      </div>
    </div>
  );
}

export function DeckCard({ status, slides, pages, pagesError, etaMs, onDownloadPptx, onDownloadPdf, onOpen, t = inEnglish, ...given }: DeckCardProps) {
  // Index of the slide that the slideshow opens at, counted from 0; null while it is closed.
  // Compare it with null, since 0 is the first slide.
  const [shown, setShown] = useState<number | null>(null);
  // Called before the early returns below, because React needs the same hooks in the same order at
  // every drawing, whatever the status.
  const elapsed = useElapsed(status === 'running');
  const title = given.title || t('Presentation');

  if (status === 'error') {
    return (
      <section className="av-card av-deck is-danger" aria-label={title}>
        <Head icon="alert" title={title}>
          <p>{t('The presentation could not be made. The assistant will say what went wrong.')}</p>
        </Head>
      </section>
    );
  }
  if (status === 'running') {
    // At least 1, because the width of the meter is divided by it.
    const total = Math.max(1, slides);
    const current = currentSlide(elapsed, etaMs, total);
    return (
      <section className="av-card av-deck" aria-label={title}>
        <Head icon="slides" title={title}>
          <p role="status" className="av-number">
            {slides > 0 ? t('Designing slide {n} of {total}', { n: current, total }) : t('Designing the presentation')}
          </p>
        </Head>
        <div className="av-meter" aria-hidden>
          <span style={{ inlineSize: `${Math.round((current / total) * 100)}%` }} />
        </div>
      </section>
    );
  }
  // With 10 pages this is 2, and the eighth tile says so on top of its picture. It is zero or
  // negative when all pages fit or none are there yet, and then nothing is said.
  const hidden = (pages?.length ?? 0) - MOST_TILES;
  return (
    <section className="av-card av-deck" aria-label={title}>
      <Head icon="slides" title={title}>
        <p className="av-number">{t('{n} slides, PowerPoint and PDF', { n: pages?.length || slides })}</p>
      </Head>
      {pagesError ? (
        <p className="av-hint">{pagesError}</p>
      ) : pages ? (
        <ul className="av-deck__slides" aria-label={t('Slides')}>
          {pages.slice(0, MOST_TILES).map((page, index) => (
            <li key={`${index}`}>
              <button type="button" aria-label={t('Open slide {n}', { n: index + 1 })} onClick={() => setShown(index)}>
                <img src={page} alt="" draggable={false} />
                {hidden > 0 && index === MOST_TILES - 1 && <span className="av-deck__more">{t('+{n} more', { n: hidden })}</span>}
              </button>
            </li>
          ))}
        </ul>
      ) : (
        <p role="status" className="av-deck__loading">
          {t('Loading the slides')}
        </p>
      )}
      <div className="av-card__actions">
        {pages && pages.length > 0 && (
          <button type="button" className="av-btn is-small is-accent" onClick={() => setShown(0)}>
            <Icon name="play" />
            {t('Preview')}
          </button>
        )}
        {onDownloadPptx && (
          <button type="button" className="av-btn is-small" onClick={onDownloadPptx}>
            {t('Download PowerPoint')}
          </button>
        )}
        {onDownloadPdf && (
          <button type="button" className="av-btn is-small" onClick={onDownloadPdf}>
            {t('Download PDF')}
          </button>
        )}
        {onOpen && (
          <button type="button" className="av-btn is-small is-ghost" onClick={onOpen}>
            {t('Open')}
          </button>
        )}
      </div>
      {shown !== null && pages && <DeckSlideshow pages={pages} start={shown} title={title} onClose={() => setShown(null)} t={t} />}
    </section>
  );
}
