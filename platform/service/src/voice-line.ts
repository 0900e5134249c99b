/** The live voice on a WebSocket: hears the person, has the application ask their question, and speaks the answer. */
import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { WebSocket, WebSocketServer } from 'ws';
import { createEar } from './voice-ear';
import { hear, samplesOf, speak } from './voice-speech';

const PATH = '/voice/live';
/**
 * A token not used within this time is refused, even if it was never tried.
 */
const TOKEN_MS = 60_000;
/** A second of sound, so that an interruption throws little away. */
const PIECE = 32_000;

interface FromPage {
  setup?: unknown;
  realtimeInput?: { audio?: { data?: string } };
  toolResponse?: { functionResponses?: { response?: { result?: string } }[] };
}

/**
 * Holds one call. Sound from the page goes to `listen`, the words recognised go back as a
 * `toolCall`, and the page's `toolResponse` comes in as the text that `say` speaks. The answer is
 * thus fetched by the page, not here.
 */
function serve(socket: WebSocket, voice: string): void {
  // Clock time in milliseconds at which the sound sent so far should have been played to its end.
  let speaksUntil = 0;
  let lastRole = '';
  let waiting: Promise<unknown> = Promise.resolve();
  const send = (message: object) => socket.readyState === WebSocket.OPEN && socket.send(JSON.stringify(message));

  /** Pieces of one speaker are joined as they come. */
  function caption(role: 'inputTranscription' | 'outputTranscription', text: string): void {
    send({ serverContent: { [role]: { text: role === lastRole ? ` ${text}` : text } } });
    lastRole = role;
  }

  /** One after the other, in the order in which things were said. */
  function next(work: () => Promise<void>): void {
    // The `catch` also keeps the chain resolved, so that work queued later still runs; `send`
    // drops its messages once the socket is closing.
    waiting = waiting.then(work).catch((error: Error) => {
      console.error(`The voice failed: ${error.message}`);
      socket.close(1011);
    });
  }

  const listen = createEar({
    onBegin() {
      // Sound is sent faster than it plays, so the page may still hold some after `say` has ended;
      // only then is there anything to interrupt.
      if (speaksUntil > Date.now()) send({ serverContent: { interrupted: true } });
      speaksUntil = 0;
    },
    onWords: (samples) =>
      next(async () => {
        const text = await hear(samples);
        // A noise in which no word was recognised asks no question.
        if (!text) return;
        caption('inputTranscription', text);
        send({ toolCall: { functionCalls: [{ id: randomUUID(), name: 'ask', args: { request: text } }] } });
      }),
  });

  async function say(text: string): Promise<void> {
    const speech = await speak(text, voice);
    caption('outputTranscription', text);
    // The caption has gone out by now, so without a speaking program the answer still arrives as
    // text.
    if (!speech) return;
    const { samples, rate } = samplesOf(speech);
    for (let at = 0; at < samples.length; at += PIECE) {
      const inlineData = { data: samples.subarray(at, at + PIECE).toString('base64'), mimeType: `audio/pcm;rate=${rate}` };
      send({ serverContent: { modelTurn: { parts: [{ inlineData }] } } });
    }
    // An answer that follows another starts where that one ends, hence the `max`. 96,000 bytes at
    // 16,000 samples a second are 48,000 samples, so 3 seconds or 3000 ms are added, and 75 tokens
    // counted.
    speaksUntil = Math.max(Date.now(), speaksUntil) + (samples.length / 2 / rate) * 1000;
    // About as the real voice counts: 25 tokens a second of sound.
    const tokenCount = Math.ceil((samples.length / 2 / rate) * 25);
    send({ usageMetadata: { responseTokensDetails: [{ modality: 'AUDIO', tokenCount }] } });
  }

  socket.on('error', () => socket.terminate());
  socket.on('message', (data) => {
    let message: FromPage;
    try {
      message = JSON.parse(String(data));
    } catch {
      return socket.close(1007);
    }
    if (message.setup) send({ setupComplete: {} });
    if (message.realtimeInput?.audio?.data) listen(Buffer.from(message.realtimeInput.audio.data, 'base64'));
    // Answers share the queue with recognition, so two of them are never spoken into each other.
    for (const { response } of message.toolResponse?.functionResponses ?? []) if (response?.result) next(() => say(response.result!));
  });
}

/** Without TLS, as no browser trusts this service's own certificate; it listens on this computer alone. */
export function createVoiceLine() {
  const tokens = new Map<string, { voice: string; until: number }>();
  const server = createServer((_request, response) => response.writeHead(404).end());
  const sockets = new WebSocketServer({ noServer: true });
  let listening: Promise<unknown> | null = null;

  server.on('upgrade', (request, socket, head) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://127.0.0.1');
    const token = searchParams.get('access_token') ?? '';
    const known = tokens.get(token);
    // Deleted before any check, so that a token is used up even by a wrong path or a late attempt.
    tokens.delete(token);
    if (pathname !== PATH || !known || known.until < Date.now()) {
      socket.end('HTTP/1.1 401 Unauthorized\r\nconnection: close\r\n\r\n');
      return;
    }
    sockets.handleUpgrade(request, socket, head, (open) => serve(open, known.voice));
  });

  return {
    /** An address and the token that opens it once. */
    async open(voice: string): Promise<{ url: string; token: string }> {
      // The first call starts the server on a port the system picks; the kept promise lets calls
      // made meanwhile wait for the same start. The port can be read only after that.
      listening ??= once(server.listen(0, '127.0.0.1'), 'listening');
      await listening;
      const token = randomBytes(24).toString('base64url');
      tokens.set(token, { voice, until: Date.now() + TOKEN_MS });
      return { url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}${PATH}`, token };
    },
    close(): void {
      // Closing the server does not end sockets that were already upgraded, so they are ended
      // first.
      for (const socket of sockets.clients) socket.terminate();
      server.close();
    },
  };
}
