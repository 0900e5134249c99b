/** The agent's standing instructions and the set of agents they make. */
import type { ApprovalMode } from '@agent-vantle/contract';
import { type AgentMap, compileAgents } from '@agent-vantle/engine-host/agents';
import { SMALL_MODEL } from '@agent-vantle/engine-host/configuration';
import { teamPrompts } from '../../team';
import { approvalPermission } from '../approval/rules';
import type { Has } from './abilities';
import { DEFAULT_PERSONA, personaFor } from './persona-text';
import { RULE_BOOK } from './rule-book';

export { DEFAULT_PERSONA, personaFor, RULE_BOOK };

export interface DesktopAgentsOptions {
  /** "team" adds helpers with roles of their own; anything else is one agent. */
  mode?: string;
  persona?: string;
  /** Without it the agents have everything. */
  has?: Has;
  model?: string;
  models?: string[];
  approval?: ApprovalMode;
  workRouting?: boolean;
}

export function desktopAgents({
  mode = 'single',
  persona = DEFAULT_PERSONA,
  has = () => true,
  model = SMALL_MODEL,
  models = [],
  approval = 'ask',
  workRouting = false,
}: DesktopAgentsOptions = {}): AgentMap {
  if (mode !== 'team') {
    const system = `${persona}\n\n${RULE_BOOK}`;
    return { build: { system }, plan: { system } };
  }
  const prompts = { ...teamPrompts(), build: persona, rules: RULE_BOOK };
  const known = has as (ability: string) => boolean;
  const { edit: edits } = approvalPermission(approval);
  const team = compileAgents(prompts, SMALL_MODEL, { team: true, model, models, edits, workRouting, has: known });
  // A test runs the project's programs: whoever is asked for commands is asked for a helper's, too.
  for (const rule of team.verifier?.permissions ?? []) if (rule.action === 'shell' && rule.effect === 'allow') rule.effect = edits;
  return { ...team, plan: { system: persona } };
}
