/** What a request is not: these tests only ever spare an answer, or confirm what the agent itself says it has done. */

const LONGEST = 400;

/** The person's words without what they paste or quote. */
const plainWords = (request: string): string =>
  request
    .replace(/```[\s\S]*?(?:```|$)|^\s*>.*$/gm, ' ')
    .replace(/["“„«「][^"“”„«»「」]*["”“»」]/g, ' ')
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
  'make|create|build|write|design|prepare|produce|generate|need|want|do|save|export|convert|turn|fais|faire|crée|créer|fabrique|prépare|veux|voudrais|besoin|mach|erstelle?|bau|schreib|gestalte|brauche?|will|möchte|haz|hazme|crea|créame|prepara|necesito|quiero|faz|faça|crie|preciso|quero|сделай\\p{L}*|создай\\p{L}*|подготовь\\p{L}*|нужн[аоы]?|хочу|اصنع|اعمل|أنشئ|انشئ|صمم|اكتب|أريد|اريد|احتاج|أحتاج';
const FORM =
  'pdf|docx|word|xlsx|excel|spreadsheet|pptx?|powerpoint|presentation|slides|deck|zip|website|web ?page|landing page|page|report|poster|flyer|video|film|präsentation|webseite|seite|bericht|tabelle|présentation|site|page web|rapport|vidéo|affiche|tableau|presentación|página|informe|hoja|vídeo|apresentação|relatório|planilha|презентаци\\p{L}|сайт|отч[её]т|видео|таблиц\\p{L}|عرض|موقع|تقرير|فيديو|جدول|ملف';
/** "Make a short report", "mach mir ein PDF": the form comes straight after the order, not as what something is about. */
const ORDER = new RegExp(
  `^(?:[^\\n.!?]{0,40}(?<!\\p{L}))?(?:${MAKE})[\\s-]+(?:(?!(?:${'about|that|to|from|of|for|with|in|on|the|this|my|über|aus|von|für|mit|sur|de|du|pour|avec|dans|sobre|para|con|из|о|для|عن|من'})\\s)[\\p{L}\\p{N}'’-]+\\s+){0,4}(?:${FORM})(?!\\p{L}|\\s+(?:script|outline|idea|text|title|code|summary|caption)s?\\b)`,
  'iu',
);
/** Where the verb comes last. */
const ORDER_LAST =
  /(?:pdf|word|excel|powerpoint|zip|sunum|rapor|web sitesi|sayfa\p{L}*|tablo\p{L}*|資料|ページ|サイト|動画|レポート|スライド|발표|보고서|페이지|영상|프레젠테이션|रिपोर्ट|पेज|वीडियो|प्रस्तुति)[^\n。.!?]{0,15}(?:hazırla|yap|oluştur|作っ|作成|にして|만들|작성|बना)/iu;
const REFUSED =
  /(?<!\p{L})(?:don['’]?t|not|no|without|instead of|never mind|forget|nicht|kein\p{L}*|ohne|pas|sans|sin|sem|não|не|без|لا|بدون)(?!\p{L})|ないで|말고|मत/iu;

/** An order that nobody could take for anything else. */
export function ordersFile(request: string): boolean {
  const text = plainWords(request).slice(0, LONGEST);
  return !REFUSED.test(text) && !asksToKnow(request) && (ORDER.test(text) || ORDER_LAST.test(text));
}
