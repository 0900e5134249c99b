/** What each model answer used, one JSON line each. */
import { appendFile, mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';

export interface UsageEntry {
  at: string;
  chat: string | null;
  purpose: string | null;
  model: string | null;
  /** Tokens; `input` leaves out those read from the cache. */
  input: number;
  cached: number;
  output: number;
  reasoning: number;
  firstByteMs: number;
  ms: number;
}

export function usageLog(file: string, log: (line: string) => void = () => {}): (entry: UsageEntry) => void {
  let last = Promise.resolve();
  return (entry) => {
    last = last
      .then(() => mkdir(dirname(file), { recursive: true, mode: 0o700 }))
      .then(() => appendFile(file, `${JSON.stringify(entry)}\n`, { mode: 0o600 }))
      .catch((error: Error) => log(`usage log: ${error.message}`));
  };
}

type Counts = { [key: string]: unknown } | undefined;
const count = (value: unknown) => (typeof value === 'number' && value >= 0 ? value : 0);

/** The token numbers of an answer in OpenAI form, whose `prompt_tokens` include the cached ones. */
export function tokensOf(answer: unknown): Pick<UsageEntry, 'model' | 'input' | 'cached' | 'output' | 'reasoning'> | null {
  const { usage, model } = (answer ?? {}) as { usage?: Counts; model?: unknown };
  if (!usage) return null;
  const cached = count((usage.prompt_tokens_details as Counts)?.cached_tokens);
  return {
    model: typeof model === 'string' ? model : null,
    input: Math.max(0, count(usage.prompt_tokens) - cached),
    cached,
    output: count(usage.completion_tokens),
    reasoning: count((usage.completion_tokens_details as Counts)?.reasoning_tokens),
  };
}
