/*
 * Lists the text and pictures of a presentation slide by slide, under a hint that the exact layout
 * is in the file itself.
 */
import type { PreviewSlide } from '@agent-vantle/contract';
import { t } from '../../i18n';

/**
 * A picture is drawn when its address holds PNG or JPEG data itself; for another address the test
 * gives false, and React draws nothing.
 */
const PICTURE = /^data:image\/(?:png|jpeg);base64,/;

export function SlidesView({ slides }: { slides: PreviewSlide[] }) {
  return (
    <div className="av-slides">
      <p className="av-hint">{t('Slide text and pictures. Open the file for the exact layout.')}</p>
      {slides.map(({ number, blocks }) => (
        <section key={number} aria-label={t('Slide {n}', { n: number })} className="av-slides__slide">
          <span className="av-slides__number av-number" aria-hidden>
            {number}
          </span>
          {blocks.map((block, index) =>
            block.type === 'text' ? (
              <p key={`${index}`} dir={block.dir === 'rtl' ? 'rtl' : 'auto'} className={index === 0 ? 'is-title' : undefined}>
                {block.text}
              </p>
            ) : (
              PICTURE.test(block.url) && <img key={`${index}`} src={block.url} alt={block.alt} />
            ),
          )}
        </section>
      ))}
    </div>
  );
}
