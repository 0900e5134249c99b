/** Sends a chat request to the person's own model, and says plainly what is wrong when it does not answer. */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { explain, failureIn, failureOfWhole, type OwnFailure, refusalFrom, TOO_LONG } from './own-failure';
import { errorAnswer } from './play';

export interface OwnModel {
  /** Where its chat interface may be, the likeliest address first. */
  urls: string[];
  key: string;
  model: string;
  /** How many tokens it takes, where that was set. */
  context?: number;
}

const CHAT = '/chat/completions';

/**
 * Reads the settings once, trimmed. No address means no own model, hence null; an address without
 * a model name, or one that can't be used, throws instead, so that a wrong setting shows at the
 * start.
 */
export function ownModel(env: NodeJS.ProcessEnv): OwnModel | null {
  const read = (name: string) => env[name]?.trim() ?? '';
  const [url, key, model] = [read('AV_SERVICE_MODEL_URL'), read('AV_SERVICE_MODEL_KEY'), read('AV_SERVICE_MODEL')];
  if (!url) return null;
  if (!model) throw new Error('AV_SERVICE_MODEL_URL is set: name the model in AV_SERVICE_MODEL too.');
  if (!/^https?:\/\//i.test(url) || !URL.canParse(url)) throw new Error('AV_SERVICE_MODEL_URL is not an address that begins with http:// or https://.');
  const given = new URL(url);
  const path = given.pathname.replace(/\/+$/, '');
  // Two guesses unless the path decides it: `/api` gives `/api/chat/completions`, then
  // `/api/v1/chat/completions`. A bare host tries `/v1` first. A path with a version such as
  // `/v1`, or one that already ends in the chat path, leaves a single address.
  let paths = [path + CHAT, `${path}/v1${CHAT}`];
  if (path.endsWith(CHAT)) paths = [path];
  else if (/\/v\d\w*(\/|$)/.test(path)) paths = [path + CHAT];
  else if (!path) paths.reverse();
  // An unset value reads as an empty string, which `Number` turns into 0, and 0 counts as not set.
  // "8k" becomes NaN and is refused.
  const context = Number(read('AV_SERVICE_MODEL_CONTEXT'));
  if (!(Number.isSafeInteger(context) && context >= 0)) throw new Error('AV_SERVICE_MODEL_CONTEXT is not a whole number of tokens.');
  return { urls: paths.map((pathname) => Object.assign(new URL(given), { pathname }).href), key, model, ...(context > 0 && { context }) };
}

type Body = Record<string, unknown>;

/**
 * Null means that none of the names was there. The callers rely on it: a change that alters
 * nothing must not lead to the same request being sent again.
 */
const without = (body: Body, ...names: string[]) =>
  names.some((name) => name in body) ? Object.fromEntries(Object.entries(body).filter(([name]) => !names.includes(name))) : null;

function withoutReasoning(body: Body): Body | null {
  const messages = body.messages as Body[];
  if (!messages.some((message) => 'reasoning_content' in message)) return null;
  return { ...body, messages: messages.map((message) => without(message, 'reasoning_content') ?? message) };
}

type Part = { type?: string; image_url?: { url?: string } };
/**
 * A picture is known by the hash of its address or data, so it is recognised in later requests
 * without its content being kept.
 */
const pictureIn = (part: Part) => (part.type === 'image_url' ? createHash('sha256').update(String(part.image_url?.url)).digest('hex') : undefined);

const messagesOf = (body: Body) => body.messages as { content?: unknown }[];

const picturesIn = (body: Body) => [
  ...new Set(messagesOf(body).flatMap(({ content }) => (Array.isArray(content) ? content.flatMap((part: Part) => pictureIn(part) ?? []) : []))),
];

const UNSEEN = { type: 'text', text: '(An image was here, but you cannot see it: it was refused.)' };

function withoutPictures(body: Body, hidden: ReadonlySet<string>): Body {
  if (!hidden.size) return body;
  const worded = (part: Part) => (hidden.has(pictureIn(part) ?? '') ? UNSEEN : part);
  return {
    ...body,
    messages: messagesOf(body).map((message) => (Array.isArray(message.content) ? { ...message, content: message.content.map(worded) } : message)),
  };
}

/**
 * Which pictures the model takes. A complaint may be about one file or about seeing at all, and no words tell surely: each picture is
 * refused for itself, found by sending half of those in doubt.
 */
function createPictures() {
  // These two sets last as long as the forwarder, whereas `hidden` belongs to one request. A
  // picture in neither set is in doubt.
  const taken = new Set<string>();
  const refused = new Set<string>();
  return (body: Body) => {
    const all = picturesIn(body);
    const hidden = new Set(all.filter((picture) => refused.has(picture)));
    const shown = () => all.filter((picture) => !hidden.has(picture));
    let isFound = false;
    return {
      hidden,
      /** Leaves out more of them; false when none is left that could be meant. */
      refuse(): boolean {
        const inDoubt = shown().filter((picture) => !taken.has(picture));
        if (!inDoubt.length) return false;
        // Hides the later half of those in doubt. With a, b, c and d, a refusal hides c and d, the
        // next one b, and a third, with a alone in doubt, marks a as refused.
        for (const picture of inDoubt.slice(Math.floor(inDoubt.length / 2))) hidden.add(picture);
        if (inDoubt.length > 1) return true;
        refused.add(inDoubt[0]!);
        // The others may be fine. They get one more chance: a model that sees none would refuse each of them.
        if (!isFound) for (const picture of hidden) if (!refused.has(picture)) hidden.delete(picture);
        // After the first find the others are shown again; after a second they stay hidden for
        // this request, though not marked as refused. A model that sees none is thus asked about a
        // few pictures, not about all of them one by one.
        isFound = true;
        return true;
      },
      accept() {
        for (const picture of shown()) taken.add(picture);
      },
    };
  };
}

type Change = (body: Body) => Body | null;

/** What endpoints complain of, and the request that they take instead; null when it holds nothing of the kind. */
const CHANGES: [complaint: RegExp, change: Change][] = [
  [/max_completion_tokens/, (body) => ('max_tokens' in body ? { ...without(body, 'max_tokens'), max_completion_tokens: body.max_tokens } : null)],
  // Some count the room for the answer as part of the length.
  [new RegExp(`max_tokens|max_completion_tokens|${TOO_LONG.source}`, 'i'), (body) => without(body, 'max_tokens', 'max_completion_tokens')],
  [/stream_options/, (body) => without(body, 'stream_options')],
  [/tool_choice/, (body) => without(body, 'tool_choice')],
  [/reasoning_content/, withoutReasoning],
];

const ABOUT_PICTURES = /image|vision/i;

/** Not `fetch`: that gives up on a model that thinks for five minutes before its first word. */
function post(url: string, { key }: OwnModel, body: Body, signal: AbortSignal): Promise<IncomingMessage> {
  const text = JSON.stringify(body);
  return new Promise((resolve, reject) => {
    // The length is counted in bytes, since a character can take several. `identity` asks for an
    // uncompressed answer, because the text is read as it arrives. An empty key adds no
    // authorization header.
    const headers = {
      'content-type': 'application/json',
      'content-length': Buffer.byteLength(text),
      accept: body.stream ? 'text/event-stream, application/json' : 'application/json',
      'accept-encoding': 'identity',
      ...(key && { authorization: `Bearer ${key}` }),
    };
    (url.startsWith('https:') ? httpsRequest : httpRequest)(url, { method: 'POST', agent: false, signal, headers }, resolve).on('error', reject).end(text);
  });
}

async function readAll(answer: IncomingMessage): Promise<string> {
  let text = '';
  for await (const piece of answer.setEncoding('utf8')) text += piece;
  return text;
}

export function createForward(own: OwnModel) {
  // Both narrow to what this model has been found to take.
  let { urls } = own;
  let changes: Change[] = [];
  const pictures = createPictures();

  function fail(response: ServerResponse, { status, code, message }: OwnFailure, wait?: string): void {
    console.error(message);
    const headers = { 'content-type': 'application/json', ...(wait && { 'retry-after': wait }) };
    response.writeHead(status, headers).end(JSON.stringify(errorAnswer(code, message)));
  }

  function translate(line: string): string {
    const failure = line.startsWith('data:') && line.includes('"error"') ? failureIn(own, line.slice(5)) : null;
    if (!failure) return line;
    console.error(failure.message);
    return `data: ${JSON.stringify(errorAnswer(failure.code, failure.message, failure.status))}`;
  }

  async function passStream(answer: IncomingMessage, response: ServerResponse, signal: AbortSignal): Promise<void> {
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' }).flushHeaders();
    // A piece can end in the middle of a line. The unfinished end waits here for the next piece,
    // so that `translate` sees whole lines and an error split over two pieces is still found.
    let rest = '';
    for await (const piece of answer.setEncoding('utf8')) {
      const lines = (rest + piece).split('\n');
      rest = lines.pop()!;
      // Waits when the client reads more slowly than the model writes. The signal ends the wait if
      // the client leaves, as `drain` might then never come.
      if (lines.length && !response.write(`${lines.map(translate).join('\n')}\n`)) await once(response, 'drain', { signal });
    }
    response.end(translate(rest));
  }

  return async function forward(asked: object, response: ServerResponse, signal: AbortSignal): Promise<void> {
    // Works on copies: what this request tries is shared with later ones through `learn`, and so
    // only after the model has accepted it.
    const made = [...changes];
    const addresses = [...urls];
    let body = made.reduce<Body>((changed, change) => change(changed) ?? changed, { ...asked, model: own.model });
    const seen = pictures(body);
    let elsewhere: OwnFailure | null = null;
    // Each further round has one address less, a changed body or other pictures hidden. The
    // changes take fields out or rename one once, and hidden pictures come back a single time, so
    // the loop comes to an end.
    for (;;) {
      const url = addresses[0]!;
      let answer: IncomingMessage;
      try {
        answer = await post(url, own, withoutPictures(body, seen.hidden), signal);
      } catch (error) {
        const { code, message } = error as NodeJS.ErrnoException;
        if (!signal.aborted) fail(response, explain(own, 502, `it can't be reached (${code ?? message})`, 'Check that it runs, and AV_SERVICE_MODEL_URL.'));
        return;
      }
      const status = answer.statusCode!;
      const ok = status >= 200 && status < 300;
      const learn = () => {
        urls = [url];
        changes = made;
        seen.accept();
      };
      // From here on the status 200 is sent and no other attempt is possible. JSON and web pages
      // are read whole first, since they may hold a failure.
      if (ok && body.stream && !/json|html/.test(answer.headers['content-type'] ?? '')) {
        learn();
        return passStream(answer, response, signal);
      }

      const text = await readAll(answer).catch(() => null);
      if (text === null) return signal.aborted ? undefined : fail(response, explain(own, 502, 'the connection broke off'));
      // Goes by the text and not the header: an event stream is recognised by its first field, or
      // by the colon that opens a comment line.
      const streamed = /^\s*(data|event|id|retry)?:/.test(text);
      const failure = ok ? (streamed ? null : failureOfWhole(own, text)) : refusalFrom(own, status, text);
      if (!failure) {
        learn();
        response.writeHead(200, { 'content-type': streamed ? 'text/event-stream' : 'application/json', 'cache-control': 'no-store' }).end(text);
        return;
      }
      // A 200 that gets this far held a failure, such as a web page, so it counts as a wrong
      // address just like 404 and 405.
      const nowhere = ok || status === 404 || status === 405;
      // Where it knows of models it has the better reason.
      if (nowhere) elsewhere = elsewhere && !/model/i.test(text) ? elsewhere : failure;
      if (nowhere && addresses.length > 1) {
        addresses.shift();
        continue;
      }
      const refused = body;
      const mayTakeLess = [400, 404, 413, 415, 422, 500].includes(status);
      // Takes the first change that fits the complaint and still finds something to alter. If
      // `max_tokens` was already renamed and the limit is refused again, the first entry gives
      // null and the second drops the limit.
      const change = mayTakeLess && CHANGES.find(([complaint, attempt]) => complaint.test(text) && attempt(refused))?.[1];
      if (!change && mayTakeLess && ABOUT_PICTURES.test(text) && seen.refuse()) continue;
      if (!change) return fail(response, (nowhere && elsewhere) || failure, answer.headers['retry-after']);
      // The order is kept, because later requests replay these changes one after another, each on
      // the result of the one before.
      made.push(change);
      body = change(body)!;
    }
  };
}
