/** The new-chat screen's hints come one at a time, and none before the person has had a chat: the first task comes first. */
import type { Session } from '@agent-vantle/contract';

/** The first that is due shows. */
const ORDER = ['apps', 'team', 'computers'] as const;
export type HintName = (typeof ORDER)[number];

export const hints = {
  /** Whether each hint on the screen is due; null while that is still being found out. */
  window: { hints: {} as Partial<Record<HintName, boolean | null>> },
};

export function hintShows(
  { hints: due, sessions }: { hints: Partial<Record<HintName, boolean | null>>; sessions: readonly Session[] },
  name: HintName,
): boolean {
  return sessions.length > 0 && ORDER.find((each) => due[each] !== undefined && due[each] !== false) === name && due[name] === true;
}
