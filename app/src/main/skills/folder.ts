/** The skills folder as one thing: everything that reads or changes it shares one view of where the skills are. */
import { join } from 'node:path';
import { changes as onDisk } from './disk';
import { createInstaller } from './install';
import { createLibrary } from './library';
import { createShelf, type ShelfOptions } from './shelf';
import { createSync } from './sync';

type SkillsFolderOptions = Pick<ShelfOptions, 'home' | 'skillsHome'> & Partial<ShelfOptions>;

const blockFor = (ms: number) => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);

export function createSkillsFolder({ home, skillsHome, changes = onDisk, now = Date.now, pause = blockFor }: SkillsFolderOptions) {
  const shelf = createShelf({ home, skillsHome, changes, now, pause });
  const library = createLibrary(shelf);
  const installer = createInstaller(shelf, library);
  const { sync, cleanView } = createSync(shelf, library, { indexFile: join(home, 'engine', 'session-index.json') });
  return {
    /** The folder that the agent reads, and its neighbours. */
    home: shelf.home,
    places: shelf.places,
    sync,
    cleanView,
    ...library,
    ...installer,
  };
}

export type SkillsFolder = ReturnType<typeof createSkillsFolder>;
