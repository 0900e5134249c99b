/** A style at work on small real things: type, a card, a form, its colours and its rules. */
import { language, type t } from '../i18n';
import { plainRule, type ShowcaseStyle, same, styleVars } from './style-colours';

/**
 * Only the type of t is imported; the function itself comes in as a prop, so a specimen can be
 * drawn with another translator, as the tests do.
 */
export type Label = typeof t;

/**
 * Background and text count towards this, which leaves at most eight places for the palette.
 */
const MOST_SWATCHES = 10;
/**
 * Applies to each list by itself, so a style can show five rules to follow and five to avoid.
 */
const MOST_RULES = 5;

function swatches({ bg, fg, palette }: ShowcaseStyle): (readonly [string, string])[] {
  // Background and text come first so that they win over a palette entry of the same colour: with
  // a ground of #ffffff, a "canvas" of #FFFFFF is dropped.
  const all = [['background', bg], ['text', fg], ...palette] as const;
  // Colours are compared as text without regard to case, so #fb0 and #ffbb00 count as two. Unlike
  // in colours, values such as rgba stay in. Repeats go before the cut, so they take no places.
  // The names serve as list keys and must differ.
  return all.filter(([, colour], index) => all.findIndex(([, other]) => same(other, colour)) === index).slice(0, MOST_SWATCHES);
}

/**
 * Turns a token name such as "hero-display" into "Hero Display"; letters of other scripts are
 * raised too where they have a capital.
 */
const capitalised = (name: string) => name.replaceAll('-', ' ').replace(/(^| )\p{L}/gu, (letter) => letter.toUpperCase());

/**
 * The rules are not translated, which is why the list keeps its left-to-right direction in any
 * language. The text of a rule is its key, so rules in one list must differ.
 */
function Rules({ title, rules, className }: { title: string; rules: readonly string[]; className?: string }) {
  if (rules.length === 0) return null;
  return (
    <>
      <h3>{title}</h3>
      <ul className={className} dir="ltr">
        {rules.slice(0, MOST_RULES).map((rule) => (
          <li key={rule}>{plainRule(rule)}</li>
        ))}
      </ul>
    </>
  );
}

/**
 * The variables set on the root carry the style to everything inside. The form is made of plain
 * spans, so nothing in it can be focused or sent.
 */
export function StyleSpecimen({ style, label }: { style: ShowcaseStyle; label: Label }) {
  // The same fallback as in styleVars, so the caption names the weight that the display line is
  // given. An empty list of fonts formats to an empty text, and the caption then says that the
  // system typeface is used.
  const weight = style.displayWeight || 600;
  return (
    <div className="av-specimen" style={styleVars(style)}>
      <section>
        <p className="av-specimen__glyphs" aria-hidden>
          Aa
        </p>
        <p className="av-specimen__display">{label('Display')}</p>
        <p className="av-specimen__heading">{label('Section heading')}</p>
        <p className="av-specimen__text">{label('Body text reads comfortably at this size, with the spacing this style uses.')}</p>
        <p className="av-specimen__caption">
          {new Intl.ListFormat(language()).format(style.fonts) || label('System typeface')}
          {label(', ')}
          {label('weight {w}', { w: weight })}
        </p>
      </section>
      <section className="av-specimen__parts">
        <div className="av-specimen__card">
          <span className="av-specimen__picture" />
          <b>{label('Card title')}</b>
          <p>{label('A short line about this item.')}</p>
        </div>
        <div className="av-specimen__form">
          <span className="av-specimen__input">{label('Email address')}</span>
          <span className="av-specimen__button">{label('Subscribe')}</span>
          <div className="av-specimen__controls">
            <span className="av-specimen__badge">{label('New')}</span>
            <span className="av-specimen__switch" />
            <span className="av-specimen__check">
              <svg viewBox="0 0 14 14" aria-hidden="true">
                <path d="m3 7.5 3 3 5.5-7" />
              </svg>
            </span>
          </div>
        </div>
      </section>
      <section>
        <ul className="av-specimen__palette">
          {swatches(style).map(([name, colour]) => (
            <li key={name}>
              <span style={{ background: colour }} />
              <b>{capitalised(name)}</b>
              <code>{colour}</code>
            </li>
          ))}
        </ul>
      </section>
      {style.do.length + style.dont.length > 0 && (
        <section className="av-specimen__rules">
          <Rules title={label('Do')} rules={style.do} />
          <Rules title={label('Avoid')} rules={style.dont} className="is-avoided" />
        </section>
      )}
    </div>
  );
}
