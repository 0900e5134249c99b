/** What the agent is told about an outline: the JSON schemas of the presentation tools. */
import { ICONS } from './icons';
import { CHART_TYPES, INTENTS } from './outline';
import { THEME_NAMES, THEMES } from './themes';

/**
 * Describes outlines and their changes as plain JSON schema objects, put together once when the
 * module loads. A few small builders wrap shared pieces, and the slide schema is nested in the
 * outline's properties. The intents, chart types, icons and themes come from the modules that
 * define them, so a new one appears here without a change.
 */
const text = { type: 'string' };
const texts = { type: 'array', items: text };
/**
 * Sets no `required`, so every field of an object built this way may be left out.
 */
const object = (properties: object) => ({ type: 'object', properties });
const array = (items: object) => ({ type: 'array', items });
/**
 * Copies the schema before describing it, which keeps the shared `text` and `texts` free of
 * descriptions. Without a schema the field is a string.
 */
const told = (description: string, schema: object = text) => ({ ...schema, description });

/**
 * The limits given in words, such as exactly two columns or up to 4 stats, aren't enforced by the
 * schema: no field here sets a count.
 */
export const SLIDE_SCHEMA = object({
  intent: { type: 'string', enum: INTENTS, description: 'Optional. The layout is chosen from the content when omitted.' },
  title: told('The slide headline: a takeaway, not a topic label.'),
  subtitle: text,
  points: told('Key points, short. "Heading: detail" makes a bold lead-in; 2 to 4 such points become cards.', texts),
  columns: told('Exactly two, for two_column or comparison.', array(object({ heading: text, points: texts }))),
  stats: told('Big numbers (kpi), up to 4 per slide: {value:"24%", label:"Revenue growth"}.', array(object({ value: text, label: text, detail: text }))),
  steps: told('Process steps, or timeline milestones when they have dates.', array(object({ title: text, detail: text, date: text }))),
  quote: object({ text, by: text }),
  chart: told(
    'Real numbers only; drawn as a native, editable chart.',
    object({
      type: { type: 'string', enum: CHART_TYPES },
      labels: texts,
      series: array(object({ name: text, values: told('null for a gap.', array({ type: ['number', 'null'] })) })),
      unit: text,
      source: told('Where the numbers come from, with the word for it in the language of the deck: "Quelle: Destatis".'),
    }),
  ),
  table: object({ columns: texts, rows: array(texts) }),
  image: object({
    query: told('What a photo should show; a licensed photo is found for it.'),
    url: told('An image URL returned by media_pick or media_generate.'),
    path: told('A picture of the project: PNG, JPEG or SVG.'),
    whole: told('Nothing of it may be cropped: a logo, drawing or screenshot. Always so for SVG and cut-out pictures.', { type: 'boolean' }),
    alt: text,
  }),
  icon: { type: 'string', enum: Object.keys(ICONS) },
  notes: told('Speaker notes: what to say on this slide, 2 to 4 sentences.'),
});

/**
 * A bare map of properties without the object around it, so whoever uses it has to supply the type
 * and any required fields.
 */
export const OUTLINE_PROPERTIES = {
  title: text,
  subtitle: text,
  author: text,
  date: text,
  theme: told(
    `A brand file ("brands/acme.json") gives the deck its colours, typefaces and logo; the name of a design style its colours and typefaces. Else one of: auto (from the topic); ${THEME_NAMES.map((name) => `${name}: ${THEMES[name].mood}`).join('; ')}.`,
  ),
  direction: { type: 'string', enum: ['auto', 'rtl', 'ltr'], description: 'auto: right to left when the text is Arabic.' },
  slides: array(SLIDE_SCHEMA),
};

/**
 * Only `slide` is required, as the other fields depend on the action: `to` belongs to "move", and
 * "delete" needs no content. `content` is left an open object and refers to the slide fields in
 * words instead of repeating their schema.
 */
export const EDIT_SCHEMA = {
  type: 'array',
  description:
    'Changes by slide number, as the slides are shown (from 1): {slide, action:"update", content:{intent:"chart", chart:{...}}} changes fields; "replace" swaps the whole slide; "insert_after" adds content after slide (0 for the start); "delete"; "move" with to.',
  items: {
    type: 'object',
    properties: {
      slide: { type: 'integer' },
      action: { type: 'string', enum: ['update', 'replace', 'insert_after', 'delete', 'move'] },
      content: told('Fields of a slide, as in presentation_create.', { type: 'object' }),
      to: { type: 'integer' },
    },
    required: ['slide'],
  },
};
