/** What the agent neither reads nor types: passwords, keys and codes, and the numbers of payment cards. */

const SECRET_PURPOSE = /password|one-time-code|cc-(?:number|csc|exp)/;
/** In the languages of the application. */
const SECRET_WORDS = new RegExp(
  [
    'pass ?(?:word|wd|code|phrase)|\\bpwd\\b|\\bpin\\b(?! ?code)|\\b(?:api|secret|private|access|encryption|licen[sc]e) ?keys?\\b|\\b(?:client|shared|app) secret\\b|\\bsecret\\b$',
    '\\b(?:access|api|auth|bearer|refresh|personal|bot) ?tokens?\\b|\\btoken\\b$|\\b(?:recovery|backup|security|verification|one time|authenticat\\w+|2fa|mfa|otp) ?(?:codes?|keys?|phrases?)\\b|\\botp\\b|seed ?phrase',
    'card ?(?:num|no\\b)|cc ?num|\\bcv[cv]2?\\b|\\bcsc\\b',
    'passwort|kennwort|kartennummer|wiederherstellungs(?:code|schlüssel)|sicherheitscode|api.schlüssel|geheimer schlüssel',
    'mot.?de.?passe|num[ée]ro de (?:la )?carte|cl[ée] (?:api|secr[èe]te|priv[ée]e)|code (?:de (?:r[ée]cup[ée]ration|s[ée]curit[ée]|secours)|secret)',
    'contrase[ñn]a|senha|n[úu]mero d[eo] (?:la |el )?(?:tarjeta|cart[ãa]o)|c[óo]digo de (?:recupera|seguran|seguridad|verifica)|(?:clave|chave) (?:de api|secreta|privada)',
    'parola|şifre|kart numarası|kurtarma kodu|güvenlik kodu|api anahtarı|пароль|номер карты|код (?:восстановления|безопасности)|(?:секретный|закрытый) ключ|ключ api',
    'كلمة (?:المرور|السر)|رقم البطاقة|رمز (?:الاسترداد|الأمان|التحقق)|مفتاح (?:api|سري|خاص)|رمز عبور|गुप्त कुंजी|पासवर्ड|कार्ड (?:नंबर|संख्या)|रिकवरी कोड',
    'パスワード|暗証番号|カード番号|復旧コード|リカバリーコード|セキュリティコード|秘密鍵|apiキー|비밀번호|암호|카드 ?번호|복구 코드|보안 코드|密码|密碼|卡号|恢复代码|密钥',
  ].join('|'),
  'iu',
);
/** Nothing is written into these, so a name such as "Show password" makes them no secret. */
const NOT_WRITTEN = new Set(['button', 'checkbox', 'color', 'file', 'image', 'radio', 'range', 'reset', 'submit']);
const LONGEST_LABEL = 60;

const wereSecret = new WeakSet<Element>();
/** Pages that show a password often put another field in its place, under the same name. */
const secretNames = new Set<string>();

function remember(field: Element): true {
  wereSecret.add(field);
  for (const name of [field.id, field.getAttribute('name')]) if (name) secretNames.add(name);
  return true;
}

/** From now on a field that was a password stays one, whatever "Show password" makes of it. */
export function watchPasswords(page: Document): void {
  new MutationObserver((changes) => {
    for (const { target, oldValue } of changes) if (oldValue?.toLowerCase() === 'password') remember(target as Element);
  }).observe(page, { subtree: true, attributeFilter: ['type'], attributeOldValue: true });
  page.querySelectorAll('input[type=password]').forEach(remember);
}

/** The short text that stands before a field without a label, or before a row of them: some numbers are written in pieces. */
function wordsBefore(field: Element): string {
  for (let at: Element | null = field, steps = 0; at && steps < 3; at = at.parentElement, steps += 1) {
    for (let before = at.previousSibling; before; before = before.previousSibling) {
      const text = before.textContent?.trim();
      if (text) return text.length <= LONGEST_LABEL ? text : '';
    }
  }
  return '';
}

function namesOf(field: HTMLInputElement | HTMLTextAreaElement): string[] {
  const root = field.getRootNode() as Document | ShadowRoot;
  const pointed = (field.getAttribute('aria-labelledby') ?? '').split(/\s+/).map((id) => id && root.getElementById?.(id)?.textContent);
  const labels = [...(field.labels ?? [])].map((label) => label.textContent);
  const said = [...pointed, ...labels, field.getAttribute('aria-label'), field.placeholder, field.title].filter((text): text is string => !!text?.trim());
  return [field.name, field.id, ...(said.length > 0 ? said : [wordsBefore(field)])];
}

const plain = (name: string) =>
  name
    .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
    .replace(/[\s_.:*-]+/g, ' ')
    .trim();

export function isSecret(field: Element): boolean {
  if (!(field instanceof HTMLInputElement) && !(field instanceof HTMLTextAreaElement)) return false;
  if (field.type === 'password') return remember(field);
  if (NOT_WRITTEN.has(field.type)) return false;
  if (wereSecret.has(field) || secretNames.has(field.name) || secretNames.has(field.id) || SECRET_PURPOSE.test(field.autocomplete)) return true;
  return namesOf(field).some((name) => SECRET_WORDS.test(plain(name)));
}

/** The check digit that card numbers carry. */
function isCardNumber(digits: string): boolean {
  const sum = [...digits].reverse().reduce((total, digit, place) => {
    const value = Number(digit) * (place % 2 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return /^[2-6]/.test(digits) && sum % 10 === 0;
}

/** Also those of Japanese, Arabic and Persian pages. */
const DIGIT = '0-9０-９٠-٩۰-۹';
const NUMBER = new RegExp(`(?<![${DIGIT}.])[${DIGIT}](?:[\\p{Zs}\\p{Pd}·]?[${DIGIT}]){12,18}(?![${DIGIT}.]*[${DIGIT}])`, 'gu');

/** Keys that tell by their beginning what they are, as sites show them when they were made. */
const KEY = /(?<![A-Za-z0-9_-])(?:[sr]k[-_](?:live|test|proj|ant)[-_]|sk-|gh[pousr]_|github_pat_|glpat-|xox[abpr]-|AKIA)(?=[A-Za-z_-]*\d)[A-Za-z0-9_-]{16,}/g;

export const withoutSecrets = (text: string): string =>
  text.replace(KEY, '••••').replace(NUMBER, (number) => {
    const digits = [...number.replace(/[\p{Zs}\p{Pd}·]/gu, '')].map((digit) => digit.charCodeAt(0) % 16).join('');
    return isCardNumber(digits) ? `•••• ${digits.slice(-4)}` : number;
  });

/** A card that the site keeps is charged without any field. */
const KEPT_CARD = /[•*·＊]{2,}\s*\d{4}(?!\d)|\b(?:visa|mastercard|maestro|amex|american express)\b[^\d\n]{1,25}(?!(?:19|20)\d\d)\d{4}(?!\d)/i;

export const showsKeptCard = (text: string): boolean => KEPT_CARD.test(text);
