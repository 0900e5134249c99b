/** The tools as the agent sees them: names, what they are for, and what they take. */
import type { ToolOf } from '@agent-vantle/contract/agent-tools';
import { EDIT_SCHEMA, OUTLINE_PROPERTIES } from '../deck/schemas';
import { THEME_NAMES } from '../deck/themes';

/**
 * Tells the agent which document tools exist and what each takes. Small helpers return plain JSON
 * Schema objects; the parts that several tools share are built from them once and then placed or
 * spread into the entries of one list. Two name lists come from that list by its read-only flag,
 * and the thread code uses one of them to choose where a call runs. It is all built once while the
 * module loads, so a shared part must stand above the entries that use it. Nothing here checks or
 * runs a call.
 */
export interface Tool {
  name: ToolOf<'documents'>;
  description: string;
  /**
   * Typed as a bare object, so the compiler doesn't notice a misspelt schema keyword; the helpers
   * below keep the usual shapes right.
   */
  inputSchema: object;
  /**
   * Does more than inform: createToolThread sends a read-only tool to the reading thread, with 60
   * seconds by default instead of 480, and doesn't let it wait for writes. A tool that changes
   * files must have false here, or it could run beside another write.
   */
  readOnly: boolean;
}

/**
 * These four objects are shared by reference across many schemas. Changing one in place would
 * change every schema that holds it, so variants are made by spreading, as in { ...integer,
 * minimum: 1 }.
 */
const string = { type: 'string' };
const integer = { type: 'integer' };
const boolean = { type: 'boolean' };
const number = { type: 'number' };
/**
 * Copies the schema before it adds the description, so the shared object stays as it was. With {
 * ...integer, minimum: 1 } and 'How many units.' it gives { type: 'integer', minimum: 1,
 * description: 'How many units.' }. The description is set last and replaces one that the schema
 * already had.
 */
const told = (description: string, schema: object = string) => ({ ...schema, description });
/**
 * An empty items object, as in array({}), accepts elements of every type.
 */
const array = (items: object) => ({ type: 'array', items });
/**
 * Without a list of required names the key is left out altogether, since spreading undefined adds
 * nothing. Additional properties aren't forbidden, so a schema built here lets unknown keys pass.
 */
const object = (properties: object, required?: string[]) => ({ type: 'object', properties, ...(required && { required }) });
/**
 * Puts the fields of all operations into one flat object in which op alone is required. The schema
 * therefore can't tell which fields an operation needs: { op: 'setCell' } with nothing else
 * satisfies it in document_edit. That is told in the tool's description, so a new operation has to
 * be added in both places.
 */
const operations = (names: string[], fields: object) => array(object({ op: { type: 'string', enum: names }, ...fields }, ['op']));

/**
 * For the tools that need no wording of their own. Tools with a special file, such as the
 * archives, describe their path themselves, and an image's path inside a block is a plain string.
 */
const path = told('File path, relative to the project folder or absolute inside it.');
/**
 * Spread into the three edit tools, which list neither field as required: an edit that names no
 * target is described as making a copy. presentation_update has an output field of its own because
 * its default is the reverse, replacing the deck.
 */
const saving = {
  output: told('Where to save the edited copy. Default: "<name>-edited.<ext>" beside the original, which stays untouched.'),
  overwrite: told('Save over the original. Only when the person asked for that.', boolean),
};
/**
 * Type is the one required field, and the schema ties no other field to it: { type: 'heading' }
 * without a text satisfies it. document_edit doesn't repeat this schema but takes loose objects
 * and refers to document_create.
 */
const block = told(
  'One block: {type:"heading",level,text} | {type:"paragraph",text} | {type:"list",items,ordered} | {type:"table",rows,header} | {type:"image",path,width,caption} | {type:"code",text} | {type:"pagebreak"}. Text may use **bold** and *italic*.',
  object(
    {
      type: { type: 'string', enum: ['heading', 'paragraph', 'list', 'table', 'image', 'code', 'pagebreak', 'ledger'] },
      text: string,
      level: { type: 'integer', minimum: 1, maximum: 6 },
      items: array(string),
      ordered: boolean,
      rows: array(array({})),
      header: told('First row is a header (default true).', boolean),
      path: string,
      width: told('Image width in pixels.', number),
      caption: string,
    },
    ['type'],
  ),
);
/**
 * The inner schema accepts any value, so the forms of a cell are told in words alone. cellValue in
 * sheets.ts is what reads such forms; a new one needs a change there and in this text. Creating
 * and editing spreadsheets share it.
 */
const cells = told('Rows of cells. A cell is a string, number, boolean, null, "=FORMULA", {formula:"SUM(A1:A3)"} or {date:"2026-01-31"}.', array(array({})));
/**
 * Spread last into the operations of document_edit and presentation_edit, so its fields lie beside
 * theirs. A field of the same name in one of those operations would be replaced without an error.
 */
