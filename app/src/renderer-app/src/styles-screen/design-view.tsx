/** The gallery of design styles: a person finds a look, reads about it, and starts a chat on it. */
import { Icon, IconButton, useModal } from '@agent-vantle/ui';
import { readDraft, writeDraft } from '@agent-vantle/ui/drafts';
import { useRef, useState } from 'react';
import { msg, t } from '../i18n';
import { draftKey, getState, setState } from '../store';
import { type DesignStyle, DESIGN_STYLES as PRODUCT_STYLES } from './design-styles';
import { FEATURED_STYLES } from './featured-styles';
import { BRAND_NOTE, BrandMark, StyleDetail, StylePreview } from './style-showcase';

/**
 * The two lists split the catalog on one category, so no entry is in both. Their order here is the
 * order of the cards and, through the Set below, of the category chips.
 */
const ALL_STYLES: readonly DesignStyle[] = [...FEATURED_STYLES, ...PRODUCT_STYLES];
/**
 * The category state and the comparison in matching use this source text; it is translated only
 * where a chip is drawn. A translated value here would no longer equal the state after a change of
 * language.
 */
const ALL: string = msg('All');
/**
 * The Set keeps the first appearance of each category. An empty category gets no chip, so a style
 * without one is found only under All.
 */
const CATEGORIES = [ALL, ...new Set(ALL_STYLES.map(({ category }) => category).filter(Boolean))];

/**
 * The folder is named after the style's id: the card asks for preview.webp and the dialog for
 * site.webp. A picture that fails to load is replaced by a drawing, so a style can do without
 * either.
 */
const pictureOf = ({ id }: DesignStyle, name: string) => `design-systems/${id}/${name}`;

function matching(query: string, category: string): readonly DesignStyle[] {
  // The query stays one phrase: "apple one" matches where those words stand together, even across
  // the space that joins a name to its summary. A blank query becomes the empty text, which every
  // string includes.
  const words = query.trim().toLowerCase();
  // The category is compared in its source form, while the words are sought in the translated
  // summary and category, which are what the person reads on the card.
  return ALL_STYLES.filter(
    (style) => (category === ALL || style.category === category) && `${style.name} ${t(style.summary)} ${t(style.category)}`.toLowerCase().includes(words),
  );
}

/** The next new chat works in the style and begins with a sentence for the person to finish. */
function use(style: DesignStyle): void {
  // The null asks for the draft of a chat that does not exist yet, not that of the chat last open.
  const key = draftKey(getState(), null);
  const written = readDraft(key);
  // The sentence takes the place of words typed earlier; attached files stay.
  if (written) writeDraft(key, { ...written, text: '', cursor: 0 });
  // These go in together, so the chat screen never appears with the old chat or without the style.
  // With activeId null, StyleChip reads designStyle from the state and not from a chat. The nonce
  // tells two drafts with the same sentence apart, as when a person picks the same style twice.
  setState({
    view: { name: 'chat' },
    activeId: null,
    designStyle: style.id,
    draft: { text: t('Build a one-page website in the {style} style for ', { style: style.name }), nonce: Date.now() },
  });
}

/**
 * The picture and the Details button open the same dialog. The frame carries the style's name in
 * its label because its image has an empty alt text and would tell a screen reader nothing.
 */
function Card({ style, onUse, onDetails }: { style: DesignStyle; onUse(): void; onDetails(): void }) {
  return (
    <li className="av-style">
      <button type="button" className="av-style__frame" aria-label={t('{style} details', { style: style.name })} onClick={onDetails}>
        <StylePreview style={style} src={pictureOf(style, 'preview.webp')} />
        <BrandMark style={style} />
      </button>
      <div className="av-style__name">
        <h2 dir="auto">{style.name}</h2>
        <span>{t(style.category)}</span>
      </div>
      <p className="av-style__summary" dir="auto">
        {t(style.summary)}
      </p>
      <div className="av-style__actions">
        <button type="button" className="av-btn is-accent" onClick={onUse}>
          {t('Use this style')}
        </button>
        <button type="button" className="av-btn" onClick={onDetails}>
          {t('Details')}
        </button>
      </div>
    </li>
  );
}

