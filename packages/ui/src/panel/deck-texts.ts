import { fillPlaceholders } from '../strings';

/** The English texts of the deck card and its slideshow: the keys that `t` is given. */
type DeckText =
  | '{title}, slideshow'
  | 'Slide {n} of {total}'
  | 'Close'
  | 'Previous'
  | 'Next'
  | 'Presentation'
  | 'Designing slide {n} of {total}'
  | 'Designing the presentation'
  | 'The presentation could not be made. The assistant will say what went wrong.'
  | '{n} slides, PowerPoint and PDF'
  | 'Loading the slides'
  | 'Slides'
  | 'Open slide {n}'
  | '+{n} more'
  | 'Preview'
  | 'Download PowerPoint'
  | 'Download PDF'
  | 'Open';

export type DeckTranslate = (text: DeckText, values?: Record<string, string | number>) => string;

export const inEnglish: DeckTranslate = fillPlaceholders;
