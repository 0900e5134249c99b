/** A style drawn from its own colours, type and corners, where there is no picture of it. */
import type { CSSProperties } from 'react';
import { type ShowcaseStyle, styleVars } from './style-colours';

type Motif = 'band' | 'ribbon' | 'grid' | 'poster' | 'pills' | 'editorial' | 'terminal' | 'horizon' | 'blocks';

/**
 * A style that is in no list gets the band, which is why that motif has no entry. Ids should stand
 * in one list only, since the first match wins.
 */
const STYLES_OF: Partial<Record<Motif, readonly string[]>> = {
  ribbon: ['stripe', 'revolut', 'ferrari'],
  grid: ['linear', 'vercel', 'framer', 'nvidia', 'sentry', 'hashicorp'],
  poster: ['nike', 'uber', 'shopify'],
  pills: ['airbnb', 'coinbase', 'posthog'],
  editorial: ['oura', 'resend', 'intercom', 'notion'],
  terminal: ['cursor', 'warp', 'mintlify', 'expo'],
  horizon: ['spacex', 'superhuman', 'mercury', 'playstation'],
  blocks: ['figma', 'miro', 'ibm', 'webflow', 'pinterest', 'cal', 'clay'],
};

/**
 * For example, "ferrari" gives ribbon and "counsel" gives band. The keys come from the object
 * itself, so the lookup cannot miss.
 */
const motifOf = (id: string): Motif => (Object.keys(STYLES_OF) as Motif[]).find((motif) => STYLES_OF[motif]!.includes(id)) ?? 'band';

const SHAPES = 4;

export function StyleTile({ style }: { style: ShowcaseStyle }) {
  const motif = motifOf(style.id);
  // Handed to the style sheet as --s-len. Short names count as 4, so one of three letters gives 4
  // while "Ferrari" gives 7.
  const length = Math.max(style.name.length, 4);
  // An undefined data-dark leaves the attribute out, whereas false would be written as text and
  // still match an attribute selector. The editorial line is the summary up to its first comma or
  // full stop; that pattern can match nothing at all, so exec never returns null.
  return (
    <div
      className="av-styletile"
      data-motif={motif}
      data-dark={style.dark || undefined}
      aria-hidden
      style={{ ...styleVars(style), '--s-len': length } as CSSProperties}
    >
      {motif !== 'editorial' && motif !== 'terminal' && Array.from({ length: SHAPES }, (_, index) => <i key={index} />)}
      <div className="av-styletile__words">
        <b>{style.name}</b>
        {motif === 'editorial' && <p>{/^[^,.]*/.exec(style.summary)![0]}</p>}
      </div>
      {motif === 'terminal' && (
        <p className="av-styletile__prompt">
          <b>&gt;</b> build a landing page <i />
        </p>
      )}
    </div>
  );
}
