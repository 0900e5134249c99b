/** Chooses the folder that the agent reads: the person's own, or a clean copy while some of its entries can't be opened. */
import { join } from 'node:path';
import { contentDigest, lastChange, namesIn, present, readable, unreadableNames } from './disk';
import { stagedName } from './names';
import { untouched } from './records';
import type { Shelf } from './shelf';

export interface CleanView {
  root: string;
  blocked: string[];
}

type Log = (line: string) => void;

export function createCleanView(shelf: Shelf) {
  const { places, changes, records, manifests } = shelf;

  /** Out of the way, never deleted: what can't be opened may be a link to a drive that is not there just now. */
  function evict(name: string): boolean {
    let aside = join(places.unreadable, name);
    while (present(aside)) aside += '-2';
    try {
      changes.makeFolder(places.unreadable);
      changes.rename(join(places.configured, name), aside);
      return true;
    } catch {
      return false;
    }
  }

  function returnReadable(log: Log): void {
    for (const name of namesIn(places.unreadable)) {
      const [aside, back] = [join(places.unreadable, name), join(places.configured, name)];
      if (!readable(aside) || present(back)) continue;
      changes.rename(aside, back);
      log(`${name} can be opened again and is back in the skills folder.`);
    }
  }

  /** Skills that came or changed while the clean copy was in use move to the person's folder; of two that differ the later one stays. */
  function bringBack(log: Log): void {
    const copies = namesIn(places.fallback).filter((name) => !stagedName(name));
    if (copies.length === 0) return;
    const manifest = records.readManifest(manifests.fallback);
    for (const name of copies) {
      const [copy, own] = [join(places.fallback, name), join(places.configured, name)];
      try {
        if (untouched(copy, name, manifest) || (present(own) && contentDigest(own) === contentDigest(copy))) {
          changes.remove(copy);
          continue;
        }
        if (present(own)) {
          const earlier = lastChange(own) > lastChange(copy) ? copy : own;
          log(`There were two versions of ${name}; the earlier one is kept at ${shelf.setAside(earlier)}.`);
        }
        if (!present(own)) shelf.move(copy, own);
      } catch {
        // It stays in the copy, and the next start tries again.
      }
    }
  }

  return function cleanView(log: Log = () => {}, { repair = true }: { repair?: boolean } = {}): CleanView {
    if (repair) returnReadable(log);
    const found = unreadableNames(places.configured);
    const blocked = repair ? found.filter((name) => !evict(name)) : found;
    const moved = found.filter((name) => !blocked.includes(name));
    if (moved.length > 0) log(`Skills that can't be opened were moved to ${places.unreadable}: ${moved.join(', ')}`);

    if (blocked.length === 0) {
      if (shelf.home() !== places.configured) log(`The skills folder is readable again; using ${places.configured}.`);
      shelf.use(places.configured);
      if (repair) bringBack(log);
      return { root: places.configured, blocked };
    }

    shelf.use(places.fallback);
    changes.makeFolder(places.fallback);
    const [here, there] = [records.readManifest(manifests.configured), records.readManifest(manifests.fallback)];
    for (const name of namesIn(places.configured)) {
      const [own, copy] = [join(places.configured, name), join(places.fallback, name)];
      if (blocked.includes(name) || stagedName(name) || present(copy) || !readable(own)) continue;
      try {
        shelf.placeDir(own, copy);
        const entry = here.get(name);
        if (entry) there.set(name, entry);
      } catch {
        // The clean copy does without it.
      }
    }
    records.writeManifest(manifests.fallback, there);
    const count = `${blocked.length} ${blocked.length === 1 ? 'entry' : 'entries'}`;
    const names = blocked.join(', ');
    log(
      repair
        ? `The skills folder holds ${count} Windows will not let this app open or delete (${names}); using ${places.fallback} until they are gone. Close Agent Vantle and any agent terminal, then run: rmdir /s /q "${join(places.configured, blocked[0]!)}"`
        : `The skills folder holds ${count} this process cannot open (${names}); left as they are, reading a clean copy at ${places.fallback} instead.`,
    );
    return { root: places.fallback, blocked };
  };
}
