/** Where the service and the other model providers are, and what is built in about them. Nothing here changes while the program runs. */
import { PRODUCTION_API, PRODUCTION_SITE } from '@agent-vantle/contract';
import { PROVIDER_ID } from '@agent-vantle/contract/wire';

export { PROVIDER_ID };

/**
 * Says whether a model can be chosen and, if not, what would unlock it. Vantle Ultra is built in
 * as unavailable with requiresPlan "pro", which is the id of an entry in PLANS.
 */
export interface ModelAvailability {
  available: boolean;
  requiresPlan?: string;
  reason?: string;
}

/**
 * Only id and label are required. An absent optional field means that nothing is stated here,
 * which is not the same as false: Vantle Pro says outright that it takes no images, while the
 * entries made by builtIn leave it open.
 */
export interface ModelEntry {
  id: string;
  label: string;
  note?: string;
  /** Rank within the provider. */
  tier?: number;
  legacy?: true;
  hidden?: true;
  availability?: ModelAvailability;
  contextWindow?: number;
  /** The longest answer it gives, in tokens. */
  maxOutputTokens?: number;
  supportsTools?: boolean;
  supportsImages?: boolean;
  /** The provider's own name for a built-in model. */
  upstream?: string;
}

export interface ModelProvider {
  /** Also the id of its key in the key store. */
  id: string;
  label: string;
  blurb: string;
  /**
   * Base address without a slash at the end; modelsPath and usagePath begin with one. Part of a
   * path can belong to the base, as "/api" does for OpenRouter.
   */
  upstream: string;
  /** User-Agent of the model-list request; empty means the application's own. */
  ua: string;
  referer?: string;
  title?: string;
  keyPrefix: string;
  keyHint: string;
  consoleUrl: string;
  freeOption?: true;
  freeHeadline?: string;
  freeBody?: string;
  modelsPath: string;
  usagePath?: string;
  firstParty?: true;
  /**
   * False takes a provider out of offeredProviders, but getProvider still finds it. The legacy
   * entry relies on this: its id still resolves although it is no longer offered.
   */
  offered: boolean;
  requiresGithub?: boolean;
  models: ModelEntry[];
  defaultModel: string;
  caveat: string;
}

export interface PricePlan {
  id: string;
  name: string;
  /** Dollars a month. */
  price: number;
  blurb: string;
  highlights: string[];
  popular: boolean;
}

/** Development builds can be pointed at a service on this computer; a packaged one can't. */
export function testPlatformOrigin(env: NodeJS.ProcessEnv = process.env, folder: string = import.meta.dirname): string | null {
  // Decided before the environment is looked at: a folder such as "resources/app.asar/dist" gives
  // null whatever the variable says.
  if (/\.asar([\\/]|$)/.test(folder)) return null;
  const origin = env.AV_TEST_PLATFORM;
  // The whole text has to match: https, the loopback address and a port of two to five digits.
  // Port 8443 is accepted; plain http, a host name or a slash at the end gives null, and the
  // production addresses are used.
  return origin && /^https:\/\/127\.0\.0\.1:\d{2,5}$/.test(origin) ? origin : null;
}

/**
 * 1024 × 1024, shared by the entries below that state a context window.
 */
const CONTEXT = 1_048_576;

/**
 * Turns pairs of id and label into entries, in the order written: 'glm-5.3': 'GLM 5.3' becomes {
 * id: 'glm-5.3', label: 'GLM 5.3' }. A model that needs a tier, a note or an upstream name has to
 * be written out in full.
 */
function builtIn(models: Record<string, string>): ModelEntry[] {
  return Object.entries(models).map(([id, label]) => ({ id, label }));
}

/**
 * An override replaces the web site and the first provider's API together, so a test build does
 * not mix the two services. The other providers keep their own upstreams; only OpenRouter's
 * referer follows the site.
 */
