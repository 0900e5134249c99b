/** Keeps the skills folder in step with the skills that ship with the application, and its hands off everything else there. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf, record } from '@agent-vantle/contract/reading';
import { readJson } from '../programs/json-file';
import { createCleanView } from './clean-view';
import { contentDigest, fingerprint, holdsSkill, present } from './disk';
import { type GateOptions, gateAllows, gateContext } from './gates';
import type { Library } from './library';
import { validName } from './names';
import { untouched } from './records';
import type { Shelf } from './shelf';

export interface SyncReport {
  installed: string[];
  updated: string[];
  /** Copies that the person edited. */
  kept: string[];
  skipped: string[];
  gated: string[];
  /** Entries of the person's folder that can't be opened. */
  blocked: string[];
  /** No longer shipped. */
  removed: string[];
}

export function createSync(shelf: Shelf, library: Library, { indexFile }: { indexFile: string }) {
  const { records, live, parked } = shelf;
  const cleanView = createCleanView(shelf);

  const recentFolders = () => {
    const { recentFolders: folders } = record(readJson(indexFile));
    return Array.isArray(folders) ? folders.map((folder) => record(folder).path) : [];
  };

  function sync(shipped: string, log?: (line: string) => void, options: GateOptions = {}): SyncReport {
    const report: SyncReport = { installed: [], updated: [], kept: [], skipped: [], gated: [], blocked: [], removed: [] };
    if (!existsSync(shipped)) return report;
    shelf.changes.makeFolder(shelf.places.configured);
    report.blocked = cleanView(log).blocked;
    shelf.changes.makeFolder(shelf.home());
    shelf.tidy();

    const manifest = shelf.readManifest();
    const state = records.readState();
    const disabled = new Set(state.disabled);
    const gated = new Set(state.gated);
    const context = gateContext(state, recentFolders, options);
    const failures: string[] = [];
    let gateMoved = false;

    function setGated(name: string, on: boolean): void {
      if (on) gated.add(name);
      else gated.delete(name);
      gateMoved = true;
      records.writeState({ gated: [...gated] });
    }

    /** Written before the copy is in its place: an entry without a copy means nothing, a copy without one would count as the person's. */
    function recordCopy(name: string, source: string): void {
      manifest.set(name, { fingerprint: fingerprint(source), installedAt: new Date(shelf.now()).toISOString(), digest: contentDigest(source) });
      shelf.writeManifest(manifest);
    }

    /** Puts a skill out of the way that can't be used here; false when it has to stay. */
    function parkGated(name: string): boolean {
      if (!present(live(name))) return true;
      if (!manifest.has(name)) report.skipped.push(name);
      else if (!untouched(live(name), name, manifest)) report.kept.push(name);
      else {
        try {
          library.park(name);
          return true;
        } catch {
          report.skipped.push(name);
        }
      }
      return false;
    }

    function update(name: string, source: string): void {
      const current = fingerprint(live(name));
      const entry = manifest.get(name);
      if (!entry) report.skipped.push(name);
      else if (current !== entry.fingerprint) {
        // An update that was stopped before it was written down looks like an edit, but for its contents.
        if (current === fingerprint(source) && contentDigest(live(name)) === contentDigest(source)) recordCopy(name, source);
        else report.kept.push(name);
      } else if (current === fingerprint(source)) return;
      else if (!untouched(live(name), name, manifest)) report.kept.push(name);
      else if (shelf.replaceDir(source, live(name))) {
        recordCopy(name, source);
        report.updated.push(name);
      } else report.skipped.push(name);
    }

    function bring(name: string, source: string): void {
      if (!gateAllows(name, context)) {
        if (!gated.has(name)) {
          if (!parkGated(name)) return;
          setGated(name, true);
        }
        report.gated.push(name);
        report.skipped.push(name);
        return;
      }
      if (gated.has(name)) {
        if (present(parked(name)) && !present(live(name))) shelf.move(parked(name), live(name));
        setGated(name, false);
      }
      if (present(live(name))) update(name, source);
      else if (present(parked(name))) {
        disabled.add(name);
        records.writeState({ disabled: [...disabled] });
      } else {
        recordCopy(name, source);
        shelf.placeDir(source, live(name));
        report.installed.push(name);
      }
    }

    function retire(name: string): void {
      if (validName(name)) {
        if (disabled.has(name) || present(join(shipped, name))) return;
        if (present(live(name))) {
          if (!untouched(live(name), name, manifest)) return void report.kept.push(name);
          shelf.throwAway(live(name));
          report.removed.push(name);
        }
      }
      manifest.delete(name);
      shelf.writeManifest(manifest);
    }

    /** One skill that can't be read or written is no reason to do without the others. */
    const attempt = (name: string, step: () => void) => {
      try {
        step();
      } catch (error) {
        report.skipped.push(name);
        failures.push(`${name} (${messageOf(error)})`);
      }
    };
    for (const name of readdirSync(shipped)) {
      const source = join(shipped, name);
      if (!disabled.has(name) && holdsSkill(source)) attempt(name, () => bring(name, source));
    }
    for (const name of [...manifest.keys()]) attempt(name, () => retire(name));

    const stillDisabled = [...disabled].filter((name) => present(live(name)) || present(parked(name)));
    if (stillDisabled.length < disabled.size) records.writeState({ disabled: stillDisabled });
    for (const name of manifest.keys()) if (!present(live(name)) && !present(parked(name))) manifest.delete(name);
    shelf.writeManifest(manifest);

    if (log) {
      const tell = (words: string, names: string[]) => names.length > 0 && log(`${words}: ${names.join(', ')}`);
      if (gateMoved) tell('Skills this machine cannot use, kept out of the way', report.gated);
      tell('Retired skills', report.removed);
      tell('Installed skills', report.installed);
      tell('Updated skills', report.updated);
      tell('Left your edited skills alone', report.kept);
      tell('Skills that could not be brought up to date', failures);
      for (const { name, path } of shelf.liveLeftovers()) {
        log(`Could not remove an old copy of ${name}; it is parked at ${path} and can be deleted by hand.`);
      }
    }
    return report;
  }

  return { sync, cleanView };
}
