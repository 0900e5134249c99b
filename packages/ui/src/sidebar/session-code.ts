/** The short code by which support finds a chat: base 32 without the letters that look like digits. */
export const SESSION_CODE_ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

export function sessionCode(chatId: string): string {
  // 32-bit FNV-1a over the id's code units.
  let hash = 2_166_136_261;
  for (let index = 0; index < chatId.length; index++) hash = Math.imul(hash ^ chatId.charCodeAt(index), 16_777_619);
  const digits = Array.from({ length: 6 }, (_, place) => SESSION_CODE_ALPHABET[(hash >>> (5 * (5 - place))) & 31]);
  return `AV-${digits.join('')}`;
}