export function buildProviders(override: string | null): { site: string; providers: ModelProvider[] } {
  const site = override ?? PRODUCTION_SITE;
  const first: ModelProvider = {
    id: PROVIDER_ID,
    label: 'Agent Vantle',
    blurb: 'Your Agent Vantle plan. One key, usage included, no separate provider account.',
    upstream: override ?? PRODUCTION_API,
    ua: '',
    keyPrefix: 'av_',
    keyHint: `Starts with av_ . Find it in your dashboard at ${new URL(site).hostname}.`,
    consoleUrl: `${site}/dashboard`,
    modelsPath: '/v1/models',
    usagePath: '/v1/usage',
    firstParty: true,
    offered: true,
    requiresGithub: false,
    models: [
      {
        id: 'vantle-flash',
        label: 'Vantle Flash',
        tier: 1,
        note: 'Everyday work, fastest answers · images',
        supportsImages: true,
        contextWindow: CONTEXT,
      },
      { id: 'vantle-pro', label: 'Vantle Pro', tier: 2, note: 'Stronger reasoning for harder work', supportsImages: false, contextWindow: CONTEXT },
      { id: 'vantle-boost', label: 'Vantle Boost', tier: 3, note: 'The smartest model, for complex work', supportsImages: false, contextWindow: CONTEXT },
      {
        id: 'vantle-ultra',
        label: 'Vantle Ultra',
        tier: 4,
        note: 'Our most capable model, for the hardest work',
        supportsImages: false,
        contextWindow: CONTEXT,
        availability: { available: false, requiresPlan: 'pro', reason: 'Available on the Pro plan' },
      },
    ],
    defaultModel: 'vantle-flash',
    caveat: '',
  };
  // In each entry defaultModel has to be the id of one of its own models, so renaming a model
  // means changing both places.
  const others: ModelProvider[] = [
    {
      id: 'agentrouter',
      label: 'AgentRouter',
      blurb: 'Claude Opus 5 / 4.8, GLM, GPT and more through one AgentRouter key.',
      upstream: 'https://agentrouter.org',
      ua: '',
      keyPrefix: 'sk-',
      keyHint: 'Starts with sk- . Sign up with GitHub, then create a token in the console.',
      consoleUrl: 'https://agentrouter.org/register',
      freeOption: true,
      freeHeadline: 'Free — bring your own key',
      freeBody: 'Sign up to AgentRouter with GitHub and new accounts start with free credit. Paste the token below and you are working.',
      modelsPath: '/v1/models',
      offered: true,
      requiresGithub: true,
      models: [
        { id: 'deepseek-v4-flash', label: 'deepseek-v4-flash', contextWindow: CONTEXT },
        ...builtIn({ 'claude-opus-5': 'Claude Opus 5', 'claude-opus-4-8': 'Claude Opus 4.8', 'glm-5.3': 'GLM 5.3', 'gpt-5.6-sol': 'GPT 5.6 Sol' }),
      ],
      defaultModel: 'deepseek-v4-flash',
      caveat: '',
    },
    {
      id: 'openrouter',
      label: 'OpenRouter',
      blurb: 'Hundreds of models from one OpenRouter key. No User-Agent rewriting needed.',
      upstream: 'https://openrouter.ai/api',
      ua: '',
      referer: site,
      title: 'Agent Vantle',
      keyPrefix: 'sk-or-',
      keyHint: 'Starts with sk-or- . Get it from openrouter.ai/keys.',
      consoleUrl: 'https://openrouter.ai/keys',
      modelsPath: '/v1/models',
      offered: true,
      requiresGithub: false,
      models: builtIn({
        'deepseek/deepseek-chat': 'deepseek/deepseek-chat',
        'anthropic/claude-sonnet-4.5': 'Claude Sonnet 4.5',
        'anthropic/claude-opus-4.1': 'Claude Opus 4.1',
        'openai/gpt-4o': 'GPT-4o',
        'google/gemini-2.5-pro': 'Gemini 2.5 Pro',
      }),
      defaultModel: 'deepseek/deepseek-chat',
      caveat: '',
    },
    {
      id: 'deepseek',
      label: 'Custom API (legacy)',
      blurb: 'Your previously configured API account.',
      upstream: 'https://api.deepseek.com',
      ua: '',
      keyPrefix: 'sk-',
      keyHint: 'Your existing API key.',
      consoleUrl: 'https://platform.deepseek.com/api_keys',
      modelsPath: '/v1/models',
      offered: false,
      requiresGithub: false,
      models: [
        { id: 'vantle-chat', label: 'Vantle Chat', upstream: 'deepseek-chat' },
        { id: 'vantle-reasoner', label: 'Vantle Reasoner', upstream: 'deepseek-reasoner' },
      ],
      defaultModel: 'vantle-chat',
      caveat: '',
    },
  ];
  // The service's own provider must stay in front, because firstParty takes the first element
  // without looking at the flag.
  return { site, providers: [first, ...others] };
}

/**
 * Worked out once, when this module is first loaded; a later change to the environment variable
 * has no effect.
 */
const built = buildProviders(testPlatformOrigin());

/** The web site's origin. */
export const SITE = built.site;
export const PROVIDERS = built.providers;

/**
 * The ids are what getPlan looks for, and "pro" is also named by a model's requiresPlan, so an id
 * cannot be changed here alone.
 */
export const PLANS: PricePlan[] = [
  {
    id: 'flash',
    name: 'Flash',
    price: 12,
    blurb: 'Start building with a weekly allowance.',
    highlights: ['All Vantle models', 'Weekly quota', '$5 optional top-up'],
    popular: false,
  },
  {
    id: 'plus',
    name: 'Plus',
    price: 29,
    blurb: 'More room for regular project work.',
    highlights: ['All Vantle models', 'Larger weekly quota', '$15 optional top-up'],
    popular: true,
  },
  {
    id: 'pro',
    name: 'Pro',
    price: 79,
    blurb: 'Our largest weekly allowance.',
    highlights: ['All Vantle models', 'Largest weekly quota', '$35 optional top-up'],
    popular: false,
  },
];

/**
 * Takes any value, since the comparison is strict: null, a number or an unknown id simply gives
 * undefined.
 */
export const getProvider = (id: unknown): ModelProvider | undefined => PROVIDERS.find((provider) => provider.id === id);
/**
 * The assertion holds because buildProviders always puts one provider in front, whatever the
 * override.
 */
export const firstParty = (): ModelProvider => PROVIDERS[0]!;
/**
 * Hands out the shared array itself, so a caller that sorts or changes it changes it for everyone.
 * offeredProviders builds a new array, but its entries are still the shared objects.
 */
export const listProviders = (): ModelProvider[] => PROVIDERS;
export const offeredProviders = (): ModelProvider[] => PROVIDERS.filter((provider) => provider.offered);
/**
 * Gives null for an unknown id, where getProvider gives undefined.
 */
export const getPlan = (id: unknown): PricePlan | null => PLANS.find((plan) => plan.id === id) ?? null;

/** From a built-in model's id to the name its provider knows it by. */
export function modelUpstreamMap(id: unknown): Record<string, string> {
  // An unknown provider, or one without renamed models, ends as an empty map and not as an error.
  const renamed = getProvider(id)?.models.filter((model) => model.upstream) ?? [];
  // Holds only the models whose names differ: "deepseek" gives vantle-chat → deepseek-chat and
  // vantle-reasoner → deepseek-reasoner, while "openrouter" gives nothing. A missing entry
  // therefore means that no other name is recorded for that id. The filter above is what makes the
  // assertion on upstream hold.
  return Object.fromEntries(renamed.map((model) => [model.id, model.upstream!]));
}
