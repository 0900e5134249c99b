/**
 * Voice calls and reading aloud. There is no room and no vendor's voice here, so every call runs over this service's own
 * live line; its questions are answered by the model gateway, like those of a chat.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { request } from 'node:https';
import { accountOf } from './account-api';
import type { Account, Accounts } from './accounts';
import { type Call, type Handler, Refused } from './http';
import { createVoiceLine } from './voice-line';
import { voiceModelRoutes } from './voice-model';
import { canHear, speak } from './voice-speech';

interface Line {
  role: 'user' | 'assistant';
  text: string;
}

/**
 * In seconds, like everything counted in `spent`.
 */
const ALLOWANCE = 30 * 60;
const LONGEST_TEXT = 5_000;
const INSTRUCTION = 'You are Agent Vantle in a voice call. Your answer is spoken: a few plain sentences, without lists, links or markup.';

/**
 * Body fields may be of any type; whatever is not a string counts as empty text instead of
 * throwing later.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export function createVoice({ accounts, origin, ca }: { accounts: Accounts; origin: () => string; ca: string }) {
  const line = createVoiceLine();
  /** Seconds spoken by each account since this service was started. */
  const spent = new Map<string, number>();
  // Filled by `gemini` and emptied by `end`. `maxSeconds` is what was left when the call began,
  // and the most that `end` can charge for it.
  const sessions = new Map<string, { account: string; maxSeconds: number }>();

  // Never below zero, since the steps compare it with exactly 0: after 1,700 seconds 100 are left,
  // after 1,900 none.
  const left = (account: Account) => (account.plan.id === 'free' ? 0 : Math.max(0, ALLOWANCE - (spent.get(account.id) ?? 0)));

  // Gives a step the account and the parsed body. The body is only cast, not checked, so each step
  // has to check the fields it uses.
  const signedIn =
    (handler: (account: Account, body: Record<string, unknown>, call: Call) => ReturnType<Handler>): Handler =>
    async (call) => {
      const account = accountOf(accounts, call);
      return handler(account, (await call.json()) as Record<string, unknown>, call);
    };

  /** Asks the gateway with the person's own key, so that the answer counts as theirs. */
  function ask(lines: Line[], authorization: string): Promise<string> {
    const messages = [{ role: 'system', content: INSTRUCTION }, ...lines.map(({ role, text }) => ({ role, content: text }))];
    return new Promise((resolve, reject) => {
      const headers = { authorization, 'content-type': 'application/json' };
      // `agent: false` gives each question a connection of its own, and the certificate is read
      // anew each time. The `try` is needed because the promise does not see what this async
      // callback throws: without it, broken JSON would leave the caller waiting for ever.
      const asking = request(`${origin()}/v1/chat/completions`, { method: 'POST', ca: readFileSync(ca), agent: false, headers }, async (answer) => {
        try {
          let text = '';
          for await (const piece of answer.setEncoding('utf8')) text += piece;
          if (answer.statusCode !== 200) throw new Refused(answer.statusCode ?? 502, 'voice_answer', 'The model did not answer.');
          resolve(textOf(JSON.parse(text).choices?.[0]?.message?.content));
        } catch (error) {
          reject(error);
        }
      });
      asking.on('error', reject).end(JSON.stringify({ model: 'vantle-flash', stream: false, messages }));
    });
  }

  const refusal = (status: number, error: string, more = {}) => ({ status, json: { error, ...more } });

  // The keys become the ends of the paths below, so `beat` answers `POST /v1/mobile/voice/beat`.
  // `simli` and `session` always refuse; the latter names `gemini`, the step that does open a
  // line.
  const steps: Record<string, Handler> = {
    simli: signedIn(() => refusal(404, 'There is no room for this call.')),
    session: signedIn(() => refusal(409, 'This voice is not available here.', { fallback: 'gemini' })),

    gemini: signedIn(async (account, { voice, conversationId }) => {
      // Minutes are checked before hearing, because `canHear` starts a program. A session is
      // stored only once both are settled.
      const maxSeconds = left(account);
      if (maxSeconds === 0) return refusal(402, 'You have no voice minutes left this month.');
      if (!(await canHear())) {
        return refusal(503, 'The development service hears nothing until the packages pocketsphinx and pocketsphinx-en-us are installed.');
      }
      const sessionId = randomUUID();
      sessions.set(sessionId, { account: account.id, maxSeconds });
      return { json: { ...(await line.open(textOf(voice))), sessionId, maxSeconds, conversationId: textOf(conversationId) || randomUUID() } };
    }),

    answer: signedIn(async (account, { sessionId, transcript }, { request: { headers } }) => {
      // An unknown session and one of another account get the same reply, so nobody learns which
      // ids exist.
      if (sessions.get(textOf(sessionId))?.account !== account.id) return refusal(404, 'This call has ended.');
      return { json: { text: await ask(transcript as Line[], headers.authorization!) } };
    }),

    beat: signedIn((account, { sessionId }) => ({ json: { stop: sessions.get(textOf(sessionId))?.account !== account.id || left(account) === 0 } })),

    end: signedIn((account, { sessionId, seconds, conversationId, transcript }) => {
      const session = sessions.get(textOf(sessionId));
      if (session?.account !== account.id) return refusal(404, 'This call has ended.');
      // Removed before counting, so a repeated `end` finds nothing and cannot charge the call
      // twice.
      sessions.delete(textOf(sessionId));
      // The seconds are the caller's own claim: with 600 allowed, 900 counts as 600, and -5 or a
      // word counts as 0.
      const counted = Math.min(session.maxSeconds, Math.max(0, Number(seconds) || 0));
      spent.set(account.id, (spent.get(account.id) ?? 0) + counted);
      // A call without a word leaves no conversation.
      const saved = Array.isArray(transcript) && transcript.length > 0;
      return { json: { seconds: counted, conversationId: (saved && textOf(conversationId)) || null, leftSeconds: left(account) } };
    }),

    speak: signedIn(async (account, { text, voice }, { response }) => {
      const words = textOf(text).trim();
      if (!words || words.length > LONGEST_TEXT) return refusal(400, `Between 1 and ${LONGEST_TEXT} characters can be read aloud at once.`);
      // Reading aloud needs minutes left but takes none off.
      if (left(account) === 0) return refusal(402, 'You have no voice minutes left this month.');
      const speech = await speak(words, textOf(voice));
      if (!speech) return refusal(503, 'This computer has no program that speaks.');
      // The sound is written straight to the response, so there is no JSON to return.
      response.writeHead(200, { 'content-type': 'audio/wav', 'content-length': speech.length }).end(speech);
      return undefined;
    }),
  };

  const routes: Record<string, Handler> = {
    ...voiceModelRoutes,
    ...Object.fromEntries(Object.entries(steps).map(([step, handler]) => [`POST /v1/mobile/voice/${step}`, handler])),
    'GET /v1/mobile/voice/minutes': (call) => ({ json: { leftSeconds: left(accountOf(accounts, call)) } }),
  };
  // `close` can be handed on by itself, as it uses no `this`.
  return { routes, close: line.close };
}
