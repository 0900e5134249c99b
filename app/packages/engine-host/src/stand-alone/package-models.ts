/** The account's model list, as the stand-alone host, its engine and a model picker want it. */
import { PROVIDER_ID } from '@agent-vantle/contract/wire';
import type { WorkRouteModel } from '../configuration';

export type ModelRow = WorkRouteModel;

export interface PickerRow {
  id: string;
  name: string;
  description: string;
  tier: unknown;
  available: boolean;
  reason: string | null;
  supportsImages: boolean;
}

/** The largest context and answer that a row may claim, in tokens. */
export const WORKING_WINDOW = 1_048_576;
export const DEFAULT_OUTPUT = 32_768;
/** Models that want their reasoning back with the next request. */
export const REASONING_ROUNDTRIP = ['vantle-flash', 'vantle-pro'];
/**
 * Up to 32 characters may follow the prefix, in lower case: vantle-pro passes, Vantle-Pro doesn't.
 * Only `modelsFrom` applies this pattern, so the picker can show ids that the engine's list leaves
 * out.
 */
const MODEL_ID = /^vantle-[a-z0-9-]{1,32}$/;

interface Listed {
  id: string;
  name?: unknown;
  description?: string;
  tier?: unknown;
  hidden?: unknown;
  legacy?: unknown;
  availability?: { available?: unknown; reason?: string } | null;
  supportsImages?: unknown;
  context_length?: unknown;
  max_output_tokens?: unknown;
}

/**
 * Takes a bare array or an object with the array under `data`. Null leaves the meaning of an
 * absent list to the caller: `modelsFrom` throws, `pickerModels` shows no rows.
 */
function listOf(payload: unknown): unknown[] | null {
  const list = Array.isArray(payload) ? payload : (payload as { data?: unknown } | null)?.data;
  return Array.isArray(list) ? list : null;
}

/**
 * The empty object stands in for a null entry, which then fails the id test instead of throwing.
 */
const shown = (entry: unknown): entry is Listed => {
  const { id, hidden, legacy } = (entry ?? {}) as Partial<Listed>;
  return typeof id === 'string' && !hidden && !legacy;
};

/**
 * Only a literal false closes a model; a missing or null `availability` leaves it open.
 */
const isAvailable = ({ availability }: Listed) => availability?.available !== false;
/**
 * Anything but a positive integer gives the cap itself. With WORKING_WINDOW, 200_000 stays as it
 * is, while 2_000_000, 0, '8192' and undefined all become 1_048_576.
 */
const limited = (value: unknown, most: number) => (Number.isInteger(value) && (value as number) > 0 ? Math.min(value as number, most) : most);

/** The models that the account can use now. */
export function modelsFrom(payload: unknown): ModelRow[] {
  const list = listOf(payload);
  if (!list) throw new TypeError('models payload has no data array');
  return list
    .filter(shown)
    .filter((entry) => MODEL_ID.test(entry.id) && isAvailable(entry))
    .map(({ id, name, context_length, max_output_tokens, supportsImages }) => ({
      id,
      name: typeof name === 'string' ? name : id,
      context: limited(context_length, WORKING_WINDOW),
      output: limited(max_output_tokens, DEFAULT_OUTPUT),
      images: supportsImages !== false,
      roundTrip: REASONING_ROUNDTRIP.includes(id),
    }));
}

/** Also those that another plan would open, with the reason. */
export function pickerModels(payload: unknown): PickerRow[] {
  // Unavailable models stay in, since a picker shows them with their reason.
  return (listOf(payload) ?? []).filter(shown).map((entry) => ({
    id: entry.id,
    name: typeof entry.name === 'string' ? entry.name : entry.id,
    description: entry.description ?? '',
    tier: entry.tier ?? null,
    available: isAvailable(entry),
    reason: entry.availability?.reason ?? null,
    supportsImages: entry.supportsImages !== false,
  }));
}

/**
 * Expects rows from `modelsFrom`, whose limits are already capped. The result is keyed by model
 * id, so of two rows with the same id the later one wins. `roundTrip` isn't carried over.
 */
export function compileModelsCatalog(models: ModelRow[]) {
  const described = models.map(({ id, name, images, context, output }) => [
    id,
    { id, name, attachment: images, reasoning: true, tool_call: true, temperature: true, limit: { context, output }, cost: { input: 0, output: 0 } },
  ]);
  return {
    [PROVIDER_ID]: {
      id: PROVIDER_ID,
      name: 'Agent Vantle',
      env: [] as string[],
      npm: '@ai-sdk/openai-compatible',
      models: Object.fromEntries(described),
    },
  };
}
