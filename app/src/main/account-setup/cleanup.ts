/** Takes back what accounts that no longer count have set up on this computer, one after the other. */
import type { CleanupReason, SyncHost } from './sync';
import type { AccountSync } from './sync-state';

export type Cleanup = ReturnType<typeof createCleanup>;

export function createCleanup(host: SyncHost, accounts: ReadonlyMap<string, AccountSync>, save: () => void) {
  // A queue in order of arrival. An entry leaves it after its account is revoked and saved, so a
  // failure at any point keeps it for the next run.
  const waiting: { accountId: string; reason: CleanupReason; held: boolean }[] = [];
  let done: Promise<void> = Promise.resolve();
  let isClean = true;

  function hold(entry: (typeof waiting)[number]): void {
    host.invalidateAccount(entry.accountId);
    // Reached only if invalidateAccount didn't throw; otherwise the entry stays unheld and cleanUp
    // tries again before it revokes.
    entry.held = true;
  }

  function add(id: string, reason: CleanupReason): void {
    const entry = { accountId: id, reason, held: false };
    waiting.push(entry);
    try {
      hold(entry);
    } catch {
      isClean = false; // the clean-up holds it again
    }
  }

  async function cleanUp(): Promise<void> {
    try {
      // The head is read anew each time, so entries added during an await are done in the same
      // run. A failing entry stays at the head and is where the next run begins.
      for (let entry = waiting[0]; entry; entry = waiting[0]) {
        if (!entry.held) hold(entry);
        await host.revokeAccount(entry.accountId, entry.reason);
        const account = accounts.get(entry.accountId);
        if (account) account.bindings = {};
        save();
        waiting.shift();
      }
      isClean = true;
    } catch (error) {
      isClean = false;
      throw new Error('Owned catalog cleanup incomplete', { cause: error });
    }
  }

  function join(): Promise<void> {
    // Passed for both outcomes, so a run waits for the one before it and starts even if that
    // failed. Two runs never overlap.
    done = done.then(cleanUp, cleanUp);
    done.catch(() => {}); // each round looks at it again
    return done;
  }

  return {
    add,
    join,
    done: () => done,
    isClean: () => isClean,
  };
}
