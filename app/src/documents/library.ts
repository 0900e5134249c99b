/** Everything the tools can do with documents. Loading it takes a moment, so it is loaded with the first call. */
import { createZip, extractZip } from './archives';
import { deckTools } from './deck/tools';
import { editPptx } from './edit/slides';
import { editDocx } from './edit/word';
import { editXlsx } from './edit/workbook';
import { createPdf } from './pdf';
import { readDocument } from './read';
import { createCsv, createXlsx } from './sheets';
import { createPptx } from './simple-slides';
import { createDocx } from './word';

export const library = {
  read: { readDocument },
  create: { createDocx, createPptx, createXlsx, createCsv },
  pdf: { createPdf },
  edit: { editDocx, editXlsx, editPptx },
  archive: { createZip, extractZip },
  slides: deckTools,
};
