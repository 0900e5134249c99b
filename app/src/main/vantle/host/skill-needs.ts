/** Installs the tools that a skill needs once the agent has loaded it, and tells the chat's steps about it. */

import type { StepLog } from './chats/step-log';
import { messageOf } from './errors';
import type { SkillInstall } from './options';
import type { HostState } from './state';

export type PrepareSkill = (chat: string, skill: string) => Promise<void>;

function outcome(skill: string, { ok, installed, failed, declined }: SkillInstall): string {
  if (declined) return `${skill}: its tools were not installed (not approved).`;
  if (ok) return `${skill}: ready (${installed.join(', ')} installed).`;
  return `${skill}: could not install ${failed.map(({ title, reason }) => `${title} (${reason})`).join(', ')}.`;
}

export function createPrepareSkill(state: HostState, steps: StepLog): PrepareSkill {
  const handled = new Set<string>();

  return async (chat, skill) => {
    const pair = `${chat} ${skill}`;
    const { skillRequirements } = state.options;
    if (!skillRequirements || handled.has(pair)) return;
    handled.add(pair);
    const onLine = (line: string) => {
      state.log(`requirements: ${line}`);
      if (line.startsWith('Installing ')) steps.log(chat, { kind: 'requirements', skill, ok: true, text: line });
    };
    try {
      const result = await skillRequirements.ensure(skill, onLine);
      if (!result || (result.ok && !result.installed.length)) return;
      steps.log(chat, { kind: 'requirements', skill, ok: result.ok, text: outcome(skill, result) });
    } catch (error) {
      state.log(`requirements: ${messageOf(error, 'failed')}`);
    }
  };
}
