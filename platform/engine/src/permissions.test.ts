/*
 * Pins down how patterns match and how a list of rules becomes one decision. The matcher is tried
 * alone first; then a map is turned into an ordered rule list, and the decisions are read from it
 * with and without remembered answers.
 */
import type { PermissionRule } from '@agent-vantle/contract/wire';
import { describe, expect, it } from 'vitest';
import { decide, effectOf, isOffered, matches, rulesFromMap } from './permissions';

it.each([
  ['*', '', true],
  ['git *', 'git push\n--force', true],
  ['git *', 'git', false],
  ['rm -rf ?', 'rm -rf /', true],
  ['*.env', 'config/.env', true],
  ['*.env', '.env.example', false],
  ['*&&*rm*', 'cd a && ls && rm b', true],
  ['a+(b)[c]', 'a+(b)[c]', true],
  ['Git*', 'git status', false],
  ['site/*', 'site2/index.html', false],
])('%j against %j: %s', (pattern, text, result) => {
  expect(matches(pattern, text)).toBe(result);
});

it('matches long commands against many stars in no time', () => {
  // The text has no `b`, so the match must fail. The first five stars take nothing and the last
  // one walks the text once, because the matcher goes back to the latest star only.
  expect(matches('*a*a*a*a*a*b', 'a'.repeat(20_000))).toBe(false);
});

describe('rules', () => {
  // Order counts here: `git status > x` matches `git status*` and then `*>*`, so the later ban
  // wins.
  const rules = rulesFromMap({ '*': 'ask', read: 'allow', bash: { '*': 'ask', 'git status*': 'allow', '*>*': 'deny' }, webfetch: 'deny' });
  const remembered: PermissionRule[] = [{ action: 'shell', resource: '*', effect: 'allow' }];

  it.each([
    ['read', ['a.txt'], 'allow'],
    ['shell', ['git status'], 'allow'],
    ['shell', ['git status > x'], 'deny'],
    ['shell', ['npm test'], 'ask'],
    ['unheard_of', [], 'ask'],
    ['read', ['a', 'b'], 'allow'],
  ] as const)('%s %j: %s', (action, resources, effect) => {
    expect(decide(rules, [], action, resources)).toBe(effect);
  });

  it('turn a question into a yes by what was remembered, never a ban', () => {
    expect(decide(rules, remembered, 'shell', ['npm test'])).toBe('allow');
    expect(decide(rules, remembered, 'shell', ['npm test > x'])).toBe('deny');
    expect(effectOf([], 'shell', 'x')).toBe('ask');
  });

  it('keep a tool from the model only when its ban leaves no use of it', () => {
    const plan: PermissionRule[] = [...rules, { action: 'edit', resource: '*', effect: 'deny' }, { action: 'edit', resource: '*/plan.md', effect: 'allow' }];
    expect([isOffered(rules, 'webfetch'), isOffered(rules, 'shell'), isOffered(plan, 'edit')]).toEqual([false, true, true]);
  });
});
