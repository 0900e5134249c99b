/**
 * What a chat's stored messages and steps say about it: the places that the person named, the language they write in,
 * what they allowed for the whole chat. The host learns it once for each chat, so that work carried on after a restart
 * meets the same answers as before.
 */
import type { Message } from '@agent-vantle/contract';
import { isHarnessNote, withoutNotes } from '../../harness-notes';
import type { Approvals } from '../approval';
import { chatLanguage } from '../instructions/language';
import type { HostState } from '../state';
import type { Chats } from '.';
import type { Plans } from './plans';
import type { StepLog } from './step-log';

export interface Recall {
  /** Reads the chat's messages unless it is known. */
  chat(chat: string): Promise<void>;
  /** Takes in messages that were read anyway. */
  learn(chat: string, messages: Message[]): void;
}

export interface RecallNeeds {
  state: HostState;
  chats: Pick<Chats, 'messages'>;
  approvals: Pick<Approvals, 'noteMessage' | 'noteFile' | 'recallYes'>;
  plans: Pick<Plans, 'learn'>;
  steps: Pick<StepLog, 'read'>;
}

export function createRecall({ state, chats, approvals, plans, steps }: RecallNeeds): Recall {
  const known = new Set<string>();

  function learn(chat: string, messages: Message[]): void {
    plans.learn(chat, messages);
    if (known.has(chat)) return;
    known.add(chat);
    for (const message of messages) {
      if (message.role !== 'user' || isHarnessNote(message.text)) continue;
      const text = withoutNotes(message.text);
      approvals.noteMessage(chat, text);
      for (const { path } of message.files) if (path) approvals.noteFile(chat, path);
      const language = chatLanguage(state.languages.get(chat), text);
      if (language) state.languages.set(chat, language);
      else state.languages.delete(chat);
    }
    for (const step of steps.read(chat)) {
      if (step.kind === 'approval' && step.decision === 'allowed' && !step.automatic) approvals.recallYes(chat, step);
    }
  }

  return {
    learn,
    async chat(chat) {
      if (!known.has(chat)) learn(chat, await chats.messages(chat));
    },
  };
}