const chartData = {
  chart: told('Which chart, as document_read numbers them. Default 1.', integer),
  labels: array({ type: ['string', 'number'] }),
  series: told(
    'New data for the series of these names; without names, in the order of the chart.',
    array(object({ name: string, values: array({ type: ['number', 'null'] }) })),
  ),
};
/**
 * The property names are those that SheetSpec in sheets.ts reads. They must change together: there
 * each field is of unknown type, so a name that no longer fits would simply count as not given.
 */
const sheet = object(
  {
    name: string,
    rows: cells,
    header: told('Bold and freeze the first row (default true).', boolean),
    columnWidths: told('Widths in characters, from column A. Default: fitted to the content.', array(number)),
    numberFormats: told('Excel number formats by column or range, e.g. {"B":"#,##0.00","C2:C20":"0%","D":"yyyy-mm-dd"}.', {
      type: 'object',
      additionalProperties: string,
    }),
    rtl: told('Right-to-left sheet. Default: detected from the text.', boolean),
  },
  ['rows'],
);

/**
 * The descriptions refer to other tools by name: document_edit relies on the addresses that
 * document_read prints, and presentation_edit and presentation_update point to each other. Whoever
 * renames a tool must search these texts too, because the compiler checks the name field but not
 * the prose.
 */
export const TOOLS: Tool[] = [
  {
    name: 'document_read',
    readOnly: true,
    description:
      'Read the text and structure of a PDF, Word (.docx/.doc), Excel (.xlsx/.xls), CSV or PowerPoint (.pptx) file in the project or attached by the person. Big files come in parts, counted in PDF pages, rows, slides or characters; the reply says how to continue. Sheets show values and formulas. Each block of a Word document begins with its [address] for document_edit. ⟦ ⟧ marks what stands beside the text: comments, tracked changes, notes, links, form fields.',
    inputSchema: object(
      {
        path: string,
        from: told('First unit to show, from 1.', { ...integer, minimum: 1 }),
        count: told('How many units.', { ...integer, minimum: 1 }),
        sheet: told('Default: the first sheet.'),
      },
      ['path'],
    ),
  },
  {
    name: 'document_create',
    readOnly: false,
    description:
      'Create a Word (.docx) or PDF (.pdf) document from blocks or Markdown: headings, paragraphs, bullet and numbered lists, tables, images, page breaks. Arabic is written right-to-left automatically (set rtl to force it); the PDF embeds an Arabic-capable font. Use this instead of writing a script.',
    inputSchema: object(
      {
        path,
        title: told('Document title, shown at the top.'),
        markdown: told('The content as Markdown (use <!-- pagebreak --> for page breaks). Alternative to blocks.'),
        blocks: array(block),
        rtl: told('Force right-to-left (true) or left-to-right (false). Default: detected per paragraph.', boolean),
      },
      ['path'],
    ),
  },
  {
    name: 'spreadsheet_create',
    readOnly: false,
    description:
      'Create an Excel workbook (.xlsx) with one or more sheets -- values, formulas, number formats, column widths, frozen header -- or a CSV/TSV file (first sheet only, UTF-8 that Excel opens correctly). Formulas are calculated when the file is opened.',
    inputSchema: object({ path, sheets: array(sheet) }, ['path', 'sheets']),
  },
  {
    name: 'presentation_create',
    readOnly: false,
    description:
      'Design a presentation from an outline and save it as an editable PowerPoint (.pptx) with a matching PDF beside it. You give the content (titles that state the takeaway, short points, real numbers, image wishes, speaker notes); the tool chooses the layout for each slide (title, agenda, section, cards, two columns, comparison, picture, full-bleed picture, big numbers, timeline, process, quote, chart, table, closing), the theme and the type sizes, draws native charts and shapes, finds licensed photos for image.query, splits text that would not fit, and checks every slide for overflow, overlap, empty slides and contrast. Arabic decks are right to left. It answers with pictures of the slides: look at them. Never write code, scripts, HTML or markup for slides, and never paste the outline into the chat: the app shows the finished deck as a card with previews.',
    inputSchema: object({ path: told('Where to save the .pptx, e.g. "pitch.pptx". The PDF is saved beside it.'), ...OUTLINE_PROPERTIES }, ['path', 'slides']),
  },
  {
    name: 'presentation_update',
    readOnly: false,
    description:
      'Change a deck made by presentation_create: a different theme ("dark" or "light" picks one), or edits by slide number, such as turning slide 3 into a chart or adding a slide. What people have changed in the file since stays: then only the slides that you name change. Use this, not a new deck, when the person asks to change one. For a .pptx made elsewhere use presentation_edit.',
    inputSchema: object(
      {
        path,
        output: told('Save the new version here instead of replacing the deck.'),
        theme: told(`dark, light, a brand file (.json), the name of a design style, or one of: ${THEME_NAMES.join(', ')}.`),
        direction: { type: 'string', enum: ['auto', 'rtl', 'ltr'] },
        title: string,
        edits: EDIT_SCHEMA,
      },
      ['path'],
    ),
  },
  {
    name: 'document_edit',
    readOnly: false,
    description:
      "Edit an existing Word document (.docx), keeping everything else in it: replaceText {find, replace, at?: address of the only block to change}; append {blocks|markdown}; insert {after|before: address or text of a block, blocks|markdown}; deleteParagraph {find: address or text}; setCell {table: address, row, column, text}, where the row after the last one is added. A text must fit one place only, else use the [address] from document_read; setChart {chart, labels?, series:[{name?, values}]} for the data of a native chart. It can't answer or resolve comments: change the text that they are about, and give the answers in the chat. Writes an edited copy unless overwrite is true.",
    inputSchema: object(
      {
        path,
        ...saving,
        operations: operations(['replaceText', 'append', 'insert', 'deleteParagraph', 'setCell', 'setChart'], {
          find: string,
          replace: string,
          at: string,
          after: string,
          before: string,
          markdown: string,
          table: string,
          row: integer,
          column: integer,
          text: string,
          blocks: told('As in document_create.', array({ type: 'object' })),
          ...chartData,
        }),
      },
      ['path', 'operations'],
    ),
  },
  {
    name: 'spreadsheet_edit',
    readOnly: false,
    description:
      'Edit an existing Excel workbook (.xlsx): set {sheet, cell, value} or {sheet, cells:{"A1":v}}; appendRows/insertRows {sheet, at, rows}; deleteRows {sheet, at, count}; addSheet {name, rows}; deleteSheet/renameSheet {name, to}; setColumnWidth {column, width}; setNumberFormat {range, format}. Values keep formulas ("=SUM(B2:B9)"). Add rows of a list with appendRows or insertRows, not set: formulas, names, validations and pivot tables that cover the list then cover them, too. It makes no charts, colours or columns in between: tell the person how to do those in their spreadsheet program. Writes an edited copy unless overwrite is true.',
    inputSchema: object(
      {
        path,
        ...saving,
        operations: operations(
          ['set', 'appendRows', 'insertRows', 'deleteRows', 'addSheet', 'deleteSheet', 'renameSheet', 'setColumnWidth', 'setNumberFormat'],
          {
            sheet: string,
            cell: string,
            value: {},
            cells: { type: 'object' },
            rows: cells,
            at: integer,
            count: integer,
            name: string,
            to: string,
            column: {},
            width: number,
            range: string,
            format: string,
          },
        ),
      },
      ['path', 'operations'],
    ),
  },
  {
    name: 'presentation_edit',
    readOnly: false,
    description:
      'Edit an existing PowerPoint deck (.pptx). One made by presentation_create is better changed with presentation_update, which also renews its PDF. replaceText {find, replace, slide?}; setCell {slide, table, row, column, text}; setChart {slide, chart, labels?, series:[{name?, values}]} for the data of a native chart; addSlide {after, title, bullets|text}; deleteSlide {slide}; moveSlide {from, to}. Slides are numbered from 1 as they are shown. Writes an edited copy unless overwrite is true.',
    inputSchema: object(
      {
        path,
        ...saving,
        operations: operations(['replaceText', 'setCell', 'setChart', 'addSlide', 'deleteSlide', 'moveSlide'], {
          find: string,
          replace: string,
          slide: integer,
          after: integer,
          title: string,
          bullets: array(string),
          text: string,
          from: integer,
          to: integer,
          table: integer,
          row: integer,
          column: integer,
          ...chartData,
        }),
      },
      ['path', 'operations'],
    ),
  },
  {
    name: 'archive_create',
    readOnly: false,
    description: 'Zip files and folders from the project into a .zip archive (symbolic links are skipped).',
    inputSchema: object({ path: told('The .zip file to create.'), sources: told('Files and folders to include.', array(string)) }, ['path', 'sources']),
  },
  {
    name: 'archive_extract',
    readOnly: false,
    description:
      'Unzip a .zip archive into a folder inside the project. Entries that would land outside the folder are refused, and nothing existing is replaced unless overwrite is true.',
    inputSchema: object(
      {
        path: told('The .zip archive.'),
        destination: told('Folder to extract into. Default: a folder named after the archive, beside it.'),
        overwrite: boolean,
      },
      ['path'],
    ),
  },
];

/**
 * Widened to strings so that includes accepts whatever name a call brings; with the narrower type
 * the compiler would refuse an arbitrary string. A name that isn't in it, even an unknown one,
 * goes to the writing thread. With the flags above it holds document_read alone.
 */
export const READ_ONLY: readonly string[] = TOOLS.filter((tool) => tool.readOnly).map(({ name }) => name);
/**
 * The exact complement of the list before, so each tool is in one of the two and a new tool lands
 * in the right one by its flag. Here the names keep their narrow type.
 */
export const WRITES = TOOLS.filter((tool) => !tool.readOnly).map(({ name }) => name);
