/** How a design style shows itself: its mark, its pictures and, where there is none, a drawing. */
import { useState } from 'react';
import { BRAND_LOGOS, SITE_HOST } from './companies';
import type { ShowcaseStyle } from './style-colours';
import { type Label, StyleSpecimen } from './style-specimen';
import { StyleTile } from './style-tile';

/**
 * Kept in the source language: DesignView and StyleDetail each translate it where they show it.
 */
export const BRAND_NOTE =
  'Previews and logos show the public design each style is inspired by. Agent Vantle is not affiliated with or endorsed by these companies; their names and logos belong to their owners.';

export function BrandMark({ style, inline = false }: { style: ShowcaseStyle; inline?: boolean }) {
  // Logos are found by style id. Their paths must be drawn for a 24 by 24 box, and their hex has
  // no leading #. A style without a logo shows its name in its display typeface instead.
  const logo = BRAND_LOGOS[style.id];
  return (
    <span className={inline ? 'av-brandmark is-inline' : 'av-brandmark'}>
      {logo ? (
        <svg viewBox="0 0 24 24" role="img" aria-label={logo.title}>
          <path d={logo.path} fill={`#${logo.hex}`} />
        </svg>
      ) : (
        <b style={{ fontFamily: style.fontDisplay }}>{style.name}</b>
      )}
    </span>
  );
}

export function StylePreview({ style, src }: { style: ShowcaseStyle; src: string }) {
  // The flag only ever turns on, so a failed picture is not asked for again until the component
  // mounts anew. It belongs to one style because the gallery keys its cards by id.
  const [missing, setMissing] = useState(false);
  if (missing) return <StyleTile style={style} />;
  // Lazy loading holds back pictures far below the visible part, so a missing one is also found
  // out only when its card comes near.
  return <img className="av-style__picture" src={src} alt="" loading="lazy" decoding="async" onError={() => setMissing(true)} />;
}

/** A made-up business stands in the picture, so the frame names where the style comes from, not whose page it is. */
export function StyleDetail({ style, src, label }: { style: ShowcaseStyle; src: string; label: Label }) {
  // Separate from the card's flag, because this is another picture: one can be missing while the
  // other loads.
  const [missing, setMissing] = useState(false);
  // Without a known site the frame's bar shows the style's own name.
  const site = SITE_HOST[style.id];
  return (
    <div className="av-styledetail">
      <div className="av-styledetail__site">
        <div className="av-styledetail__frame">
          <div className="av-styledetail__bar" aria-hidden>
            <i />
            <i />
            <i />
            <span>{site ? label('Inspired by {site}', { site }) : style.name}</span>
          </div>
          {missing ? (
            <StyleTile style={style} />
          ) : (
            <img src={src} alt={label('A page in the {style} style', { style: style.name })} decoding="async" onError={() => setMissing(true)} />
          )}
        </div>
        <p className="av-styledetail__note">{label(BRAND_NOTE)}</p>
      </div>
      <div className="av-styledetail__specimen">
        <StyleSpecimen style={style} label={label} />
      </div>
    </div>
  );
}
