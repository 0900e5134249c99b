/** What the relay adds to the wait for a model's first word. */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createGateway } from './index';

/**
 * With 300 rounds per path, median() picks index 150 of the sorted values, the upper of the two
 * middle ones.
 */
const ROUNDS = 300;
/**
 * About 100,000 characters of prompt. The relay reads a request in full before sending it on, so
 * the size of the body is part of the measured delay.
 */
const BODY = JSON.stringify({ model: 'vantle-flash', stream: true, messages: [{ role: 'user', content: 'word '.repeat(20_000) }] });

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

/**
 * Times one request up to the first chunk of its body, then reads the rest so that no answer is
 * still running when the next round starts.
 */
async function firstByte(origin: string, token: string): Promise<number> {
  const started = performance.now();
  const response = await fetch(`${origin}/v1/chat/completions`, { method: 'POST', headers: { authorization: `Bearer ${token}` }, body: BODY });
  const reader = response.body!.getReader();
  await reader.read();
  const waited = performance.now() - started;
  while (!(await reader.read()).done);
  return waited;
}

export async function bench(): Promise<{ name: string; value: number; unit: string; limit?: number }[]> {
  const model = createServer((request, response) => {
    // Without resume() the unread body would keep 'end' from firing, and the answer would not be
    // sent.
    request.resume().on('end', () => response.writeHead(200, { 'content-type': 'text/event-stream' }).end('data: {"choices":[]}\n\ndata: [DONE]\n\n'));
  });
  await new Promise<void>((resolve) => model.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;
  const relay = await createGateway(
    { apiKey: () => 'av_bench', expiresAt: () => Number.POSITIVE_INFINITY },
    { origin, contract: { client: 'desktop/0', taskState: { get: () => null }, onTerminal: () => {} } },
  );
  const direct: number[] = [];
  const relayed: number[] = [];
  // Direct and relayed calls take turns, so a slow spell of the machine falls on both lists.
  for (let round = 0; round < ROUNDS; round += 1) {
    direct.push(await firstByte(origin, 'none'));
    relayed.push(await firstByte(relay.origin, relay.token));
  }
  await relay.close();
  model.closeAllConnections();
  model.close();
  return [{ name: 'relay: added to the first byte (median)', value: median(relayed) - median(direct), unit: 'ms', limit: 3 }];
}
