// One running application for each data folder. The lock is a link whose text names its holder, made in one step; a
// second launch leaves its command line in a folder that the holder watches.
import {
  existsSync,
  type FSWatcher,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';

const LOOK_MS = 500;

export interface Launch {
  argv: string[];
  cwd: string;
  data?: unknown;
}

export interface InstanceLock {
  /** False when another instance holds the lock; it has then been told of this launch. */
  take(launch: Launch): boolean;
  held(): boolean;
  release(): void;
}

/** A process id alone may by now belong to another program; its start time tells them apart. */
function identity(pid: number): string | undefined {
  try {
    process.kill(pid, 0);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EPERM') return undefined;
  }
  if (!existsSync('/proc/self/stat')) return String(pid);
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    return `${pid}-${stat.slice(stat.lastIndexOf(')') + 2).split(' ')[19]}`;
  } catch {
    return undefined;
  }
}

export function createInstanceLock(folder: () => string, onLaunch: (launch: Launch) => void): InstanceLock {
  let lock: string | undefined;
  let watcher: FSWatcher | undefined;

  const holder = (file: string): string | undefined => {
    try {
      return readlinkSync(file);
    } catch {
      return undefined;
    }
  };

  function acquire(file: string): boolean {
    for (;;) {
      try {
        symlinkSync(identity(process.pid)!, file);
        return true;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      }
      const seen = holder(file);
      if (seen === undefined) continue;
      if (identity(Number.parseInt(seen, 10)) === seen) return seen === identity(process.pid);
      // The holder is dead. Whoever moves its link away tries again; a link taken by mistake goes back.
      const aside = `${file}.${process.pid}`;
      try {
        renameSync(file, aside);
      } catch {
        continue;
      }
      if (holder(aside) !== seen) renameSync(aside, file);
      else unlinkSync(aside);
    }
  }

  function listen(inbox: string) {
    const collect = () => {
      for (const name of readdirSync(inbox).sort()) {
        if (!name.endsWith('.json')) continue;
        const file = join(inbox, name);
        const text = readFileSync(file, 'utf8');
        rmSync(file);
        onLaunch(JSON.parse(text) as Launch);
      }
    };
    // What lies there was meant for an instance that is gone.
    rmSync(inbox, { recursive: true, force: true });
    // A second launch may have made it anew just now.
    mkdirSync(inbox, { recursive: true, mode: 0o700 });
    try {
      watcher = watch(inbox, collect);
      watcher.unref();
    } catch {
      // The system has no watch left to give: someone else uses them all.
      setInterval(collect, LOOK_MS).unref();
    }
  }

  return {
    take(launch) {
      if (lock) return true;
      const base = folder();
      mkdirSync(base, { recursive: true, mode: 0o700 });
      const file = join(base, 'instance-lock');
      const inbox = join(base, 'launches');
      if (acquire(file)) {
        lock = file;
        listen(inbox);
        return true;
      }
      const name = join(inbox, `${Date.now()}-${process.pid}`);
      mkdirSync(inbox, { recursive: true, mode: 0o700 });
      writeFileSync(`${name}.part`, JSON.stringify(launch), { mode: 0o600 });
      renameSync(`${name}.part`, `${name}.json`);
      return false;
    },
    held: () => lock !== undefined,
    release() {
      watcher?.close();
      if (lock && holder(lock) === identity(process.pid)) rmSync(lock, { force: true });
      lock = undefined;
    },
  };
}
