/** What a request is not: these tests only ever spare an answer, or confirm what the agent itself says it has done. */

const LONGEST = 400;

/** The person's words without what they paste or quote. */
const plainWords = (request: string): string =>
  request
    .replace(/```[\s\S]*?(?:```|$)|^\s*>.*$/gm, ' ')
    .replace(/["“„«「][^"“”„«»「」]*["”“»」]/g, ' ')
    // Arabic is written with or without its vowel signs.
    .replace(/[\u064b-\u0652]/g, '')
    .trim();

/** At the beginning of a clause. */
const ASKS_WHAT = new RegExp(
  `(?:^|[,.:;!?\\n،]\\s*)(?:(?:and|but|so|hey|hi|und|et|y|e)\\s+)?(?:${[
    "what(?:['’]?s)?|how(?:['’]?s)?|why|who|where|when|which|is|are|does|do (?:i|you|we|they|people)|did|should|can i|explain|tell|describe|suggest|recommend",
    'wa[sn]n?|wie|warum|wieso|wer|wo|welche\\p{L}*|ist|gibt es|kann (?:ich|man)|soll|erklär\\p{L}*|erzähl\\p{L}*',
    "qu['’]\\p{L}+|que|quoi|c quoi|comment|pourquoi|qui|où|quand|quel\\p{L}*|est-ce|explique\\p{L}*",
    'qué|cómo|como|por qu[eéê]|quién|dónde|donde|cuándo|cuál|qual|quem|onde|explica\\p{L}*|explique',
    'что|как|почему|зачем|кто|где|когда|как\\p{L}{2}|объясни\\p{L}*|ما|ماذا|كيف|لماذا|أين|متى|هل|اشرح',
  ].join('|')})(?![\\p{L}\\p{M}])|(?<!\\p{L})(?:nasıl|neden|niye|hangi)(?!\\p{L})|क्या|कैसे|क्यों|何|どう|なぜ|説明|뭐|무엇|어떻게|왜|설명|什么|怎么|为什么`,
  'iu',
);
const CAN_YOU =
  /^\W*(?:(?:can|could|would|will) (?:yo)?u|kannst|könntest|können sie|tu peux|peux|pouvez|pourr\p{L}+|puedes|podr[ií]as?|pode\p{L}*|можешь|можете|هل يمكن\p{L}*)(?!\p{L})/iu;

/** Somebody who asks to know something may hear of files that are nowhere: examples, or what a program would write. */
export function asksToKnow(request: string): boolean {
  const text = plainWords(request).slice(0, LONGEST);
  const polite = CAN_YOU.exec(text)?.[0];
  if (polite !== undefined) return ASKS_WHAT.test(text.slice(polite.length).trim());
  return /[?؟？]/.test(text) || ASKS_WHAT.test(text);
}

const MAKE =
  'make|do|create|build|write|draft|design|draw|prepare|produce|generate|(?:need|want)(?! to)|save|export|convert|turn|put|zip|fais|faire|crée|créer|rédige|prépare|mets|convertis|enregistre|veux|voudrais|besoin|mach|erstelle?|bau|schreib|gestalte|setze?|brauche?|möchte|wandle|konvertiere?|speichere?|haz|hazme|crea|créame|prepara|redacta|necesito|quiero|pon|convierte|guarda|faz|faça|crie|cria|escrev[ae]|preciso|quero|converta|converte|salve|сделай\\p{L}*|создай\\p{L}*|подготовь\\p{L}*|напиши\\p{L}*|сохрани(?:те)?|преобразуй(?:те)?|нужн[аоы]?|хочу|اصنع|اعمل|أنشئ|انشئ|صمم|اكتب|أريد|اريد|احتاج|أحتاج|حول|احفظ';
const FORMAT = 'pdf|docx|word|xlsx|excel|spreadsheet|pptx?|powerpoint|zip|html|png|jpe?g|hoja de c[aá]lculo|planilha|وورد|إكسل|ворд|эксель';
const THING =
  'presentation|slides|deck|website|web ?page|landing page|page|report|handout|posters?|flyers?|banners?|pictures?|graphics|file|video|film|script|präsentation|webseite|seite|bericht|tabelle|présentation|diaporama|site|page web|rapport|vidéo|affiche|tableau|presentación|diapositivas|página|informe|vídeo|apresentação|relatório|презентаци\\p{L}|сайт|отч[её]т|видео|график|таблиц\\p{L}|عرض|موقع|تقرير|فيديو|جدول|ملف';
const ABOUT =
  'about|that|from|of|for|with|on|the|this|these|my|how|über|dass|von|für|mit|de[mnr]|die|das|mein\\p{L}*|sur|de|du|pour|avec|dans|le|la|mon|ma|que|sobre|para|con|el|mi|com|что|из|о|для|عن|من|أن';
const AS = 'as|to|into|in|als|en|em|в|بصيغة|إلى|في';
const between = (stop: string, signs = '') => `(?:[\\s-]+(?!(?:${stop})(?![\\p{L}\\p{M}]))[\\p{L}\\p{N}][\\p{L}\\p{M}\\p{N}'’${signs}]*){0,12}?[\\s-]+`;
const TOPIC = 'that|dass|que|что|أن|how';
/**
 * "Make a short report", "put these into a nice PDF": the thing to make follows the order, or the format that it shall have.
 * What something is about, or is there already ("the PDF"), is neither.
 */
const ORDER = new RegExp(
  `(?<![\\p{L}\\p{M}]|(?<!you )to )(?:${MAKE})(?:${between(ABOUT)}(?:${FORMAT}|${THING})|${between(TOPIC, ',')}(?:${AS})\\s+(?:\\p{L}+\\s+){0,2}(?:${FORMAT}))(?![\\p{L}\\p{M}]|\\s+(?:outline|idea|name|text|title|code|summary|caption)s?\\b)|^zip\\s+(?:up|the|my|all|these)\\s`,
  'iu',
);
/** "..., as a PDF please": the last clause names nothing but the format. */
const LAST_CLAUSE = new RegExp(
  `(?:^|[,،;.]\\s*)(?:(?:${AS})\\s+(?:\\p{L}+\\s+)?)?(?:${FORMAT})(?:[\\s-]+(?:file|document|datei|please|bitte))*[^\\p{L}\\p{N}]*$`,
  'iu',
);
/** Where the verb comes last. */
const ORDER_LAST =
  /(?:pdf|word|excel|powerpoint|zip|präsentation|webseite|bericht|tabelle|sunum|rapor|web sitesi|sayfa\p{L}*|tablo\p{L}*|資料|ページ|サイト|動画|レポート|スライド|발표|보고서|페이지|영상|프레젠테이션|रिपोर्ट|पेज|वीडियो|प्रस्तुति)[^\n。.!?]{0,15}(?:machen|erstellen|umwandeln|hazırla|yap|oluştur|作っ|作成|にして|만들|작성|बना)/iu;
const FILE = /[\p{L}\p{N}_-]+\.[a-z][a-z0-9]{1,4}(?![\p{L}\p{N}])/giu;
const REFUSED =
  /[^,.;:!?\n،。]*(?:(?<!\p{L})(?:don['’]?t|not|no|without|instead of|never mind|forget|nicht|kein\p{L}*|ohne|pas|sans|sin|sem|não|не|без|لا|بدون)(?!\p{L})|ないで|말고|मत)[^,.;:!?\n،。]*/giu;

/** An order that nobody could take for anything else. */
export function ordersFile(request: string): boolean {
  const text = plainWords(request).slice(0, LONGEST).replace(FILE, 'it').replace(REFUSED, '');
  return !asksToKnow(request) && [ORDER, LAST_CLAUSE, ORDER_LAST].some((order) => order.test(text));
}
