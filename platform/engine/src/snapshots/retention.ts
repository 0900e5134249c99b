import { mkdir, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createGit } from './git';

const DAY = 24 * 3_600_000;
/** A folder where no chat changed anything is forgotten after this time. */
const UNUSED = 14 * DAY;
const TIDY_EVERY = 7 * DAY;
/** States younger than this may belong to a turn that goes on. */
const RECENT = 3 * DAY;
/** Says since when there may be states of a deleted chat. */
const FORGOTTEN = 'forgotten';

/** Git keeps what a reference names. These are ours, one for each chat and state. */
const references = (gitDir: string, chat = '') => join(gitDir, 'refs', 'chats', chat);

export async function keepState(gitDir: string, chat: string, state: string): Promise<void> {
  await mkdir(references(gitDir, chat), { recursive: true });
  await writeFile(join(references(gitDir, chat), state), `${state}\n`);
}

const repositories = async (root: string) => (await readdir(root).catch(() => [])).map((name) => join(root, name)); // no folder was recorded yet

export async function forgetChat(root: string, chat: string): Promise<void> {
  for (const gitDir of await repositories(root)) {
    if ((await age(references(gitDir, chat), Date.now())) === Number.POSITIVE_INFINITY) continue;
    await rm(references(gitDir, chat), { recursive: true, force: true });
    await writeFile(join(gitDir, FORGOTTEN), '');
  }
}

const age = (path: string, now: number) =>
  stat(path).then(
    (found) => now - found.mtimeMs,
    () => Number.POSITIVE_INFINITY,
  );

/** Removes file states that no chat can go back to any more; those of the last days stay in any case. */
export async function removeOldStates(root: string, isInUse: (gitDir: string) => boolean, now = Date.now()): Promise<void> {
  for (const gitDir of await repositories(root)) {
    const lastUse = await age(join(gitDir, 'index'), now);
    const chats = await readdir(references(gitDir)).catch(() => []); // nothing was changed here yet
    const forgotten = await age(join(gitDir, FORGOTTEN), now);
    const isForgotten = Number.isFinite(forgotten);
    if (!chats.length && (lastUse > UNUSED || isForgotten) && !isInUse(gitDir)) {
      // In one step, should a chat begin to work there just now.
      await rename(gitDir, `${gitDir}.old`);
      await rm(`${gitDir}.old`, { recursive: true, force: true });
      continue;
    }
    const stamp = join(gitDir, 'tidied');
    const isDue = isForgotten && forgotten > RECENT;
    if (!isDue && (await age(stamp, now)) < TIDY_EVERY) continue;
    const git = createGit({ gitDir, workTree: gitDir });
    // Packed references could not be removed as files.
    await git.run(['-c', 'gc.packRefs=false', '-c', 'pack.threads=1', 'gc', '--quiet', '--prune=3.days.ago'], { timeout: 600_000 });
    await writeFile(stamp, '');
    if (isDue) await rm(join(gitDir, FORGOTTEN), { force: true });
  }
}
