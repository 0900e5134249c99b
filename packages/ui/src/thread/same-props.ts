/** Whether a view would show the same: lists and sets that are made anew each time count by what they hold. */
const same = (a: unknown, b: unknown): boolean => {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a) && Array.isArray(b)) return a.length === b.length && a.every((item, index) => Object.is(item, b[index]));
  return a instanceof Set && b instanceof Set && a.size === b.size && [...a].every((item) => b.has(item));
};

export function sameProps<P extends object>(before: P, after: P): boolean {
  const keys = Object.keys(after) as (keyof P)[];
  return keys.length === Object.keys(before).length && keys.every((key) => same(before[key], after[key]));
}
