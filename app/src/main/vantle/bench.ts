/** What a plain question costs: instructions and tools go with each request of every chat. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { toolsOf } from '@agent-vantle/contract/agent-tools';
import { builtinServer, ownServers } from './engine';
import { startBench } from './host/testing/bench';

const appRoot = join(import.meta.dirname, '../../..');
/**
 * A rough ratio, so the result is an estimate and no tokenizer's count: 20,000 bytes count as
 * 5,000 tokens.
 */
const BYTES_A_TOKEN = 4;

export async function bench(): Promise<{ name: string; value: number; unit: string; limit?: number }[]> {
  const home = mkdtempSync(join(tmpdir(), 'av-request-bench-'));
  const others = (['media', 'browser'] as const).map((name) => builtinServer(appRoot, name, { tools: toolsOf(name) }));
  const { host, model, ask, chat, close } = await startBench({ builtinMcp: [...ownServers(appRoot, home), ...others] });
  await host.configure({ skillsRoot: join(appRoot, '../resources/skills') });
  await host.start();
  // The question has to wait for this: tools of a server that isn't connected yet could be missing
  // from the request, and the figure would come out too low.
  const areReady = async () => (await host.mcp.status()).every(({ status }) => status === 'connected');
  // Looks every 50 ms and gives up after 30 seconds.
  for (const end = Date.now() + 30_000; !(await areReady()); await wait(50)) if (Date.now() > end) throw new Error('The tool servers did not start.');
  await ask(await chat(), 'What is the capital of Portugal?');
  // Takes the first request that carries tools and passes over those without.
  const { messages, tools } = model.asked.find((asked) => asked.tools?.length)!;
  await close();
  rmSync(home, { recursive: true, force: true });
  // Counts UTF-8 bytes of the messages and tools only; other fields of the request are left out.
  const value = Buffer.byteLength(JSON.stringify({ messages, tools })) / BYTES_A_TOKEN;
  return [{ name: 'first request of a plain question', value, unit: 'tokens', limit: 7000 }];
}
