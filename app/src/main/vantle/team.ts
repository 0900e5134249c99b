/** The system prompts of the helper agents, read once. */
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type PromptSet, TEAM_FILES } from '@agent-vantle/engine-host/agents';

const PROMPTS = join('packages', 'engine-host', 'agents');

/** The prompts lie beside the application's code, which runs from its sources or from its build folder. */
function promptsFolder(start = dirname(fileURLToPath(import.meta.url))): string {
  const folder = join(start, PROMPTS);
  const parent = dirname(start);
  return existsSync(folder) || parent === start ? folder : promptsFolder(parent);
}

function createTeamPrompts(folder?: string): () => PromptSet {
  let prompts: PromptSet | undefined;
  return () => {
    const from = folder ?? promptsFolder();
    prompts ??= Object.fromEntries(TEAM_FILES.map((name) => [name, readFileSync(join(from, `${name}.md`), 'utf8')]));
    return prompts;
  };
}

export const teamPrompts = createTeamPrompts();
