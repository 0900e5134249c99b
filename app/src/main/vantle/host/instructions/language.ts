/** The language a person writes in, as far as their message shows it. */

const ARABIC = /[\u0600-\u06FF\u0750-\u077F\u08A0-\u08FF]/g;
const FRENCH_LETTER = /[àâçéèêëîïôûùüÿœ]/i;
const FRENCH_WORD = /(?<!\p{L})(?:le|la|les|des|une|est|pour|avec|je|vous|nous)(?!\p{L})/iu;

export function personLanguage(message: string): string | null {
  const text = message.replace(/https?:\/\/\S+/gi, ' ').replace(/`[^`]*`/g, ' ');
  const letters = text.match(/\p{L}/gu)?.length ?? 0;
  if (letters < 3) return null;
  const arabic = text.match(ARABIC)?.filter((char) => /\p{L}/u.test(char)).length ?? 0;
  if (arabic > letters * 0.3) return 'Arabic';
  return FRENCH_LETTER.test(text) && FRENCH_WORD.test(text) ? 'French' : null;
}

const SHORT = 20;

/** The language to answer in. Without a sign of another one the chat keeps its own, until a longer message shows nothing of it. */
export function chatLanguage(before: string | undefined, message: string): string | undefined {
  const shown = personLanguage(message);
  if (shown || !before || message.trim().length <= SHORT) return shown ?? before;
  const signs = before === 'Arabic' ? [/\p{Script=Arabic}/u] : [FRENCH_LETTER, FRENCH_WORD];
  return signs.some((sign) => sign.test(message)) ? before : undefined;
}

export function languageLine(language: string | null | undefined): string {
  if (!language) return '';
  const arabic = language === 'Arabic' ? ' Arabic means Modern Standard Arabic unless the person writes in a dialect.' : '';
  return (
    `The person writes in ${language}. Write every progress note, plan item, question and the final answer in ${language}, ` +
    `even when notes from the app or tool output are in English. Code, file names, commands and quoted sources stay as they are.${arabic}`
  );
}
