/** The models a person can pick, from the provider's own list, kept for six hours for the key they were fetched with. */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@agent-vantle/contract/reading';
import { writeAtomic } from '../base/atomic-file';
import type { Config } from './config';
import { getProvider, type ModelAvailability, type ModelEntry, type ModelProvider } from './providers';
import type { RequestService } from './service-request';

export type { ModelEntry } from './providers';

const LIFETIME_MS = 6 * 60 * 60 * 1000;
/**
 * Only these providers are asked over the network. For any other id `refresh` answers at once with
 * the models built into the provider, without key or cache.
 */
const FETCHED = new Set(['agentvantle', 'agentrouter', 'openrouter']);
/**
 * The order of the names in these four lists is their precedence. For the summary the first text
 * that is not blank wins, and for the rank the first value that reads as a number.
 */
const SUMMARY_FIELDS = ['description', 'summary', 'tagline', 'note', 'blurb'];
const RANK_FIELDS = ['tier', 'tierRank', 'tier_rank', 'tierOrder', 'tier_order', 'rank', 'order'];
const OUTPUT_FIELDS = ['max_output_tokens', 'max_completion_tokens', 'maxOutputTokens'];
const CONTEXT_FIELDS = ['context_length', 'context_window', 'contextWindow'];

interface CatalogCache {
  models: ModelEntry[];
  fetchedAt: number;
  /** SHA-256 of the key, so that one account never sees another's list. */
  fingerprint: string;
}

/**
 * `models` is filled as far as possible even when `ok` is false, so a failed refresh can still
 * offer a list. `source` tells the cases apart: "cache" with `ok` true is a list still fresh
 * enough, with `ok` false it means that the request failed while a list for that key was on disk.
 */
export interface CatalogResult {
  ok: boolean;
  models: ModelEntry[];
  source: 'included' | 'cache' | 'api' | 'fallback';
  fetchedAt?: number;
  fingerprint?: string;
  error?: string;
}

/**
 * `key` takes the place of the stored one, `force` passes over a fresh cache, and `request`
 * replaces `requestCatalog`.
 */
export interface RefreshOptions {
  key?: string;
  force?: boolean;
  request?: (provider: ModelProvider, key: string) => Promise<ModelEntry[]>;
}

export interface ModelCatalog {
  refresh(providerId: string, options?: RefreshOptions): Promise<CatalogResult>;
  modelsFor(providerId: string): ModelEntry[];
  cached(providerId: string): CatalogCache | null;
  requestCatalog(provider: ModelProvider, key: string): Promise<ModelEntry[]>;
}

type Row = Record<string, unknown>;
/**
 * Anything but text becomes an empty string, which callers treat as absent. Whitespace is
 * collapsed before the cut, so runs of blanks do not use up the length.
 */
const squeeze = (value: unknown, length: number) => (typeof value === 'string' ? value.trim().replace(/\s+/g, ' ').slice(0, length) : '');

/**
 * Blank text is refused first because `Number('')` is 0. So "8192" gives 8192, while "", "8k" and
 * Infinity give null.
 */