/**
 * Choosing the style here does not call onClose: use moves the view to the chat, and the dialog
 * goes away with the gallery.
 */
function Details({ style, onClose }: { style: DesignStyle; onClose(): void }) {
  const useButton = useRef<HTMLButtonElement>(null);
  const dialog = useModal(useButton);
  return (
    <dialog
      ref={dialog}
      className="av-styledialog"
      aria-modal="true"
      aria-label={style.name}
      onCancel={(event) => {
        // A dialog closes itself on cancel by default. That would leave DesignView still holding
        // the style as open, so the element waits for the state to remove it.
        event.preventDefault();
        // One press of Escape can arrive both as a cancel and as a key press. Closing twice does
        // no harm, since it only sets the open style to null again. The key handler lets an Escape
        // that ends an input method's composition pass.
        onClose();
      }}
      onKeyDown={(event) => event.key === 'Escape' && !event.nativeEvent.isComposing && onClose()}
    >
      <header className="av-styledialog__bar">
        <BrandMark style={style} inline />
        <div className="av-styledialog__title">
          <h2 style={{ fontFamily: style.fontDisplay }}>{style.name}</h2>
          <p>{[t(style.category), style.fonts.join(' + ')].filter(Boolean).join(' · ')}</p>
        </div>
        <button ref={useButton} type="button" className="av-btn is-accent" onClick={() => use(style)}>
          {t('Use this style')}
        </button>
        <IconButton icon="x" label={t('Close')} onClick={onClose} />
      </header>
      <StyleDetail style={style} src={pictureOf(style, 'site.webp')} label={t} />
    </dialog>
  );
}

export function DesignView() {
  // Query and category live only as long as the gallery is mounted, so a person who comes back
  // from the chat starts with all styles again.
  const [query, setQuery] = useState('');
  const [category, setCategory] = useState(ALL);
  // Holds the style itself and not its place in the found list, so the dialog does not depend on
  // the current filter.
  const [open, setOpen] = useState<DesignStyle | null>(null);
  const found = matching(query, category);
  // The status paragraph stays in the page even when it is empty, because screen readers announce
  // changes inside a live region that is already there. Cards are keyed by id, which must
  // therefore be unique in the catalog.
  return (
    <main id="av-main" className="av-styles">
      <header className="av-styles__head">
        <button type="button" className="av-textbtn av-styles__back" onClick={() => setState({ view: { name: 'chat' } })}>
          <Icon name="back" />
          {t('Chat')}
        </button>
        <div className="av-styles__intro">
          <h1 className="av-display">{t('Design styles')}</h1>
          <p className="av-muted">{t('Pick a look. Agent Vantle builds your website, slides or page on its exact colours, type and spacing.')}</p>
        </div>
        <label className="av-styles__search">
          <Icon name="search" />
          <input
            type="search"
            className="av-input"
            placeholder={t('Search styles')}
            aria-label={t('Search styles')}
            value={query}
            onChange={(event) => setQuery(event.target.value)}
          />
        </label>
      </header>
      <div className="av-styles__categories" role="group" aria-label={t('Categories')}>
        {CATEGORIES.map((name) => (
          <button key={name} type="button" className="av-chip is-boxed" aria-pressed={name === category} onClick={() => setCategory(name)}>
            {t(name)}
          </button>
        ))}
      </div>
      <p className="av-hint av-styles__note">{t(BRAND_NOTE)}</p>
      <p role="status" className="av-muted">
        {found.length === 0 && t('No style matches your search.')}
      </p>
      <ul className="av-styles__grid">
        {found.map((style) => (
          <Card key={style.id} style={style} onUse={() => use(style)} onDetails={() => setOpen(style)} />
        ))}
      </ul>
      {open && <Details style={open} onClose={() => setOpen(null)} />}
    </main>
  );
}
