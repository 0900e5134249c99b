/** Small requests to the service that the host makes for the window and the agent. */
import type { StepLine } from '@agent-vantle/contract';
import { factsCard, type PlanRow } from '../../product-facts';
import { hasStepLog, type StepLog } from '../chats/step-log';
import type { EngineHost, TurnChecks } from '../options';
import type { HostState } from '../state';
import type { Steer } from '../steer';

/**
 * Each method makes one small request and turns failure into a plain answer: false, an error
 * status or the last known card, so callers need not catch network errors. Voice steps branch
 * first: a transcript goes to the chat's step log without the service, and the others go to the
 * gateway with the account's key. The plan card is the one thing kept in memory between calls. A
 * finished tool installation is passed on to the chat as a steering note.
 */
export interface ServiceSteps extends Pick<EngineHost, 'topicCheck' | 'voice' | 'toolReady'> {
  /** The product's plans and wording, for a message that names it; empty until the service has answered once. */
  productFacts(): Promise<string>;
}

const FACTS_FRESH_MS = 600_000;
/**
 * The keys are also the list of steps that voice() lets through to the shared POST, so a new step
 * of that kind needs an entry here.
 */
const VOICE_TIMEOUTS: Record<string, number> = { session: 20_000, end: 20_000, gemini: 20_000, simli: 20_000, beat: 20_000, answer: 60_000 };
const PLAN_LABELS: Record<string, string> = { flash: 'Starter', plus: 'Plus', pro: 'Pro', free: 'Free', ultra: 'Ultra' };

type VoiceAnswer = { status: number; body: Record<string, unknown> };
type VoiceLine = Extract<StepLine, { kind: 'voice' }>['lines'][number];

/**
 * Looking only at own keys keeps an id such as "constructor" from finding something inherited; an
 * unknown id is shown as it is.
 */
const planLabel = (id: string) => (Object.hasOwn(PLAN_LABELS, id) ? (PLAN_LABELS[id] as string) : id);
/**
 * "vantle-flash" becomes "Vantle Flash". Only the first hyphen is replaced, so "vantle-pro-max"
 * becomes "Vantle Pro-Max".
 */
const modelLabel = (id: string) => id.replace(/^vantle-/, 'Vantle ').replace(/\b\w/g, (letter) => letter.toUpperCase());