function numeric(value: unknown): number | null {
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

/**
 * Null stands for nothing worth telling: `{ available: true }` gives null, `{ requiresPlan: 'pro'
 * }` gives `{ available: true, requiresPlan: 'pro' }`. Only an explicit false makes a model
 * unavailable.
 */
function availabilityOf(value: unknown): ModelAvailability | null {
  if (!isRecord(value)) return null;
  const requiresPlan = squeeze(value.requiresPlan, 40);
  const reason = squeeze(value.reason, 200);
  const available = value.available !== false;
  if (available && !requiresPlan && !reason) return null;
  return { available, ...(requiresPlan && { requiresPlan }), ...(reason && { reason }) };
}

/**
 * Three answers: yes, no, and null for not stated, which `entryOf` leaves out of the entry. A
 * direct flag goes before the capabilities, and those before the list of input kinds.
 */
function takesImages(row: Row): boolean | null {
  if (typeof row.supportsImages === 'boolean') return row.supportsImages;
  if (isRecord(row.capabilities) && typeof row.capabilities.vision === 'boolean') return row.capabilities.vision;
  const inputs = isRecord(row.architecture) ? row.architecture.input_modalities : null;
  return Array.isArray(inputs) ? inputs.includes('image') : null;
}

/**
 * Relies on `normalize` having checked that `id` is text. Optional fields are spread in only when
 * they hold something, so an absent field means unknown.
 */
function entryOf(row: Row): ModelEntry {
  const id = row.id as string;
  const note = SUMMARY_FIELDS.map((field) => squeeze(row[field], 200)).find(Boolean);
  // Compares with null instead of testing for truth, so that a rank of 0 is kept.
  const tier = RANK_FIELDS.map((field) => numeric(row[field])).find((rank) => rank !== null);
  const availability = availabilityOf(row.availability);
  // The first field that is present decides, even if its value is unusable. Only a whole number
  // above zero counts, which is why a plain truth test is enough for the sizes below.
  const size = (names: string[]) => {
    const given = numeric(names.map((field) => row[field]).find((value) => value !== undefined && value !== null));
    return given !== null && Number.isSafeInteger(given) && given > 0 ? given : null;
  };
  const [contextWindow, maxOutputTokens] = [size(CONTEXT_FIELDS), size(OUTPUT_FIELDS)];
  const supportsImages = takesImages(row);
  return {
    id,
    label: typeof row.name === 'string' && row.name.trim() ? row.name : id,
    ...(note && { note }),
    ...(tier !== undefined && tier !== null && { tier }),
    ...(row.legacy === true && { legacy: true as const }),
    ...(row.hidden === true && { hidden: true as const }),
    ...(availability && { availability }),
    ...(contextWindow && { contextWindow }),
    ...(maxOutputTokens && { maxOutputTokens }),
    ...(Array.isArray(row.supported_parameters) && { supportsTools: row.supported_parameters.includes('tools') }),
    ...(supportsImages !== null && { supportsImages }),
  };
}

/**
 * A wrong overall shape throws, but a single bad row is merely skipped. The map keeps the
 * provider's order.
 */
export function normalize(answer: unknown): ModelEntry[] {
  if (!isRecord(answer) || !Array.isArray(answer.data)) throw new Error('Provider returned an invalid model catalog.');
  const models = new Map<string, ModelEntry>();
  for (const row of answer.data) {
    // An id needs 1 to 512 characters without control characters such as line breaks. Of two rows
    // with the same id the first stays.
    if (!isRecord(row) || typeof row.id !== 'string' || !/^[^\u0000-\u001f]{1,512}$/.test(row.id) || models.has(row.id)) continue;
    models.set(row.id, entryOf(row));
  }
  return [...models.values()];
}

/**
 * `update` does not accept null, so a missing key is hashed as empty text.
 */
const fingerprintOf = (key: string | null | undefined) =>
  createHash('sha256')
    .update(key ?? '')
    .digest('hex');

interface CatalogParts {
  config: Pick<Config, 'HOME' | 'readKey'>;
  request: RequestService;
  now?: () => number;
}

export function createModelCatalog({ config, request, now = Date.now }: CatalogParts): ModelCatalog {
  // Requests still running, by provider and key, so that callers at the same time share one.
  const underway = new Map<string, Promise<CatalogResult>>();
  // One file per provider, not per key: a list loaded with another key replaces the former. Ids
  // reach this path only after `getProvider` has recognised them.
  const fileOf = (providerId: string) => join(config.HOME, 'models', `${providerId}.json`);

  // Checks whose list it is, not how old it is. Age matters to `refresh` alone, so an expired list
  // still serves `modelsFor` and a failed request.
  function readCache(providerId: string, fingerprint: string): CatalogCache | null {
    try {
      const cache = JSON.parse(readFileSync(fileOf(providerId), 'utf8')) as CatalogCache | null;
      return cache && Array.isArray(cache.models) && cache.fingerprint === fingerprint ? cache : null;
    } catch {
      // No list yet, or an unreadable one: the next refresh writes it anew.
      return null;
    }
  }

  const cached = (providerId: string) => (getProvider(providerId) ? readCache(providerId, fingerprintOf(config.readKey(providerId))) : null);

  // Without a cached list the built-in models stand in, except for a first-party provider, which
  // then gives an empty list.
  function modelsFor(providerId: string): ModelEntry[] {
    const provider = getProvider(providerId);
    return cached(providerId)?.models ?? (provider && !provider.firstParty ? provider.models : []);
  }

  // Throws on every failure, and `load` turns that into a result. One trailing slash of `upstream`
  // is dropped, so `modelsPath` has to bring its own.
  async function requestCatalog(provider: ModelProvider, key: string): Promise<ModelEntry[]> {
    const { status, text } = await request(`${provider.upstream.replace(/\/$/, '')}${provider.modelsPath}`, {
      headers: { accept: 'application/json', authorization: `Bearer ${key}`, 'user-agent': provider.ua || 'agent-vantle-app' },
      totalMs: 12_000,
      limit: 16 * 1024 * 1024,
      timeoutError: 'Model catalog request timed out.',
      limitError: 'Model catalog is too large.',
    });
    if (status !== 200) throw new Error(`Model catalog request failed (HTTP ${status}). Check your provider key.`);
    return normalize(JSON.parse(text));
  }

  async function load(provider: ModelProvider, key: string, fingerprint: string, ask: NonNullable<RefreshOptions['request']>): Promise<CatalogResult> {
    const hadCache = readCache(provider.id, fingerprint) !== null;
    try {
      const models = await ask(provider, key);
      // An empty list counts as a failure, and thrown here it never overwrites the list on disk.
      if (models.length === 0) throw new Error('This key has no available models.');
      const fetchedAt = now();
      writeAtomic(fileOf(provider.id), JSON.stringify({ models, fetchedAt, fingerprint } satisfies CatalogCache));
      return { ok: true, models, fetchedAt, fingerprint, source: 'api' };
    } catch (error) {
      return { ok: false, models: modelsFor(provider.id), source: hadCache ? 'cache' : 'fallback', error: (error as Error).message };
    }
  }

  return {
    modelsFor,
    cached,
    requestCatalog,

    async refresh(providerId, options = {}) {
      const provider = getProvider(providerId);
      if (!provider) return { ok: false, models: [], source: 'fallback', error: 'Unknown provider.' };
      if (!FETCHED.has(provider.id)) return { ok: true, models: provider.models, source: 'included' };
      // Only a key left out falls back to the stored one; an empty string stays and counts as no
      // key.
      const key = options.key ?? config.readKey(provider.id);
      if (!key) {
        const models = modelsFor(provider.id);
        // A missing key is an error only for providers that need the person's own.
        return provider.firstParty
          ? { ok: true, models, source: 'included' }
          : { ok: false, models, source: 'fallback', error: 'Add your provider key to load its models.' };
      }
      const fingerprint = fingerprintOf(key);
      const cache = options.force ? null : readCache(provider.id, fingerprint);
      // A list fetched at 0 is used up to 21,599,999 ms and asked for again at 21,600,000.
      if (cache && now() - cache.fetchedAt < LIFETIME_MS) return { ok: true, ...cache, source: 'cache' };

      // The fingerprint is part of the id, so a request with one key never answers for another. A
      // forced refresh joins a running request too.
      const id = `${provider.id} ${fingerprint}`;
      const running = underway.get(id);
      if (running) return running;
      // Nothing is awaited between the lookup and the `set` below, so two callers cannot both
      // start. The entry goes on success and failure alike, and `finally` runs only after it was
      // stored.
      const result = load(provider, key, fingerprint, options.request ?? requestCatalog).finally(() => underway.delete(id));
      underway.set(id, result);
      return result;
    },
  };
}
