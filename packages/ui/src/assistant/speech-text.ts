/** An answer as it is spoken: no code, no markup, with the language its words seem to be in. */

const LONGEST = 8000;
const FRENCH_SHARE = 0.15;
const FRENCH_WORDS = new Set("le la les des une est pour dans avec vous nous pas qui que sur mais c'est ce du au aux et je tu il elle".split(' '));

export type SpokenLanguage = 'ar' | 'fr-FR' | 'en-US';

function languageOf(text: string): SpokenLanguage {
  // One character of this range settles it, before any word is counted.
  if (/[\u0600-\u06ff]/.test(text)) return 'ar';
  const words = text.toLowerCase().match(/[a-zàâçéèêëîïôûùüÿœ']+/g) ?? [];
  const french = words.filter((word) => FRENCH_WORDS.has(word) || /[àâçéèêëîïôûùüÿœ]/.test(word)).length;
  // More than the share is needed: of 20 words, 3 French ones still give English and 4 give
  // French. Without words it is 0 > 0, so English.
  return french > words.length * FRENCH_SHARE ? 'fr-FR' : 'en-US';
}

export function speechText(text: string): { text: string; lang: SpokenLanguage } {
  // Fenced blocks go first, while their backticks still mark them; the cut comes last and counts
  // only what is spoken.
  const spoken = text
    .replace(/```[\s\S]*?(?:```|$)/g, ' ')
    .replace(/!?\[([^[\]\n]*)\]\([^()\s]*(?:\([^()\s]*\)[^()\s]*)*(?:\s+"[^"]*")?\)/g, '$1')
    .replace(/[#*_`>|~]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, LONGEST);
  return { text: spoken, lang: languageOf(spoken) };
}
