/** Sends turn-health flags to the service. No words of the person go with them, and nobody waits for the answer. */
import { repeatedDetail, type TurnFlag, turnFlags } from '../health';
import type { Page } from './page';

type Flag = TurnFlag | 'turn' | 'user_says_not_fixed';

export type HealthReports = ReturnType<typeof createHealthReports>;

export function createHealthReports(page: Page) {
  function report(chatId: string, flags: Flag[], detail = ''): void {
    for (const flag of flags) {
      const about = flag === 'repeated_failure' && detail ? { detail } : {};
      const sent = page.ask((engine) => engine.reportError({ message: `Turn health: ${flag}`, code: `turn_health:${flag}`, sessionId: chatId, ...about }));
      sent.catch(() => undefined); // a lost report is no one's problem
    }
  }
  return {
    report,
    reportTurn(chatId: string): void {
      const history = page.chat(chatId).messages;
      report(chatId, [...turnFlags(history), 'turn'], repeatedDetail(history));
    },
  };
}
