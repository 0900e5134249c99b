/** What the window does with files: each operation ends in the main process, and a refusal is told as a toast. */
import type { EngineApi, Wrapped } from '@agent-vantle/contract';
import { call, host } from './bridge';
import { hostErrorText } from './host-errors';
import { t } from './i18n';
import { toast } from './store';

export function tellFailure(error: unknown): void {
  toast((error instanceof Error && error.message && hostErrorText(error.message)) || t('Something went wrong.'));
}

/** The answer, or undefined after the person was told why there is none. */
export async function attempt<T>(operation: (engine: EngineApi) => Promise<Wrapped<T>>): Promise<T | undefined> {
  try {
    return await call(operation(host().engine));
  } catch (error) {
    tellFailure(error);
    return undefined;
  }
}

export async function saveCopy(folder: string, path: string, choose: boolean): Promise<void> {
  const copy = await attempt((engine) => engine.saveFileCopy(folder, path, choose));
  if (copy) toast(t('Saved a copy to {path}', { path: copy }));
}

export async function saveFromWeb(address: string, chatId?: string): Promise<void> {
  try {
    const answer = await host().fileDownload(address, chatId, true);
    if (!answer.ok && answer.error) toast(answer.error);
  } catch (error) {
    tellFailure(error);
  }
}
