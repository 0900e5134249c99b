/** The skills on this computer: which there are, and switching one off, on or away. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SkillRow } from '@agent-vantle/contract';
import { messageOf, record } from '@agent-vantle/contract/reading';
import { parse } from '../../base/front-matter';
import { readJson } from '../programs/json-file';
import { contentDigest, holdsSkill, namesIn, present } from './disk';
import { validName } from './names';
import type { Shelf } from './shelf';

/** Where an installed skill came from, in its own folder. */
export const SOURCE_RECORD = '.agent-vantle-source.json';

export type InstalledSkill = Required<SkillRow>;

export type Answer = { ok: true; kept?: string } | { ok: false; error: string };

const INVALID: Answer = { ok: false, error: 'Invalid skill name.' };

function describe(folder: string): string {
  try {
    return parse(readFileSync(join(folder, 'SKILL.md'), 'utf8'))?.description ?? '';
  } catch {
    // A row without a description still lets the person see the skill and remove it.
    return '';
  }
}

export function createLibrary(shelf: Shelf) {
  const { places, records, live, parked } = shelf;

  const exists = (name: string) => ({ live: validName(name) && present(live(name)), parked: validName(name) && present(parked(name)) });

  function list(): InstalledSkill[] {
    const manifest = shelf.readManifest();
    const rows = new Map<string, InstalledSkill>();
    for (const [folder, enabled] of [
      [shelf.home(), true],
      [places.parked, false],
    ] as const) {
      for (const name of namesIn(folder)) {
        const path = join(folder, name);
        if (!validName(name) || !holdsSkill(path)) continue;
        const known = rows.get(name);
        if (known) {
          known.conflict = true;
          continue;
        }
        const { origin, installedAt } = record(readJson(join(path, SOURCE_RECORD)));
        rows.set(name, {
          name,
          path,
          enabled,
          conflict: false,
          description: describe(path),
          source: manifest.has(name) ? 'bundled' : 'user',
          origin: typeof origin === 'string' ? origin : null,
          installedAt: typeof installedAt === 'string' ? installedAt : null,
        });
      }
    }
    return [...rows.values()].sort((a, b) => a.name.localeCompare(b.name));
  }

  const setDisabled = (name: string, off: boolean) => {
    const others = records.readState().disabled.filter((known) => known !== name);
    records.writeState({ disabled: off ? [...others, name] : others });
  };

  /** Moves a live skill to the parked ones; one of that name there gives way. */
  function park(name: string): void {
    const aside = present(parked(name)) ? shelf.setAside(parked(name)) : null;
    try {
      shelf.move(live(name), parked(name));
    } catch (error) {
      if (aside) shelf.move(aside, parked(name));
      throw error;
    }
  }

  /** While the clean copy is in use, the person's folder still has a skill of that name, which would be back one day. */
  function dropOriginal(name: string, same: string): void {
    const original = join(places.configured, name);
    if (shelf.home() === places.configured || !present(original)) return;
    if (contentDigest(original) === contentDigest(same)) shelf.throwAway(original);
    else shelf.setAside(original);
  }

  function setEnabled(name: string, on: boolean): Answer {
    if (!validName(name)) return INVALID;
    const found = exists(name);
    if (on && found.live && found.parked) {
      return { ok: false, error: `Another skill called "${name}" is already in the skills folder. Remove that one first.` };
    }
    try {
      // A stop between the two steps leaves a parked skill that no list names: the next sync counts it as switched off.
      if (on) {
        setDisabled(name, false);
        if (found.parked) shelf.move(parked(name), live(name));
      } else {
        if (found.live) {
          park(name);
          dropOriginal(name, parked(name));
        }
        setDisabled(name, true);
      }
      return { ok: true };
    } catch (error) {
      if (on && found.parked) setDisabled(name, true);
      return { ok: false, error: `Could not move the skill: ${messageOf(error)}` };
    }
  }

  function remove(name: string): Answer {
    if (!validName(name)) return INVALID;
    if (shelf.readManifest().has(name)) return { ok: false, error: 'Bundled skills cannot be removed; disable it instead.' };
    const copies = [...new Set([live(name), parked(name), join(places.configured, name)])].filter(present);
    if (copies.length === 0) return { ok: false, error: 'No such skill.' };
    try {
      // One press does it, and it may be the only copy of what somebody wrote.
      const [kept] = copies.map((copy) => shelf.setAside(copy));
      setDisabled(name, false);
      return { ok: true, kept };
    } catch (error) {
      return { ok: false, error: `Could not delete the skill: ${messageOf(error)}` };
    }
  }

  /** Takes the parked copy away; the live one of that name counts from now on. */
  function unpark(name: string, dispose: (path: string) => unknown): void {
    if (!validName(name)) return;
    if (present(parked(name))) dispose(parked(name));
    setDisabled(name, false);
  }

  return { list, exists, setEnabled, remove, park, unpark };
}

export type Library = ReturnType<typeof createLibrary>;
