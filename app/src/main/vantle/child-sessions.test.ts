/*
 * Checks how a chat and the helper sessions under it work as one. Events go through a router that
 * knows each session's parent, and a wait built on that router holds the end of the root's turn
 * until its helpers are done. The last two tests stand apart from it: one merges the helpers'
 * steps into the root's plan, the other turns the scope named in a brief into edit rules for the
 * helper.
 */
import type { EngineEvent, EngineEventType, Todo } from '@agent-vantle/contract';
import { expect, test } from 'vitest';
import { createScopeGuard, scopeFromPrompt, scopeRules } from './agents/scope';
import { chatPlan, createChildRouter, createHelperWait } from './child-sessions';

const event = (type: EngineEventType, sessionId: string, data: object = {}) => ({ type, sessionId, at: 0, data }) as EngineEvent;

/**
 * A root with two helpers, one of which has a helper of its own, so that events must climb two
 * levels.
 */
function family() {
  const router = createChildRouter();
  const born = (child: string, parentID: string) => router.note(event('session.created', child), { data: { parentID } });
  born('helper', 'root');
  born('second', 'root');
  born('grandchild', 'helper');
  return { router, born };
}

test('what a helper asks reaches the top chat, and the answer finds the helper', () => {
  const { router, born } = family();
  const asked = router.route(event('question.requested', 'grandchild', { questionId: 'q1' }));
  expect(asked).toMatchObject({ sessionId: 'root', data: { questionId: 'q1', fromSessionId: 'grandchild' } });
  expect(router.sessionFor('q1', 'root')).toBe('grandchild');
  expect(router.sessionFor('q2', 'root')).toBe('root');
  const part = event('turn.part', 'helper');
  // What asks for nothing passes through as the same object, not a copy.
  expect(router.route(part)).toBe(part);

  // A session that names itself as parent is not taken for a child, or the climb would have no
  // end.
  born('root', 'root');
  expect(router.isChild('root')).toBe(false);
  // A chain of 25 parents: the climb stops after 20 steps, at c20, which bounds it for any chain.
  for (let depth = 0; depth < 25; depth += 1) born(`c${depth}`, `c${depth + 1}`);
  expect(router.rootOf('c0')).toBe('c20');
});

test('a root chat ends its turn only after its helpers', () => {
  let now = 0;
  const { router } = family();
  const wait = createHelperWait(router, () => now);
  const say = (type: EngineEventType, chat: string, data?: object) => wait.observe(event(type, chat, data));

  say('turn.started', 'helper');
  say('turn.started', 'grandchild');
  expect(say('turn.completed', 'root').hold).toBe(true);
  expect(say('turn.completed', 'helper').wake).toBeNull();
  // A failed step does not end the helper's turn, so the root goes on waiting.
  expect(say('turn.failed', 'grandchild', { step: true }).wake).toBeNull();
  expect(say('turn.failed', 'grandchild').wake).toBe('root');
  expect(say('turn.completed', 'root').hold).toBe(false);

  say('turn.started', 'helper');
  say('turn.completed', 'root');
  // The root has waited since 0. It is stale at exactly the limit, not a millisecond before, and
  // is reported once.
  now = 299_999;
  expect(wait.stale(300_000)).toEqual([]);
  now = 300_000;
  expect(wait.stale(300_000)).toEqual(['root']);
  expect(wait.stale(300_000)).toEqual([]);
});

test('a stopped root chat is not woken by its helpers', () => {
  const wait = createHelperWait(family().router);
  wait.observe(event('turn.started', 'helper'));
  wait.observe(event('turn.completed', 'root'));
  // Releasing hands back the helpers that still run and ends the wait, so their later end wakes
  // nobody.
  expect(wait.release('root')).toEqual({ held: true, helpers: ['helper'] });
  expect(wait.observe(event('turn.interrupted', 'helper')).wake).toBeNull();
});

// Helpers' steps go after the one in progress, else after the last finished one, else after the
// first. Their ids carry the helper's index, so equal ids of two helpers don't clash.
test("helpers' steps stand where the root is working", () => {
  const todos = (text: string) =>
    text.split(' ').map((item): Todo => ({ id: item[0]!, content: item, status: item[1] === '+' ? 'completed' : item[1] === '>' ? 'in_progress' : 'pending' }));
  const ids = (root: Todo[], ...helpers: Todo[][]) => chatPlan(root, helpers).map(({ id }) => id);
  expect(ids(todos('A+ B> C'), todos('x'), todos('y'))).toEqual(['A', 'B', 'h0-x', 'h1-y', 'C']);
  expect(ids(todos('A+ B C'), todos('x'))).toEqual(['A', 'h0-x', 'B', 'C']);
  expect(ids(todos('A B'), todos('x'))).toEqual(['A', 'h0-x', 'B']);
  expect(chatPlan([], [todos('x')])).toEqual([{ id: 'h0-x', content: 'x', status: 'pending' }]);
});

test("a brief's output scope becomes the helper's edit rules", async () => {
  const prompt = 'Build it.\n  Output Scope : ./site/, docs\\notes.md, ../secret, /abs/*\nGo.';
  const scope = scopeFromPrompt(prompt);
  // Backslashes become slashes, a leading "./" or "/" is dropped, and a path that climbs out with
  // ".." is left out.
  expect(scope).toEqual(['site/', 'docs/notes.md', 'abs/*']);
  expect(scopeFromPrompt('The output scope: all')).toBeNull();
  // The general denial comes first and the allowed paths after it; a folder becomes a pattern for
  // what is in it.
  expect(scopeRules(scope!, 'ask').map(({ resource, effect }) => `${resource} ${effect}`)).toEqual(['* deny', 'site/* ask', 'docs/notes.md ask', 'abs/* ask']);

  const patched: string[] = [];
  let enabled = false;
  const guard = createScopeGuard({ enabled: () => enabled, patch: async (chat, rules) => patched.push(`${chat} ${rules.length}`), log: () => {} });
  const call = event('turn.part', 'root', { part: { kind: 'tool', id: 'c1', tool: 'subagent', status: 'running', input: { prompt, description: 'Site' } } });
  const started = { id: 'helper', parentId: 'root', title: 'Site' };
  guard.observe(call);
  enabled = true;
  guard.helperStarted(started);
  guard.observe(call);
  guard.observe(call);
  guard.helperStarted(started);
  guard.helperStarted({ ...started, id: 'other' });
  // Lets the pending promise callbacks run. Repeated events must still give one patch, with the
  // denial and three paths making 4 rules, and the second helper gets none.
  await Promise.resolve();
  expect(patched).toEqual(['helper 4']);
});
