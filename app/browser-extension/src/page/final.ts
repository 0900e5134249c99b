/** Which presses may send, buy, book or delete something: the person is asked before them. */
import { nameOf } from './elements';
import { isSecret } from './private';

/** In the languages of the application. Whole words, except where a language writes without gaps. */
const WORDS = [
  'buy|pay|purchase|(?:place|complete|submit|confirm|pre-?)[ -]?order|order now|book|reserve|rent|bid|donate|subscribe|unsubscribe|transfer|withdraw',
  'send|submit|post|publish|tweet|sign(?![ -](?:in|out)\\b)|confirm|accept offer|register|sign up|delete|remove|erase|discard|cancel (?!search)\\S+|close account|deactivate',
  'acheter|payer|commander|réserver|envoyer|publier|signer|confirmer|valider|supprimer|effacer|résilier|virer|s.inscrire',
  'comprar|pagar|pedir|reservar|enviar|publicar|firmar|confirmar|eliminar|borrar|suscribirse|transferir|assinar|excluir|apagar',
  'kaufen|bezahlen|zahlen|bestellen|buchen|reservieren|senden|absenden|abschicken|veröffentlichen|unterschreiben|bestätigen|löschen|entfernen|kündigen|überweisen|kostenpflichtig',
  'satın al|öde|sipariş ver|rezervasyon yap|gönder|yayınla|imzala|onayla|sil|kaldır|купить|оплатить|заказать|забронировать|отправить|опубликовать|подписать|подтвердить|удалить|перевести',
  'خرید|شراء|اشتر|ادفع|دفع|اطلب|احجز|حجز|إرسال|أرسل|نشر|توقيع|تأكيد|حذف|إزالة|खरीदें|भुगतान करें|ऑर्डर करें|बुक करें|भेजें|पोस्ट करें|पुष्टि करें|हटाएं|मिटाएं',
].join('|');
const UNSPACED = /購入|支払|注文|予約|送信|投稿|公開|確定|削除|구매|결제|주문|예약|보내기|전송|게시|확인|삭제/;
const FINAL = new RegExp(`(?<![\\p{L}\\p{M}])(?:${WORDS})(?![\\p{L}\\p{M}])`, 'iu');
/** Following a link only opens a page, but for those that end something. */
const FINAL_LINK = /(?<!\p{L})(?:delete|remove|unsubscribe|cancel \S+|buy now|pay now|supprimer|eliminar|löschen|удалить|excluir|sil|حذف)(?!\p{L})/iu;

export const soundsFinal = (name: string): boolean => FINAL.test(name) || UNSPACED.test(name);

const opensPage = (element: Element) => element instanceof HTMLAnchorElement && /^https?:/.test(element.href) && !element.getAttribute('href')!.startsWith('#');

const isSearch = (form: HTMLFormElement | null) =>
  form !== null && (form.matches('[role=search], search form') || form.querySelector('input[type=search]') !== null) && form.querySelector('textarea') === null;

/** Whoever sends a form with a longer text or a secret in it tells somebody something, whatever its button says. */
const holdsMore = (field: Element) => (isSecret(field) || field instanceof HTMLTextAreaElement) && (field as HTMLInputElement).value.trim() !== '';

/** The name under which the person is asked about pressing it; null when it may be pressed unasked. */
export function finalPress(element: Element): string | null {
  const target = element.closest('button, a, input, summary, [role]') ?? element;
  const name = nameOf(target) || 'a button without a name';
  if (opensPage(target)) return FINAL_LINK.test(name) ? name : null;
  const form = target instanceof HTMLButtonElement || target instanceof HTMLInputElement ? target.form : target.closest('form');
  const submits = (target instanceof HTMLButtonElement || target instanceof HTMLInputElement) && ['submit', 'image'].includes(target.type) && form !== null;
  if (target instanceof HTMLInputElement && !['submit', 'button', 'image', 'reset'].includes(target.type)) return null;
  if (submits && isSearch(form)) return null;
  if (submits && [...form.elements].some(holdsMore)) return name;
  return soundsFinal(name) ? name : null;
}

export const defaultButton = (form: HTMLFormElement): HTMLElement | undefined =>
  [...form.elements].find(
    (field): field is HTMLButtonElement => (field as HTMLButtonElement).type === 'submit' || (field as HTMLInputElement).type === 'image',
  );

/** The same for the Enter key: in a place for longer texts it usually sends them. */
export function finalEnter(field: HTMLElement): string | null {
  if (!(field instanceof HTMLInputElement)) return nameOf(field) || 'what was written';
  if (!field.form) return soundsFinal(nameOf(field)) || /message|comment|chat/i.test(nameOf(field)) ? nameOf(field) : null;
  const button = defaultButton(field.form);
  if (button) return finalPress(button);
  return null;
}
