/** What a skill's folder may be called, and the names of copies that are on their way in or out. */
import { randomUUID } from 'node:crypto';

export const NAME_RE = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;

/** `new`: a copy being put in place; `old`: one being thrown away; `kept`: one on its way to where it is kept. */
export type StagingKind = 'new' | 'old' | 'kept';

/** Only a real id marks a copy of ours: a person may well call a folder `report.new-style`. */
const STAGED = /^(.+)\.(new|old|kept)-([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})$/;

export function stagedName(entry: string): { name: string; kind: StagingKind; id: string } | null {
  const found = STAGED.exec(entry);
  return found && { name: found[1]!, kind: found[2] as StagingKind, id: found[3]! };
}

export const stagingName = (name: string, kind: StagingKind, id: string = randomUUID()): string => `${name}.${kind}-${id}`;

export const validName = (name: unknown): name is string => typeof name === 'string' && NAME_RE.test(name) && !stagedName(name);
