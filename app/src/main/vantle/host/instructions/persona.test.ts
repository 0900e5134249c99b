/*
 * Checks the agents that `desktopAgents` makes for one agent and for a team, and the form of both
 * standing texts, by comparing prompts and permission rules alone.
 */
import { expect, test } from 'vitest';
import { DEFAULT_PERSONA, desktopAgents, RULE_BOOK } from './persona';

test('one agent holds persona and rules; a team gets the rules with its messages', () => {
  // Any mode but "team" takes the single-agent path, so an unknown word will do.
  const single = desktopAgents({ mode: 'odd' });
  expect(single).toEqual({ build: { system: `${DEFAULT_PERSONA}\n\n${RULE_BOOK}` }, plan: { system: `${DEFAULT_PERSONA}\n\n${RULE_BOOK}` } });

  const team = desktopAgents({ mode: 'team', persona: 'P', approval: 'edit' });
  expect(team.plan).toEqual({ system: 'P' });
  expect(team.build?.system).toMatch(/^P\n\n# Leading a team/);
  expect(team.builder?.system?.startsWith(`P\n\n${RULE_BOOK}\n\n`)).toBe(true);
  expect(team.finisher?.permissions).toContainEqual({ action: 'agent-vantle-documents_*', resource: '*', effect: 'allow' });
});

test('who is asked for commands is asked for the tests of a team, too', () => {
  // The pattern keeps the verifier's rules for `npm test*` and `*>*`: the first follows the
  // approval mode, the second stays denied in both.
  const effects = (approval: 'ask' | 'edit') =>
    desktopAgents({ mode: 'team', approval })
      .verifier?.permissions?.filter(({ resource }) => /^(?:npm test\*|\*>\*)$/.test(resource))
      .map(({ effect }) => effect);
  expect([effects('ask'), effects('edit')]).toEqual([
    ['ask', 'deny'],
    ['allow', 'deny'],
  ]);
});

test('a check whose tool is missing must not fail the work of a team', () => {
  const verifier = (has: (name: string) => boolean) => desktopAgents({ mode: 'team', has }).verifier?.system;
  expect(verifier((tool) => tool !== 'page_check')).not.toContain('page_check');
  expect(verifier(() => true)).toContain('`page_check`');
});

test('the texts keep their form', () => {
  // One line for each entry of the persona.
  expect(DEFAULT_PERSONA.split('\n')).toHaveLength(25);
  expect(RULE_BOOK).toMatch(/^Rules for every reply: [^\n]+$/);
});
