/** How far the person is with the skills that the agent has proposed. */
import { isText } from '@agent-vantle/contract/reading';
import { recordOf } from '../saved-value';

export interface ProposedSkill {
  name: string;
  description: string;
  instructions: string;
  warnings?: string[];
  source?: string;
  folder?: string;
}

export interface Proposal {
  /** As the person has it by now. */
  draft: ProposedSkill;
  editing: boolean;
  saving: 'ready' | 'busy' | 'saved';
  message: string;
}

/** Each by its chat and the card's row there; like notes on pages, they outlast a sign-out. */
export const proposals = { window: { proposals: {} as Readonly<Record<string, Proposal>> } };

export const proposalKey = (chatId: string, row: string): string => `${chatId}\n${row}`;

const isProposal = (stored: unknown): stored is Proposal => isText((stored as Proposal | null)?.draft?.instructions);

/** A page that ended while it saved one never heard the answer. */
export const proposalsOf = (stored: unknown): Record<string, Proposal> =>
  Object.fromEntries(Object.entries(recordOf(isProposal)(stored)).map(([key, one]) => [key, one.saving === 'busy' ? { ...one, saving: 'ready' } : one]));
