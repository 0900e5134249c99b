/** The agent's standing instructions and the set of agents they make. */
import type { ApprovalMode } from '@agent-vantle/contract';
import { type AgentMap, compileAgents } from '@agent-vantle/engine-host/agents';
import { SMALL_MODEL } from '@agent-vantle/engine-host/configuration';
import { teamPrompts } from '../team';
import type { Has } from './abilities';
import { approvalPermission } from './approval-policy';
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

/** The helpers' prompts are fixed texts: a tool they name and don't have must not fail a check. */
function missingNote(has: Has): string {
  const missing = ['page_check', 'render_pdf', 'document_read', 'archive_create'].filter((tool) => !has(tool));
  return missing.length
    ? `\n\nNot available here: ${missing.join(', ')}. Do that part with your other tools; a check that only these could make does not apply.`
    : '';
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
  const helpers = teamPrompts();
  const missing = missingNote(has);
  const prompts = { ...helpers, verifier: `${helpers.verifier}${missing}`, finisher: `${helpers.finisher}${missing}`, build: persona, rules: RULE_BOOK };
  const team = compileAgents(prompts, SMALL_MODEL, { team: true, model, models, edits: approvalPermission(approval).edit, workRouting });
  return { ...team, plan: { system: persona } };
}
