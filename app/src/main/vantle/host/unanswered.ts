/** What a question is answered with when nobody does: only what the agent advised, and nothing that can't be undone. */
import type { Question, QuestionItem } from '@agent-vantle/contract';

/** Beginnings of words, in the languages of the window, for destroying, sending, publishing and paying. */
const FINAL_WORDS = [
  'delet|remov|eras(?:e|ing)|wipe|destroy|discard|overwrit|purg(?:e|ing)|uninstall|permanent|irreversibl|for good|drop (?:the )?(?:table|database)',
  'send(?!er)|e-?mail (?:it|them|this)|publish|post (?:it|this|now|to|on)|submit|deploy|transfer|pay(?!load)|purchas|buy(?!er)|charge',
  'l(?:ö|oe)sch|entfern(?!ung)|(?:ü|ue)berschreib|verwerf|vernicht|endg(?:ü|ue)ltig|(?:ab|ver)?send(?:en|e)|(?:ab|ver)?schick|ver(?:ö|oe)ffentlich|kauf|bezahl|bestell',
  'supprim|effac|(?:é|e)cras|d(?:é|e)finitiv|envoy|publi(?:er|ez|é)|achet|pay(?:er|ez)',
  'elimin|borr(?:ar|e)|sobr(?:e|es)cr|envi(?:ar|e|o)|public(?:ar|o)|compr(?:ar|e)|pag(?:ar|ue|o)|exclu(?:ir|a)|apag(?:ar|ue)',
  'sil(?:in|me|ey|el|sin)|kald(?:ı|i)r|g(?:ö|o)nder|yay(?:ı|i)nla|sat(?:ı|i)n al|(?:ö|o)de(?:me|yin|nsin)',
  'удал|стер|перезапис|навсегда|отправ|опублик|купить|оплат',
  'हटा|मिटा|भेज|प्रकाशित|ख़रीद|खरीद|भुगतान',
].join('|');
/** Where words aren't set apart, or begin with an article. */
const FINAL_PARTS = 'حذف|مسح|إزالة|إرسال|ارسال|أرسل|نشر|شراء|دفع|削除|消去|上書き|破棄|送信|送る|公開|投稿|購入|支払|삭제|덮어|전송|보내|게시|구매|결제';
const FINAL = new RegExp(`(?<![\\p{L}\\p{M}])(?:${FINAL_WORDS})|${FINAL_PARTS}`, 'iu');

/** An answer that leaves things as they are. */
const LEAVES =
  /^(?:no|not|don['’]t|keep|leave|nein|nicht|behalten|non|ne pas|garder|conserv|não|manter|mantener|hayır|нет|не|оставить|لا|احتفظ|नहीं|いいえ|しない|残|아니|유지)(?![\p{L}\p{M}])|^(?:いいえ|しない|残|아니|유지)/iu;

function adviceOn({ question, header, options }: QuestionItem): string | null {
  const advised = options.find(({ recommended }) => recommended);
  if (!advised) return null;
  const { label, description } = advised;
  const isFinal = !LEAVES.test(label) && [question, header, label, description].some((text) => text && FINAL.test(text));
  return isFinal ? null : label;
}

/** The answers for all questions of a card; null when one of them is the person's alone. */
export function adviceFor({ questions }: Question): string[][] | null {
  const answers = questions.flatMap((item) => adviceOn(item) ?? []);
  return answers.length && answers.length === questions.length ? answers.map((label) => [label]) : null;
}
