/** Installs the tools that a skill needs once the agent has loaded it, and tells the chat's steps about it. */

import type { StepLog } from './chats/step-log';
import { messageOf } from './errors';
import type { Events } from './events';
import type { SkillInstall } from './options';
import type { HostState } from './state';
import type { Steer } from './steer';

/**
 * Each pair of chat and skill is prepared once; progress and outcome go to the chat's steps, while
 * the agent itself is told only which Python command to use. That note is steered into a running
 * turn, or waits in `untold` until the chat's next `turn.started`.
 */
export type PrepareSkill = (chat: string, skill: string) => Promise<void>;

function outcome(skill: string, { ok, installed, failed, declined }: SkillInstall): string {
  // Comes first, so that a refusal isn't reported as a failed installation.
  if (declined) return `${skill}: its tools were not installed (not approved).`;
  if (ok) return `${skill}: ready (${installed.join(', ')} installed).`;
  return `${skill}: could not install ${failed.map(({ title, reason }) => `${title} (${reason})`).join(', ')}.`;
}

const pythonNote = (skill: string, python: string) =>
  `The Python packages that the skill ${skill} needs are installed for the command \`${python}\`: run its Python scripts with that instead of \`python3\`, which lacks them.`;

export function createPrepareSkill(state: HostState, steps: StepLog, steer: Steer, events: Pick<Events, 'on'>): PrepareSkill {
  const handled = new Set<string>();
  /** What came too late for a turn, by chat: it is told in the next. */
  const untold = new Map<string, string>();

  async function tell(chat: string, note: string): Promise<void> {
    // Several waiting notes are joined line by line, so a later one doesn't push out an earlier
    // one.
    if (!state.busy.has(chat)) untold.set(chat, [untold.get(chat), note].filter(Boolean).join('\n'));
    else await steer(chat, note).catch((error) => state.log(`requirements: ${messageOf(error)}`));
  }
  events.on('turn.started', ({ sessionId: chat }) => {
    const note = chat && untold.get(chat);
    if (!note) return;
    // Must come before `tell`, which puts the note back if the chat isn't marked busy yet;
    // deleting afterwards would lose it.
    untold.delete(chat);
    void tell(chat, note);
  });

  return async (chat, skill) => {
    const pair = `${chat} ${skill}`;
    const { skillRequirements } = state.options;
    if (!skillRequirements || handled.has(pair)) return;
    // Marked before the wait, so that loading the skill again during the installation doesn't
    // start a second one. The mark stays after a failure too.
    handled.add(pair);
    const onLine = (line: string) => {
      state.log(`requirements: ${line}`);
      if (line.startsWith('Installing ')) steps.log(chat, { kind: 'requirements', skill, ok: true, text: line });
    };
    try {
      const result = await skillRequirements.ensure(skill, onLine);
      // Told before the early return below: the packages may have been there already, and the
      // agent still needs the command.
      if (result?.python) await tell(chat, pythonNote(skill, result.python));
      if (!result || (result.ok && !result.installed.length)) return;
      steps.log(chat, { kind: 'requirements', skill, ok: result.ok, text: outcome(skill, result) });
    } catch (error) {
      state.log(`requirements: ${messageOf(error, 'failed')}`);
    }
  };
}
