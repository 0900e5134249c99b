/** Permission rules: what a pattern matches, and which rule decides. */
import type { Effect, PermissionMap, PermissionRule } from '@agent-vantle/contract/wire';

/**
 * `*` is any text, line breaks included, `?` one character; the whole text must match.
 * Two pointers in place of a regular expression: commands are long, and several stars make one backtrack for minutes.
 */
export function matches(pattern: string, text: string): boolean {
  let at = 0;
  let position = 0;
  let star = -1;
  let resume = 0;
  while (position < text.length) {
    if (pattern[at] === '*') {
      star = at++;
      resume = position;
    } else if (at < pattern.length && (pattern[at] === '?' || pattern[at] === text[position])) {
      at++;
      position++;
    } else if (star >= 0) {
      at = star + 1;
      position = ++resume;
    } else return false;
  }
  while (pattern[at] === '*') at++;
  return at === pattern.length;
}

// Older rule sets call the command tool "bash".
const actionMatches = (pattern: string, action: string) => matches(pattern === 'bash' ? 'shell' : pattern, action);

export function rulesFromMap(map: PermissionMap = {}): PermissionRule[] {
  return Object.entries(map).flatMap(([action, effect]) =>
    typeof effect === 'string' ? [{ action, resource: '*', effect }] : Object.entries(effect).map(([resource, value]) => ({ action, resource, effect: value })),
  );
}

export const ruleCovers = (rule: PermissionRule, action: string, resource: string): boolean =>
  actionMatches(rule.action, action) && matches(rule.resource, resource);

/** The last matching rule decides; without one the person is asked. */
export function effectOf(rules: readonly PermissionRule[], action: string, resource: string): Effect {
  return rules.findLast((rule) => ruleCovers(rule, action, resource))?.effect ?? 'ask';
}

/** An "always" answer turns a question into a yes; it never lifts a ban. */
export function decide(rules: readonly PermissionRule[], remembered: readonly PermissionRule[], action: string, resources: readonly string[]): Effect {
  const effects = (resources.length ? resources : ['*']).map((resource) => {
    const effect = effectOf(rules, action, resource);
    const known = effect === 'ask' && remembered.some((each) => each.action === action && matches(each.resource, resource));
    return known ? 'allow' : effect;
  });
  return effects.includes('deny') ? 'deny' : effects.includes('ask') ? 'ask' : 'allow';
}

/** A tool is kept from the model when nothing after its ban lets any use of it through. */
export function isOffered(rules: readonly PermissionRule[], action: string): boolean {
  const last = rules.findLast((each) => actionMatches(each.action, action));
  return !(last?.effect === 'deny' && last.resource === '*');
}

export function isRule(value: unknown): value is PermissionRule {
  const rule = value as PermissionRule | null;
  return (
    typeof rule === 'object' &&
    rule !== null &&
    typeof rule.action === 'string' &&
    typeof rule.resource === 'string' &&
    ['allow', 'ask', 'deny'].includes(rule.effect)
  );
}
