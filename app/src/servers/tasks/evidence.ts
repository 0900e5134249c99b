/** Records what research has found, labelled by the pages that were really opened. */
import { z } from 'zod';
import { addClaims } from '../../base/evidence/claims';
import { findEvidence, openedIn } from '../../base/evidence/store';
import { ledgerMarkdown } from '../../base/evidence/tables';

/**
 * Describes the tool that records research claims, and carries out its call. The claims go to
 * addClaims together with the chat's ledger and the pages opened in it. Both come from one lookup
 * in the store, so a claim is held against the pages of its own chat. What was added goes back to
 * the agent as a table.
 */
const text = (description: string) => z.string().optional().describe(description);

/**
 * Only entity, metric and claim are required. The objects are strict: a key that isn't listed,
 * such as a label of the agent's own, fails the call instead of being dropped.
 */
export const EVIDENCE_RECORD = {
  name: 'evidence_record',
  description:
    'Records the facts that your research found, one claim per item, before you write the answer or the files. The application labels each one: FACT from an official or the ' +
    "vendor's own page that you opened, ESTIMATE from other opened pages, INFERENCE without an opened page. It also writes numbers and currencies alike and shows where sources disagree. " +
    'Quote values and labels exactly as they are recorded. ' +
    'A block {"type":"ledger"} in document_create, or a sheet {"ledger":true} in spreadsheet_create, becomes the whole table of them.',
  inputSchema: z.strictObject({
    claims: z.array(
      z.strictObject({
        entity: z.string().describe('Who or what the claim is about.'),
        metric: z.string().describe('What is measured.'),
        claim: z.string().describe('The claim in one sentence.'),
        value: text('The number or range only, exactly as the source writes it. Leave it out when the claim has none.'),
        unit: text('Such as "per month", "%" or "days".'),
        currency: text('The ISO 4217 code when the value is money.'),
        source_url: text('The page that states it, opened with web_fetch. Empty when no page does.'),
        source_language: text('The language of that page, such as "de" or "en-IN". It tells whether 24.000 is a thousand.'),
        source_date: text("The source's date or period."),
        quote: text("The page's exact words, under 200 characters."),
        note: text('Anything a reader should know. The label is not yours to write.'),
      }),
    ),
  }),
};

export interface EvidenceCall {
  /** Where the application keeps the evidence of its chats. */
  store: string | undefined;
  folder: string;
  chat?: string;
}

/**
 * The claims arrive as unknown and are handed on unchecked; the schema above applies only to calls
 * that come through the server.
 */
export function recordEvidence(claims: unknown, { store, folder, chat }: EvidenceCall): string {
  // Without a store the call still goes through, with no opened pages and no earlier claims to go
  // by.
  const { pages, ledger } = store ? findEvidence(store, folder, chat) : { pages: [], ledger: [] };
  const { added } = addClaims(ledger, claims, openedIn(pages));
  // The table is made from this call's additions, not from the whole ledger.
  return added.length ? `Recorded:\n${ledgerMarkdown(added)}` : 'Nothing was recorded: each claim needs an entity and a metric.';
}
