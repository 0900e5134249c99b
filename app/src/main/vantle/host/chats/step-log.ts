/** The lines that the application itself adds to a chat's steps: one JSON line each, appended, and kept as long as the chat. */
import { appendFileSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { StepLine } from '@agent-vantle/contract';
import { messageOf } from '../errors';
import type { Events } from '../events';
import { ensureFolder, type HostState } from '../state';

type Without<T, K extends string> = T extends unknown ? Omit<T, K> : never;

export interface StepLog {
  log(chat: string, step: Without<StepLine, 'at'>): void;
  read(chat: string): StepLine[];
  /** The chat was deleted. */
  forget(chat: string): void;
}

const CHAT_ID = /^[A-Za-z0-9_-]{1,128}$/;
const MOST_READ = 500;

export const hasStepLog = (chat: unknown): chat is string => typeof chat === 'string' && CHAT_ID.test(chat);

export function createStepLog(state: HostState, { emit }: Events): StepLog {
  const folder = join(state.options.dataRoot, 'steps');
  const fileOf = (chat: string) => join(folder, `${chat}.jsonl`);

  return {
    log(chat, step) {
      if (!hasStepLog(chat)) return;
      const line = { at: Date.now(), ...step } as StepLine;
      try {
        ensureFolder(folder);
        appendFileSync(fileOf(chat), `${JSON.stringify(line)}\n`, { mode: 0o600 });
      } catch (error) {
        state.log(`steps: ${messageOf(error, 'write failed')}`);
      }
      emit({ type: 'step.logged', sessionId: chat, at: line.at, data: line });
    },
    forget(chat) {
      if (hasStepLog(chat)) rmSync(fileOf(chat), { force: true });
    },
    read(chat) {
      if (!hasStepLog(chat)) return [];
      let text: string;
      try {
        text = readFileSync(fileOf(chat), 'utf8');
      } catch {
        // A chat without steps has no file.
        return [];
      }
      const lines = text.split('\n').filter((line) => line.trim());
      return lines.slice(-MOST_READ).flatMap((line) => {
        try {
          return [JSON.parse(line) as StepLine];
        } catch {
          // A line cut off by a crash; the others stand.
          return [];
        }
      });
    },
  };
}
