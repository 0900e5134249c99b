/** Whether two records that crossed the bridge say the same. Plain data only. */
export function sameContent(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null || Array.isArray(a) !== Array.isArray(b)) return false;
  if (Array.isArray(a)) return a.length === (b as unknown[]).length && a.every((item, index) => sameContent(item, (b as unknown[])[index]));
  const keys = Object.keys(a);
  if (keys.length !== Object.keys(b).length) return false;
  return keys.every((key) => Object.hasOwn(b, key) && sameContent((a as Record<string, unknown>)[key], (b as Record<string, unknown>)[key]));
}

/** The loaded list, with every record that did not change kept as the object it was. */
export function keepIdentity<T extends { id: string }>(before: T[] | undefined, loaded: T[]): T[] {
  if (!before || before.length === 0) return loaded;
  const known = new Map(before.map((record) => [record.id, record]));
  const next = loaded.map((record) => {
    const old = known.get(record.id);
    return old && sameContent(old, record) ? old : record;
  });
  return next.length === before.length && next.every((record, index) => record === before[index]) ? before : next;
}
