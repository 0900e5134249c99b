/**
 * Tells files that a request wants made from files that it only speaks of: "save it as a PDF", but not "summarise this PDF".
 * Without a sign that something new is wanted nothing is expected: an agent sent back for no reason costs more than a gap.
 */
import type { Checklist } from './request';

const NAMES = {
  zip: /\bzip\b/gi,
  document: /\b(?:docx|word document|word file|pdf|downloadable document|document|report)\b/gi,
  spreadsheet: /\b(?:spreadsheet|xlsx|excel)\b/gi,
  website: /\b(?:website|landing page|web page|one-page site)\b/gi,
} as const;

const any = (...words: string[]) => words.join('|');

/** Beginnings of words for making something, in the languages of the window. */
const MAKES = new RegExp(
  [
    `(?<!\\p{L})(?:${any(
      'mak|creat|writ|build|generat|produc|prepar|draft|export|sav|deliver|compil|design|render|zip (?:it|them|up|the|all|every)|put|pack|bundl|give me|send me|i need|i want|i.d like',
      'fai[st]|faire|crée|génèr|génér|rédig|prépar|écri|enregistr|mets|erstell|mach|schreib|generier|speicher|bau|pack',
      'crea|haz|genera|escrib|guard|crie|faça|gere|escrev|salv|oluştur|hazırla|yap|yaz|kaydet',
      'созда|сдела|напиш|подготов|сохран|экспорт|أنشئ|انشئ|اكتب|اعمل|أعد|جهز|احفظ|صمم',
    )})`,
    'बना|लिख|तैयार|सहेज|作|書い|保存|만들|작성|저장',
  ].join('|'),
  'iu',
);

/** Directly before a name, with at most two words between. */
const before = (words: string) => new RegExp(`(?<!\\p{L})(?:${words})\\s+(?:(?!${words})[\\p{L}\\d-]+\\s+){0,2}$`, 'iu');
const ONE = any('an?', 'one', 'une?', 'eine?[mnr]?', 'uma?', 'una', 'bir');
const THERE = any(
  'this|that|these|those|attached|uploaded|existing|which|each|every|the|my|our|your|his|her|their',
  'ce|cet|cette|ces|le|la|les|mon|ma|du|dies\\p{L}*|der|die|das|den|dem|mein\\p{L}*',
  'el|los|del|este|esta|mi|deste|desta|meu|minha|bu|эт\\p{L}+|هذا|هذه|इस',
);
const IS_THERE = before(THERE);
const IS_NEW = before(ONE);
const IS_FORM = new RegExp(`(?<!\\p{L})(?:as|to|into|en|als|em|como|au format|im format|بصيغة|в)\\s+(?:(?:${ONE})\\s+)?(?:[\\p{L}\\d-]+\\s+)?$`, 'iu');
/** "I have a PDF", "open a ZIP". */
const IS_HELD = new RegExp(
  `(?<!\\p{L})(?:have|has|had|got|is|there.s|from|open|read|reads|unpack|unzip|extract|received|summari[sz]e|check|review)\\s+(?:me\\s+)?(?:(?:${ONE})\\s+)?(?:[\\p{L}\\d-]+\\s+)?$`,
  'iu',
);
const MADE_NOW =
  /(?<!\p{L})(?:make|create|write|build|generate|produce|prepare|draft|export|save|deliver|compile|design)\s+(?:me\s+|us\s+)?(?:the|my|our)\s+(?:[\p{L}\d-]+\s+){0,2}$/iu;
/** "Make the website faster" changes what is there. */
const CHANGED = /^\s+(?:a (?:bit|little) |much )?(?:\p{L}{2,}er|more|less|look|load|work|run|feel|sound|responsive|accessible)(?!\p{L})/iu;
/** Work on programs speaks of files that the program is to handle: "a button that exports to Excel", "the PDF import". */
const PROGRAM = /\b(?:script|function|program|app|tool|code|button|endpoint|command|component|method|class|feature)\b[^,;]*\b(?:that|which|to|for)\b/i;
const HANDLED =
  /^\s*(?:codes?|export|import|parser|parsing|viewer|upload|download|button|support|reader|library|generator|generation|converter|field|endpoint|files? format)s?\b/i;
const FILE_NAME = /[\p{L}\p{N}_()-]+\.$/u;
const ASKS = /\?\s*$|؟|？|^\s*(?:what|how|why|who|where|when|which|is|are|does|do|did)\b/i;

function wants(sentence: string, index: number, end: number): boolean {
  const lead = sentence.slice(0, index);
  if (PROGRAM.test(lead) || HANDLED.test(sentence.slice(end))) return false;
  const place = lead.replace(FILE_NAME, '');
  const makes = MAKES.test(sentence);
  if (ASKS.test(sentence) && !makes) return false;
  if (IS_HELD.test(place)) return false;
  if (IS_FORM.test(place)) return true;
  if (MADE_NOW.test(place)) return !CHANGED.test(sentence.slice(end));
  if (IS_THERE.test(place)) return false;
  if (place !== lead) return false;
  return IS_NEW.test(place) || makes || !place.trim();
}

const SENTENCES = /[^\n]+?(?:[.!?؟。？](?=\s|$)|\n|$)/g;

export function wanted(request: string, checklist: Checklist): Checklist {
  const sentences = request.slice(0, 8000).match(SENTENCES) ?? [];
  const isWanted = (names: RegExp) =>
    sentences.some((sentence) => [...sentence.matchAll(names)].some(({ 0: name, index }) => wants(sentence, index, index + name.length)));
  const onlyAsks = sentences.every((sentence) => ASKS.test(sentence) && !MAKES.test(sentence));
  return {
    ...checklist,
    zip: checklist.zip && isWanted(NAMES.zip),
    document: checklist.document && isWanted(NAMES.document),
    spreadsheet: checklist.spreadsheet && isWanted(NAMES.spreadsheet),
    website: checklist.website && isWanted(NAMES.website),
    images: onlyAsks ? 0 : checklist.images,
  };
}