export function createServiceSteps(state: HostState, steps: StepLog, steer: Steer, checks?: TurnChecks): ServiceSteps {
  const { account, toolKits } = state.options;
  let facts = { at: 0, card: '' };

  async function post(path: string, body: unknown, timeoutMs: number, headers: Record<string, string> = {}): Promise<Response> {
    return state.fetch(`${state.gateway}${path}`, {
      method: 'POST',
      signal: AbortSignal.timeout(timeoutMs),
      headers: { authorization: `Bearer ${account.apiKey()}`, 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    });
  }

  // A body that is not JSON, or is null, becomes an empty object, so callers can read fields
  // without a check.
  const jsonOf = async (answer: Response): Promise<Record<string, unknown>> =>
    ((await answer.json().catch(() => null)) as Record<string, unknown> | null) ?? {};

  function keepTranscript(payload: Record<string, unknown>): VoiceAnswer {
    const spoken = (Array.isArray(payload.lines) ? payload.lines : []) as Partial<VoiceLine>[];
    // Unusable lines are dropped before the cut, so they take no room: of 500 good lines the last
    // 400 stay, each with at most 20,000 characters.
    const lines = spoken
      .filter((line): line is VoiceLine => (line?.role === 'user' || line?.role === 'assistant') && typeof line.text === 'string' && !!line.text.trim())
      .slice(-400)
      .map(({ role, text }) => ({ role, text: text.slice(0, 20_000) }));
    const chat = String(payload.sessionId ?? '');
    if (!hasStepLog(chat) || !state.options.owners.mine(chat) || !lines.length) return { status: 400, body: { error: 'Nothing to save.' } };
    const conversationId = typeof payload.conversationId === 'string' ? payload.conversationId.slice(0, 64) : null;
    const call = typeof payload.call === 'string' ? payload.call.slice(0, 64) : undefined;
    // A transcript sent twice under one call id is logged once, and the repeat still gets 200.
    // Both sides compare the id cut to 64 characters. Without an id nothing can be matched, so
    // each request adds a step.
    const isKnown = call !== undefined && steps.read(chat).some((step) => step.kind === 'voice' && step.call === call);
    if (!isKnown) steps.log(chat, { kind: 'voice', lines, conversationId, ...(call && { call }) });
    return { status: 200, body: { ok: true } };
  }

  const client = { 'x-agent-vantle-client': 'desktop' };

  async function speak({ text, voice }: Record<string, unknown>): Promise<VoiceAnswer> {
    const answer = await post('/v1/mobile/voice/speak', { text, voice }, 30_000, client);
    if (!answer.ok) return { status: answer.status, body: await jsonOf(answer) };
    return { status: 200, body: { audio: Buffer.from(await answer.arrayBuffer()).toString('base64') } };
  }

  async function askVoice(step: string, payload: Record<string, unknown>): Promise<Response> {
    // Minutes are read with a GET and no body, so they leave the shared POST. For the rest the
    // timeout exists because voice() has checked the step first.
    if (step !== 'minutes') return post(`/v1/mobile/voice/${step}`, payload, VOICE_TIMEOUTS[step] as number, client);
    const headers = { authorization: `Bearer ${account.apiKey()}`, ...client };
    return state.fetch(`${state.gateway}/v1/mobile/voice/minutes`, { headers, signal: AbortSignal.timeout(20_000) });
  }

  return {
    async topicCheck({ title, recent, request }) {
      if (!account.apiKey() || !request?.trim()) return false;
      const body = {
        title: String(title ?? '').slice(0, 200),
        recent: (Array.isArray(recent) ? recent : []).slice(-6).map((text) => String(text).slice(0, 2000)),
        request: request.slice(0, 4000),
      };
      try {
        const answer = await post('/v1/topic', body, 5000);
        // Only a literal true counts; an error status or a body without the field leaves the
        // message in its chat.
        return answer.ok && (await jsonOf(answer)).different === true;
      } catch {
        // Without an answer the message simply goes into this chat.
        return false;
      }
    },
    async voice(step, payload = {}) {
      // This comes before the key check, so a transcript can be kept while signed out.
      if (step === 'log') return keepTranscript(payload);
      if (!account.apiKey()) return { status: 401, body: { error: 'Sign in first.' } };
      if (step !== 'speak' && step !== 'minutes' && !Object.hasOwn(VOICE_TIMEOUTS, step)) return { status: 400, body: { error: 'Unknown voice step.' } };
      try {
        // The await matters: without it a rejected request would slip past this catch instead of
        // becoming a 502.
        if (step === 'speak') return await speak(payload);
        const answer = await askVoice(step, payload);
        return { status: answer.status, body: await jsonOf(answer) };
      } catch {
        const later = step === 'speak' ? '' : ' Try again in a moment.';
        return { status: 502, body: { error: `The voice service did not answer.${later}` } };
      }
    },
    async toolReady(chat, kitId) {
      const kit = toolKits?.get(kitId);
      if (!kit || !chat) return false;
      // The checks hear of the tool before the chat is steered, and so even when steering fails
      // and the result is false.
      checks?.toolReady?.(chat, kitId);
      const note =
        `The person installed ${kit.name} on this computer with the application's installer. ` +
        'Continue the task with it. If a video was made, finish it so that the application checks it again.';
      return steer(chat, note).then(
        () => true,
        () => false,
      );
    },
    async productFacts() {
      if (facts.card && Date.now() - facts.at < FACTS_FRESH_MS) return facts.card;
      try {
        const answer = await state.fetch(`${state.gateway}/v1/plans`, { signal: AbortSignal.timeout(4000) });
        const { plans, revision } = (await jsonOf(answer)) as { plans?: { id: string; priceCents?: number; models?: string[] }[]; revision?: number };
        const rows = (plans ?? []).map(({ id, priceCents = 0, models = [] }): PlanRow => ({ name: id, priceUsd: priceCents / 100, models }));
        // The time is set only along with a new card. An answer without plans keeps the old card
        // and its age, so the next call asks again. A price of 1999 cents enters the rows as
        // 19.99.
        if (rows.length) facts = { at: Date.now(), card: factsCard(revision ?? 0, rows, planLabel, modelLabel) };
      } catch {
        // The last card, or none, will do.
      }
      return facts.card;
    },
  };
}
