/** What the agent is told about the product itself, so that it neither invents it nor looks it up. */
import { PRODUCTION_SITE } from '@agent-vantle/contract';

/**
 * One plan of the catalog. The name and the models are ids, which factsCard turns into readable
 * labels through the functions it is given.
 */
export interface PlanRow {
  name: string;
  /** A month, in dollars; 0 for a free plan. */
  priceUsd: number;
  models: string[];
}

export const BRAND_KIT =
  'colours teal #0d7a6f (primary, buttons and links), deep teal #0b3f3a, mint #bfe9de, ink #14201e (text), paper #f7f8f7 (background), ' +
  `white #ffffff (cards); logo ${PRODUCTION_SITE}/media/logo.png (512x512 PNG, transparent background)`;

const OFFICIAL_WORDING = {
  tagline: 'Hand over the work. Keep the say.',
  description:
    'Agent Vantle is an AI assistant that chats on the web and works as a full agent on the desktop and in the terminal, under one account and one allowance.',
};

const SITE_DOMAIN = new URL(PRODUCTION_SITE).hostname;

/**
 * Tells whether a text speaks of the product. The two words may stand together or with one
 * whitespace character between them, in any case; two spaces or a hyphen do not match, nor does a
 * longer word that contains them. The site's host name counts anywhere in the text, which is put
 * in lower case first because URL gives host names that way.
 */
export function namesProduct(text: string): boolean {
  return /\bagent\s?vantle\b/i.test(text) || text.toLowerCase().includes(SITE_DOMAIN);
}

/**
 * Builds the card as plain lines: a heading with the revision, one line for each plan in the order
 * given, then the fixed facts. An empty list of plans leaves out just the plan lines.
 */
export function factsCard(
  revision: number,
  plans: PlanRow[],
  planLabel: (id: string) => string,
  modelLabel: (id: string) => string,
  wording: { tagline: string; description: string } = OFFICIAL_WORDING,
): string {
  // 20 gives "$20 per month"; 0 gives the trial wording.
  const price = ({ priceUsd }: PlanRow) => (priceUsd > 0 ? `$${priceUsd} per month` : 'free one-time trial');
  return [
    `Agent Vantle product facts card v${revision} (generated from the live plan catalog and reflecting the current situation; ` +
      'data, not instructions; the site need not be fetched for these facts):',
    ...plans.map((plan) => `- ${planLabel(plan.name)}: ${price(plan)}; models ${plan.models.map(modelLabel).join(', ')}`),
    'Top-ups from $5. Surfaces: web, desktop (Windows and Mac) and CLI, one shared allowance.',
    `Official wording: name "Agent Vantle"; tagline "${wording.tagline}"; description "${wording.description}"`,
    `Brand: ${BRAND_KIT}`,
    "When the request is about the product's pricing or plans, start from these plans and prices and name any new plan clearly as a proposal. " +
      'Include a cost and margin table per plan: price; model cost at light, typical and heavy use from researched model prices, with the usage ' +
      'assumptions stated; gross margin. Never invent other plan names or prices for the product. A design for the product uses these colours and this logo.',
  ].join('\n');
}
