/** Kinds of facts about a business that a text must not invent, and when the request has given them. */

export interface FactKind {
  /** Begins the finding. */
  label: string;
  /**
   * Needs the `g` flag, because the findings are gathered with `matchAll`, which throws without
   * it.
   */
  found: RegExp;
  /** `request` is in lower case. */
  given(match: string, request: string): boolean;
}

/** All digits of a text as one long one, Arabic ones included. */
const digits = (text: string): string => text.replace(/[٠-٩]/g, (digit) => String(digit.charCodeAt(0) - 0x660)).replace(/\D/g, '');

const plain = (text: string) => text.toLowerCase().replace(/\s+/g, ' ').trim();
/**
 * Separators are dropped on both sides, so "1,500" is given by "1500" or by Arabic digits. A match
 * without digits is never given this way.
 */
const hasDigits = (match: string, request: string) => digits(match) !== '' && digits(request).includes(digits(match));
/**
 * Asks for the telling words alone: "Founded in 2012" is given by any request with 2012 in it.
 * `words` needs the `g` flag to yield more than the first, and a match without such words counts
 * as given.
 */
const hasAll = (words: RegExp) => (match: string, request: string) => (match.match(words) ?? []).every((word) => request.includes(word.toLowerCase()));

/**
 * A string rather than a pattern, because it is built into two: the one that finds opening hours
 * and the one that picks out the words the request must have.
 */
const DAY =
  '\\b(?:mondays?|tuesdays?|wednesdays?|thursdays?|fridays?|saturdays?|sundays?|weekdays?|weekends?|daily|every day|7 days a week|lundi|mardi|mercredi|jeudi|vendredi|samedi|dimanche|tous les jours)\\b';
const TIME = '\\b\\d{1,2}(?::\\d{2})? ?(?:am|pm|h)\\b';
const CURRENCY = 'qar|qr|dzd|da|usd|eur|euros?|sar|aed|mad|tnd|egp';
/** Longer runs are no number, and would take long to look through. */
const NUMBER = '\\d[\\d,. ]{0,24}';

/**
 * The order decides what is reported when a text holds many inventions: the search stops at a
 * fixed number of findings, so earlier kinds go first.
 */
export const FACT_KINDS: readonly FactKind[] = [
  {
    label: 'a founding year',
    found:
      /\b(?:founded|established|started|opened|since|depuis|fondée?|créée?|ouverte?)\b[^.\n]{0,30}?\b(?:18|19|20)\d{2}\b|(?:تأسست?|منذ)[^.\n]{0,20}?(?:18|19|20)\d{2}/gi,
    given: hasAll(/(?:18|19|20)\d{2}/g),
  },
  {
    label: 'a customer or project count',
    found: new RegExp(
      `\\b${NUMBER}\\+? *(?:(?:happy|satisfied|loyal) )?(?:customers|clients|users|guests|projects|members|students|partners|employees|countries|cities|years of experience|reviews|orders|downloads)\\b` +
        `|\\b${NUMBER}\\+? *(?:projets|utilisateurs|ans d['’]expérience|avis)\\b`,
      'gi',
    ),
    given: hasDigits,
  },
  {
    label: 'a street address',
    found:
      /\b\d{1,5} (?:[A-Z][\w'’-]* ){1,4}(?:Street|St\.|Road|Rd\.|Avenue|Ave\.|Boulevard|Blvd\.?|Lane|Drive|Way)|\b\d{1,4},? (?:rue|avenue|boulevard|bd) [^,\n]{3,40}/g,
    // The pattern for French addresses runs on to the next comma, up to 40 characters. Comparing
    // the first 24 lets an address count as given although the words behind it differ.
    given: (match, request) => plain(request).includes(plain(match).slice(0, 24)),
  },
  {
    label: 'a phone number',
    found: /(?:\+|\b00)\d[\d ().-]{7,16}\d|\b0\d(?:[ .-]?\d{2}){4}\b/g,
    // The last eight digits leave out the country code and the leading zero: +33 6 12 34 56 78 and
    // 06 12 34 56 78 both come down to 12345678.
    given: (match, request) => digits(request).includes(digits(match).slice(-8)),
  },
  {
    label: 'an e-mail address',
    found: /(?<![\w.+-])[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63})+/g,
    given: (match, request) => /@(?:example|exemple)\./i.test(match) || request.includes(match.toLowerCase()),
  },
  {
    label: 'a credential in your voice',
    found:
      /\b(?:I['’]ve|I have|we['’]ve|we have) (?:coached|helped|trained|taught|served|worked with|launched|built) (?:hundreds|thousands|dozens|over \d+|more than \d+|\d+\+?)|\b(?:my|our) \d+\+? years of experience\b/gi,
    given: (match, request) => request.includes(match.toLowerCase()),
  },
  {
    label: 'opening days or hours',
    found: new RegExp(`\\b(?:open|opens|opening|ouvert|ouverture)\\b[^.\\n]{0,40}?(?:${DAY}|${TIME}|24/7)`, 'gi'),
    given: hasAll(new RegExp(`${DAY}|${TIME}|24/7`, 'gi')),
  },
  {
    label: 'a booking or offer condition',
    found:
      /\bno (?:app|booking|reservation|conditions?|minimum(?: order)?|commitment|strings attached)\b|\b(?:booking|reservation|appointment)s? (?:required|needed|only)\b|\bwalk-?ins? (?:welcome|only)\b|\btake-?away(?: (?:available|only))?\b|\bfree (?:delivery|shipping|cancellation|parking|wi-?fi)\b|\bdelivery (?:available|included)\b|\bsans (?:réservation|engagement|condition)\b|à emporter\b|\blivraison gratuite\b/gi,
    // One word is enough, after a leading "no " is dropped: "Free delivery" is given by "free",
    // "No booking" by "booking".
    given: (match, request) => request.includes(plain(match).replace(/^no /, '').split(' ')[0] as string),
  },
  {
    label: 'a duration the brief does not give',
    found:
      /\b(?:\d{1,4}|one|two|three|five|ten|fifteen|twenty|thirty)[ -](?:minute|min|hour|day|week)s?[ -](?:routine|workout|class|session|program|programme|challenge|delivery|wait|treatment|ritual|plan)\b/gi,
    // Compares the amount alone: "20-minute workout" is given by "20 minutes", while "twenty" has
    // to be in the request as a word.
    given: (match, request) => request.includes(match.toLowerCase().split(/[ -]/)[0] as string),
  },
  {
    label: 'a price or discount',
    found: new RegExp(`(?:[$€£] ?\\d[\\d,.]*|\\b\\d[\\d,.]* ?(?:%|(?:${CURRENCY})\\b))(?: ?off\\b)?`, 'gi'),
    given: hasDigits,
  },
  {
    label: 'a product claim',
    found:
      /\b(?:home-?made|organic|gluten-?free|vegan|halal|sugar-?free|locally sourced|fresh(?:ly)? (?:baked|made) daily|100% natural|fait maison|sans gluten)\b/gi,
    // Six letters, with and without hyphens: "Home-made" is tried as "homema" and "home-m", so
    // either spelling in the request gives it.
    given: (match, request) => [match.replaceAll('-', ''), match].some((words) => request.includes(words.toLowerCase().slice(0, 6))),
  },
];
