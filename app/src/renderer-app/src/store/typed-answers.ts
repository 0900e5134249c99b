/**
 * A card can be answered by typing. Only words that can mean nothing else count: with anything more in the text,
 * it is a message, or, after a "no", the reason for the refusal.
 */

export type TypedDecision = { kind: 'yes' } | { kind: 'no'; message?: string } | { kind: 'search' } | null;

const LONGEST_ANSWER = 160;

const phrases = (list: string) => new Set(list.split(',').map((phrase) => phrase.trim()));

const YES = phrases(`yes, yeah, yep, yup, ok, okay, sure, go, go ahead, do it, please, please do, confirm, confirmed, approve, approved,
  نعم, ايوه, أيوه, إيه, ايه, اي, أجل, تمام, موافق, يلا, طيب, واخا, oui, ouais, d'accord, vas-y, vasy, wah`);
const NO = phrases("no, nope, cancel, stop, don't, لا, لأ, كلا, إلغاء, الغاء, non, annule");
const POLITE = phrases("please, thanks, thank you, merci, s'il te plaît, s'il vous plaît, svp, شكرا, من فضلك, لو سمحت");
const GENERATE = phrases('generate, create, draw, ai, make it, make them, make one, génère, générer, crée, ولد, أنشئ, انشئ, ارسم, صمم, بالذكاء');
const SEARCH = phrases('search, find, stock, real photo, licensed, cherche, photo libre, ابحث, جيب, حقيقية, قلب');
/** Words that an answer about the picture may hold beside its choice. */
const ABOUT_PICTURE = phrases(`a, an, the, one, it, them, this, for, with, from, in, of, me, us, real, photo, photos, image, images, picture, pictures, library,
  une, un, la, le, les, pour, moi, avec, libre, عن, لي, من, صورة, صور, الصورة`);

const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .replaceAll('’', "'")
    .match(/[\p{L}\p{M}\p{N}]+(?:['-][\p{L}\p{M}\p{N}]+)*/gu) ?? [];

const LONGEST_PHRASE = 4;

/** The phrases that a text is made of, the longest first; null when it holds any other word. */
function readAs(words: string[], known: Set<string>[]): string[] | null {
  const found: string[] = [];
  for (let at = 0; at < words.length; ) {
    let length = Math.min(LONGEST_PHRASE, words.length - at);
    while (length > 0 && !known.some((set) => set.has(words.slice(at, at + length).join(' ')))) length--;
    if (length === 0) return null;
    found.push(words.slice(at, at + length).join(' '));
    at += length;
  }
  return found;
}

const includesAny = (found: string[] | null, set: Set<string>) => found?.some((phrase) => set.has(phrase)) ?? false;

/** What a typed text decides about the one approval card on screen; null when it is a message. */
export function typedDecision(text: string, aboutPicture = false): TypedDecision {
  const trimmed = text.trim();
  const words = wordsOf(trimmed);
  if (words.length === 0 || trimmed.length > LONGEST_ANSWER) return null;
  const refuses = NO.has(words[0]!);
  if (aboutPicture) {
    const choice = readAs(refuses ? words.slice(1) : words, [YES, POLITE, GENERATE, SEARCH, ABOUT_PICTURE]);
    if (includesAny(choice, SEARCH) && !includesAny(choice, GENERATE)) return { kind: 'search' };
    if (!refuses && (includesAny(choice, GENERATE) || includesAny(choice, YES))) return { kind: 'yes' };
  }
  if (refuses) return readAs(words, [NO, POLITE]) ? { kind: 'no' } : { kind: 'no', message: trimmed };
  return includesAny(readAs(words, [YES, POLITE]), YES) ? { kind: 'yes' } : null;
}
