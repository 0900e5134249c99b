/*
 * Checks what `compileAgents` makes of the real prompt files: which agents exist, which model each
 * runs on, what text they get and which shell commands the verifier may run. Each test compiles
 * its own map with other options, so the tests share only the prompts read at load. Permission
 * lists are judged by a small matcher written here, in which the last matching rule decides.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { compileAgents, PROMPT_NAMES, type PromptSet, VERIFIER_PICK, VERIFY_SHELL } from './agents';
import { SHELL_ALLOW } from './shell-patterns';

/**
 * Reads `../agents/<name>.md` for each prompt name, so a name without a file fails the whole test
 * file at load. `rules` is not in the list and stays unset.
 */
const prompts: PromptSet = Object.fromEntries(PROMPT_NAMES.map((name) => [name, readFileSync(new URL(`../agents/${name}.md`, import.meta.url), 'utf8')]));
/**
 * An agent without a model of its own comes out as undefined, the same as an agent that does not
 * exist.
 */
const modelOf = (agents: ReturnType<typeof compileAgents>) => Object.fromEntries(Object.entries(agents).map(([name, agent]) => [name, agent.model?.model]));

test('single mode: one agent leads, with readers beside it', () => {
  const agents = compileAgents(prompts, 'vantle-flash');
  expect(Object.keys(agents)).toEqual(['title', 'summary', 'build', 'plan', 'planner', 'reviewer', 'explore', 'general']);
  expect(agents.build?.system).toBe(prompts.build);
  expect(agents.general).toEqual({ disabled: true });
});

test('team mode: the verifier runs one tier above the chat when the account has it', () => {
  const agents = compileAgents(prompts, 'vantle-flash', { team: true, model: 'vantle-flash', models: ['vantle-flash', 'vantle-pro'] });
  expect(modelOf(agents)).toMatchObject({ scout: 'vantle-flash', finisher: 'vantle-flash', verifier: 'vantle-pro', build: undefined, builder: undefined });
  expect(agents.explore).toEqual({ disabled: true });
  expect(agents).not.toHaveProperty('reviewer');
  expect(agents).not.toHaveProperty('verifier-visual');
  // Without a `models` list the account is not known to have the higher tier, so the verifier
  // stays on the chat's model.
  expect(modelOf(compileAgents(prompts, 'vantle-flash', { team: true, model: 'vantle-flash' })).verifier).toBe('vantle-flash');
});

test('a helper is not sent to tools that are not there', () => {
  const verifier = (has?: (tool: string) => boolean) => compileAgents(prompts, 'vantle-flash', { team: true, has }).verifier?.system ?? '';
  expect(verifier()).toMatch(/^- pages, apps and sites: `page_check`$/m);
  expect(verifier()).toContain('"checks": [{ "name"');
  expect(verifier((tool) => tool !== 'page_check')).not.toContain('page_check');
});

test('work routing puts the leading and checking agents on the heavy route', () => {
  const agents = compileAgents(prompts, 'vantle-flash', { team: true, workRouting: true });
  const models = modelOf(agents);
  for (const name of ['build', 'scout', 'finisher', 'verifier', 'verifier-visual']) expect(models[name]).toBe('vantle-heavy');
  expect(agents.build?.system?.endsWith(VERIFIER_PICK)).toBe(true);
});

test('a chained command is refused to the verifier although it starts like an allowed one', () => {
  const rules = compileAgents(prompts, 'vantle-flash', { team: true }).verifier?.permissions ?? [];
  const effect = (command: string) =>
    rules.findLast(({ action, resource }) => {
      // Escapes what is special in a regular expression except `*`, which then becomes `.*`; the
      // `s` flag lets it run across line breaks.
      const pattern = resource.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '.*');
      return (action === 'shell' || action === '*') && new RegExp(`^${pattern}$`, 's').test(command);
    })?.effect;
  // `npm test && rm x` matches the allowed `npm test*` but also the later `*&&*`, so it is denied.
  // `curl x` matches only the opening deny of everything.
  expect(['npm test', 'npm test && rm x', 'npm test > log', 'ls `id`', 'curl x'].map(effect)).toEqual(['allow', 'deny', 'deny', 'deny', 'deny']);
});

test('the pattern lists are complete', () => {
  // 117 is 4 `test` patterns, 77 for the scripts (7 scripts with 11 patterns each), 23 single
  // commands and the 13 of `SHELL_ALLOW`.
  expect([VERIFY_SHELL, SHELL_ALLOW].map((list) => list.length)).toEqual([117, 13]);
});
