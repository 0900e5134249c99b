/** Keeps what a conversation's research rests on: the pages that were opened, and the claims that the agent recorded from them. */
import type { ToolPart } from '@agent-vantle/contract';
import { writeAtomic } from '../../../../base/atomic-file';
import { addClaims } from '../../../../base/evidence/claims';
import { type Evidence, evidenceFile, forgetEvidence, openedIn, pageEntry, readEvidence, shareEvidence } from '../../../../base/evidence/store';
import { ledgerNote } from '../../../../base/evidence/tables';
import { messageOf } from '../../host/errors';
import type { TurnChecksFactory } from '../../host/options';
import { isTool } from '../gates/job';

/**
 * Beyond this number the entries at the front of the list are dropped.
 */
const MOST_PAGES = 2000;

/** Where the page really was: its address stands above the text, under the title. */
const addressIn = ({ output = '' }: ToolPart): string | undefined => /^(?:# [^\n]*\n)?(https?:\/\/\S+)(?:\n|$)/.exec(output)?.[1];

/** The evidence after a step, or null when the step adds none. */
function learn({ pages, ledger }: Evidence, part: ToolPart): Evidence | null {
  // A step is reported while it still runs or when it fails, too; only a completed one proves that
  // a page was read.
  if (part.status !== 'completed') return null;
  if (isTool(part, 'web_fetch') && typeof part.input.url === 'string') {
    return { pages: [...new Set([...pages, pageEntry(part.input.url, addressIn(part))])].slice(-MOST_PAGES), ledger };
  }
  // Claims are judged by the pages known at this moment, so a fetch must be noted before the
  // claims that cite it.
  return isTool(part, 'evidence_record') ? { pages, ledger: addClaims(ledger, part.input.claims, openedIn(pages)).ledger } : null;
}

export const createEvidence =
  (store: string): TurnChecksFactory =>
  (host) => {
    /** Steps come in quick succession: each waits for the one before it. */
    let last: Promise<void> = Promise.resolve();

    // Reads the whole file, changes it and writes it back. Two of these at once could lose one's
    // change, so it must run through inTurn. A chat without a folder keeps nothing.
    async function note(chat: string, part: ToolPart): Promise<void> {
      const folder = await host.folder(chat);
      if (!folder) return;
      const file = evidenceFile(store, folder, chat);
      const learnt = learn(readEvidence(file), part);
      if (learnt) writeAtomic(file, JSON.stringify(learnt));
    }

    // Helpers already joined to their chat, so that later turns of the same helper don't share
    // again.
    const helpers = new Set<string>();
    async function share(helper: string, chat: string): Promise<void> {
      const [own, folder] = await Promise.all([host.folder(helper), host.folder(chat)]);
      if (own && folder) shareEvidence(evidenceFile(store, own, helper), evidenceFile(store, folder, chat));
    }

    const inTurn = (work: () => Promise<void>) => {
      // The catch belongs to the chain: without it one failed step would leave a rejected promise,
      // and no later step would run.
      last = last.then(work).catch((error) => host.log(`evidence: ${messageOf(error)}`));
    };

    return {
      observe(event) {
        if (event.type === 'session.deleted' && event.sessionId) forgetEvidence(store, event.sessionId);
        if (event.type === 'turn.started' && event.sessionId && !helpers.has(event.sessionId)) {
          const helper = event.sessionId;
          const chat = host.rootOf(helper);
          // A session that is its own root is no helper and has nothing to share.
          if (chat !== helper) {
            helpers.add(helper);
            // Queued at the start of the turn, so it runs before the steps that the helper takes
            // in it.
            inTurn(() => share(helper, chat));
          }
        }
        if (event.type !== 'turn.part' || !event.sessionId || event.data.part.kind !== 'tool') return;
        // A helper's pages and claims are kept under the chat it works for.
        const chat = host.rootOf(event.sessionId);
        const { part } = event.data;
        // Other tools are turned away before the queue, so they cost no reading of the file.
        if (!isTool(part, 'web_fetch', 'evidence_record')) return;
        inTurn(() => note(chat, part));
      },
      // Reads the file afresh for every turn, since the tool server may have added claims of its
      // own.
      prepare: async ({ chat, folder }) => (folder ? ledgerNote(readEvidence(evidenceFile(store, folder, chat)).ledger) : ''),
    };
  };
