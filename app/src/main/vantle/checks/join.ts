/** Joins the checks of turns: all of them hear of a chat's work, and the first whose job it is judges its end. */
import { messageOf } from '../host/errors';
import type { TurnChecks, TurnChecksFactory } from '../host/options';

export function joinChecks(factories: TurnChecksFactory[]): TurnChecksFactory {
  return (host) => {
    const checks = factories.map((create) => create(host));

    /** One check's fault must not keep the others, or the chat, from going on. */
    function each(run: (check: TurnChecks) => void): void {
      for (const check of checks) {
        try {
          run(check);
        } catch (error) {
          host.log(`turn check: ${messageOf(error)}`);
        }
      }
    }

    return {
      observe: (event, frame) => each((check) => check.observe?.(event, frame)),
      prompted: (prompt, opens) => each((check) => check.prompted?.(prompt, opens)),
      broken: (chat) => each((check) => check.broken?.(chat)),
      toolReady: (chat, kit) => each((check) => check.toolReady?.(chat, kit)),
      async prepare(prompt) {
        const notes: string[] = [];
        for (const check of checks) {
          const note = await check.prepare?.(prompt).catch((error) => host.log(`turn check: ${messageOf(error)}`));
          if (note) notes.push(note);
        }
        return notes.join('\n\n');
      },
      async completed(chat) {
        for (const check of checks) {
          const verdict = await check.completed?.(chat).catch((error) => void host.log(`turn check: ${messageOf(error)}`));
          if (verdict) return verdict;
        }
        return undefined;
      },
    };
  };
}
