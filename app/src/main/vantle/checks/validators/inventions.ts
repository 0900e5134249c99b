/** What a text for a business states although nobody gave it: facts, reviews and places. */
import { FACT_KINDS } from './facts';
import { placeName, places } from './places';

/**
 * Limits the facts as well as the whole list. Once facts alone reach it, reviews and places are
 * not looked at.
 */
const MOST = 8;

/** The reader is told that this is not real yet. */
const LABELLED =
  /\[\s*(?:placeholder|to check|à vérifier|sample)[^\]]*\]|\bplaceholder\b|\bsample (?:reviews?|testimonials?|content|text|data)\b|\bexample (?:reviews?|testimonials?)\b|\b(?:exemple|exemplaire|fictif|fictive)\b|à remplacer|نص (?:تجريبي|مؤقت)|مثال|نموذج/i;
/**
 * Looks on both sides of the position, so a label may stand before or after what it marks, up to
 * `radius` characters away.
 */
const isLabelled = (text: string, position: number, radius = 260) => LABELLED.test(text.slice(Math.max(0, position - radius), position + radius));

const REVIEWS =
  /\b(?:testimonials?|reviews?|what (?:(?:our|my) )?(?:clients|customers|guests|students|members) say|avis clients|avis de nos clients|ils nous font confiance)\b|témoignages?|آراء العملاء|شهادات|تقييمات/gi;
/**
 * Either a quotation of 20 to 400 characters or a signature such as "— Sara M."; a heading about
 * reviews without one of them is no finding.
 */
const QUOTATION = /["“”«]([^"“”«»\n]{20,400})["“”»]|[—–-]\s*[A-Z][a-z]+\s+[A-Z]\.?[a-z]*/;
const REVIEW_LENGTH = 1500;

function facts(text: string, request: string): string[] {
  const findings: string[] = [];
  for (const { label, found, given } of FACT_KINDS) {
    for (const { 0: match, index } of text.matchAll(found)) {
      if (given(match, request) || isLabelled(text, index)) continue;
      findings.push(`${label} "${match.trim().slice(0, 60)}"`);
      if (findings.length >= MOST) return findings;
    }
  }
  return findings;
}

/**
 * Reports the first passage that is neither given nor labelled and stops there, so the list has at
 * most one entry.
 */
function reviews(text: string, request: string): string[] {
  for (const { index } of text.matchAll(REVIEWS)) {
    const passage = text.slice(index, index + REVIEW_LENGTH);
    const quotation = QUOTATION.exec(passage);
    if (!quotation) continue;
    // A signature leaves the group of the quotation empty, so the whole match stands in for it.
    const [whole, inner = whole] = quotation;
    if (request.includes(inner.toLowerCase().slice(0, 40)) || LABELLED.test(passage) || isLabelled(text, index, 400)) continue;
    return [`reviews or testimonials ("${whole.trim().slice(0, 50)}") without a placeholder or sample label`];
  }
  return [];
}

export function inventions(text: string, request: string): string[] {
  const known = request.toLowerCase();
  const found = facts(text, known);
  if (found.length >= MOST) return found;
  // Places are compared by id, so a request that writes "الدوحة" covers "Doha" in the text.
  const named = places(request);
  const elsewhere = [...places(text)].filter((id) => !named.has(id)).map((id) => `the place "${placeName(id)}", which the request does not name`);
  return [...new Set([...found, ...reviews(text, known), ...elsewhere])].slice(0, MOST);
}
