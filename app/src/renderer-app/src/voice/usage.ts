/** Adds up the tokens that the live voice reports. */
import type { TokenTotals } from './transport';

export interface UsageMetadata {
  promptTokensDetails?: readonly { modality?: string; tokenCount?: number }[];
  responseTokensDetails?: readonly { modality?: string; tokenCount?: number }[];
  thoughtsTokenCount?: number;
}

export const NO_TOKENS: TokenTotals = { audioIn: 0, textIn: 0, audioOut: 0, textOut: 0 };

/**
 * Works on a copy, so the shared NO_TOKENS can be the starting total of each call without being
 * changed.
 */
export function addUsage(total: TokenTotals, usage?: UsageMetadata | null): TokenTotals {
  const next = { ...total };
  // Whatever is not marked AUDIO counts as text, even without a modality: AUDIO 100 and TEXT 20
  // add 100 to audioIn and 20 to textIn.
  for (const { modality, tokenCount = 0 } of usage?.promptTokensDetails ?? []) next[modality === 'AUDIO' ? 'audioIn' : 'textIn'] += tokenCount;
  for (const { modality, tokenCount = 0 } of usage?.responseTokensDetails ?? []) next[modality === 'AUDIO' ? 'audioOut' : 'textOut'] += tokenCount;
  // Thinking is counted as text output.
  next.textOut += usage?.thoughtsTokenCount ?? 0;
  return next;
}
