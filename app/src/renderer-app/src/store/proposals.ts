/** How far the person is with the skills that the agent has proposed in a chat, by the card's row. */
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

export const proposals = { chat: { proposals: {} as Readonly<Record<string, Proposal>> } };
