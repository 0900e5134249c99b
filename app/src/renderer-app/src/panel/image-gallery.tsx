/** The project's pictures, numbered, to choose from: what is chosen becomes the person's next message. */
import { Icon } from '@agent-vantle/ui';
import { memo, useCallback, useEffect, useState } from 'react';
import { host } from '../bridge';
import { basename } from '../format';
import { msg, t } from '../i18n';

const PAGE = 40;

export interface GalleryList {
  images: string[];
  documents: string[];
}

/** Reads the numbered pictures and dashed documents of a `show_images` answer. */
export function parseGallery(output: string): GalleryList | null {
  // Gives what the first group caught in the lines that match, trimmed; other lines fall out. The
  // split takes a carriage return away with the line end, since the dot would not match it and the
  // path would be missed.
  const lines = (start: RegExp) => output.split(/\r?\n/).flatMap((line) => start.exec(line)?.[1]?.trim() || []);
  const images = lines(/^\d+\. (.+)$/);
  // The number written in the line is not kept: from here on a picture's number is its place in
  // this array plus one.
  return images.length > 0 ? { images, documents: lines(/^- (.+)$/) } : null;
}

/**
 * Label and sentence are translated where they are used, not here, so `galleryRequest` takes the
 * sentence untranslated and fills in its list.
 */
const ACTIONS = [
  { label: msg('Use in article'), sentence: msg('Use images {list} in an article.') },
  { label: msg('Create PDF'), sentence: msg('Make a PDF with images {list}.') },
  { label: msg('Create deck'), sentence: msg('Make a presentation with images {list}.') },
  { label: msg('Download (zip)'), sentence: msg('Put images {list} in a zip file.') },
];

/**
 * Builds the message from a sentence with the numbers, a line with number and path for each chosen
 * picture, and then the documents. The numbers start at 1 and must lie within `images`.
 */
export function galleryRequest(sentence: string, images: readonly string[], selected: readonly number[], documents: readonly string[]): string {
  // Sorted as numbers, in a copy: pictures chosen as 12, then 3 are named as "3, 12", where a
  // plain sort would put 12 first.
  const chosen = [...selected].sort((a, b) => a - b);
  const lines = [t(sentence, { list: chosen.join(t(', ')) }), ...chosen.map((number) => `${number}. ${images[number - 1]}`)];
  // After an empty line come the short names in a sentence, then the full paths, one to a line.
  if (documents.length > 0) lines.push('', t('Also include these files: {files}', { files: documents.map(basename).join(t(', ')) }), ...documents);
  return lines.join('\n');
}

/**
 * Gives a new array, so that React sees a change. The comma after T keeps the type parameter from
 * being read as a JSX tag.
 */
const toggled = <T,>(list: readonly T[], item: T): T[] => (list.includes(item) ? list.filter((other) => other !== item) : [...list, item]);

interface TileProps {
  path: string;
  number: number;
  selected: boolean;
  onToggle: (number: number) => void;
  onOpen: (path: string) => void;
}

/**
 * Memoised, so choosing one picture does not draw the other tiles again. That holds as long as
 * `onToggle` and `onOpen` stay the same functions.
 */
const Tile = memo(function Tile({ path, number, selected, onToggle, onOpen }: TileProps) {
  const [picture, setPicture] = useState('');
  const name = basename(path);
  useEffect(() => {
    // A small picture that arrives after the tile is gone, or has got another path, is dropped.
    let wanted = true;
    host()
      .fileThumbnail(path)
      .then((address) => wanted && address && setPicture(address))
      .catch(() => {}); // its number stands in for it
    return () => {
      wanted = false;
    };
  }, [path]);
  return (
    <li className={selected ? 'is-selected' : undefined}>
      <button type="button" className="av-gallery__open" aria-label={name} title={name} onClick={() => onOpen(path)}>
        {picture ? <img src={picture} alt={name} loading="lazy" /> : <span className="av-number">{number}</span>}
      </button>
      <span className="av-gallery__number av-number" aria-hidden>
        {number}
      </span>
      <button
        type="button"
        className="av-gallery__check"
        aria-label={t('Select image {n}', { n: number })}
        aria-pressed={selected}
        onClick={() => onToggle(number)}
      >
        <Icon name="check" />
      </button>
    </li>
  );
});

interface ImageGalleryProps {
  list: GalleryList;
  onSend: (message: string) => void;
  onOpen: (path: string) => void;
}

/**
 * Keeps the chosen numbers, the added documents and how many tiles are shown. The bar with the
 * actions is there while at least one picture is chosen, and sending empties the choice, which
 * takes the bar away again.
 */
export function ImageGallery({ list: { images, documents }, onSend, onOpen }: ImageGalleryProps) {
  const [selected, setSelected] = useState<number[]>([]);
  const [added, setAdded] = useState<string[]>([]);
  // Grows by a page at a time and may pass the end: 95 pictures show 40, 80 and then 95 tiles, and
  // the button goes when it stands at 120.
  const [shown, setShown] = useState(PAGE);
  // Works from the state it is handed and so needs no dependencies; the function stays the same
  // for the memoised tiles.
  const toggle = useCallback((number: number) => setSelected((now) => toggled(now, number)), []);
  const clear = () => {
    setSelected([]);
    setAdded([]);
  };
  // Both the visible count and the name of the group for a screen reader.
  const count = t('{n} selected', { n: selected.length });
  return (
    <section className="av-card av-gallery" aria-label={t('Your images')}>
      <ul className="av-gallery__tiles" aria-label={t('Your images')}>
        {images.slice(0, shown).map((path, index) => (
          <Tile key={`${index}`} path={path} number={index + 1} selected={selected.includes(index + 1)} onToggle={toggle} onOpen={onOpen} />
        ))}
      </ul>
      {images.length > shown && (
        <button type="button" className="av-btn is-small" onClick={() => setShown(shown + PAGE)}>
          {t('Show more')}
        </button>
      )}
      {selected.length > 0 && (
        <div role="group" aria-label={count} className="av-gallery__bar">
          <div className="av-row is-wrapping">
            <b className="av-number">{count}</b>
            {ACTIONS.map(({ label, sentence }) => (
              <button
                key={label}
                type="button"
                className="av-btn is-small"
                onClick={() => {
                  onSend(galleryRequest(sentence, images, selected, added));
                  clear();
                }}
              >
                {t(label)}
              </button>
            ))}
            <button type="button" className="av-btn is-small is-ghost" onClick={clear}>
              {t('Clear')}
            </button>
          </div>
          {documents.length > 0 && (
            <fieldset className="av-gallery__documents">
              <legend className="av-label">{t('Also include')}</legend>
              {documents.map((path) => (
                <label key={path} className="av-check" title={path}>
                  <input type="checkbox" checked={added.includes(path)} onChange={() => setAdded(toggled(added, path))} />
                  <span dir="auto">{basename(path)}</span>
                </label>
              ))}
            </fieldset>
          )}
        </div>
      )}
    </section>
  );
}
