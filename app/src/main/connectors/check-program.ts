/**
 * The connection check: a program of its own, so that a tool server that misbehaves takes nothing along. It gets
 * { server } on standard input, connects as the agent would, and prints what it found as one JSON text.
 */
import { text } from 'node:stream/consumers';
import type { McpServerConfig } from '@agent-vantle/contract';
import { boundedFetch } from '@agent-vantle/contract/bounded-fetch';
import { reasonIn } from '@agent-vantle/contract/last-words';
import { INHERIT } from '@agent-vantle/engine-host/environment';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { ConnectionCheck } from '../vantle/host/options';
import { allTools } from './all-tools';

const LONGEST_ERROR = 300;

/** What a server gets from the engine, and no more: one that needs a variable of the person's shell must fail here too. */
function environmentOf(own: Record<string, string> = {}): Record<string, string> {
  const inherited = INHERIT.flatMap((name) => (process.env[name] === undefined ? [] : [[name, process.env[name]]]));
  return { ...Object.fromEntries(inherited), ...own };
}

function transportFor({ command = '', args, cwd, env, url, headers = {} }: McpServerConfig, onSaid: (part: string) => void) {
  if (url) return new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers }, fetch: boundedFetch() });
  const transport = new StdioClientTransport({ command, args, cwd, env: environmentOf(env), stderr: 'pipe' });
  transport.stderr?.on('data', (part: Buffer) => onSaid(part.toString('utf8')));
  return transport;
}

function sentenceFor(error: Error & { code?: unknown }, { command }: McpServerConfig, said: string): string {
  if (error.code === 401 || error.code === 403) return `The server refused the sign-in (${error.code}). Check its headers.`;
  if (error.code === 'ENOENT') return `${command} was not found on this computer.`;
  const last = reasonIn(said);
  if (/connection closed|EPIPE/i.test(error.message)) return `The program ended before it answered.${last ? ` It said: ${last}` : ''}`;
  const cause = error.cause instanceof Error ? error.cause.message : '';
  return cause && error.message === 'fetch failed'
    ? `The server can't be reached: ${cause}`
    : error.message.replace(/^(MCP error -?\d+|Streamable HTTP error): (Error POSTing to endpoint[^:]*: )?/, '');
}

async function check(server: McpServerConfig): Promise<ConnectionCheck> {
  let said = '';
  const client = new Client({ name: 'agent-vantle', version: '1.0.0' });
  const secrets = [...Object.values(server.env ?? {}), ...Object.values(server.headers ?? {})].filter((value) => value.length > 3);
  try {
    await client.connect(
      transportFor(server, (part) => {
        said = (said + part).slice(-8000);
      }),
    );
    return { ok: true, tools: (await allTools(client)).map(({ name }) => name) };
  } catch (error) {
    const sentence = secrets.reduce((words, secret) => words.replaceAll(secret, '***'), sentenceFor(error as Error, server, said));
    return { ok: false, error: sentence.slice(0, LONGEST_ERROR) };
  } finally {
    await client.close().catch(() => {}); // it has ended already
  }
}

const { server } = JSON.parse(await text(process.stdin)) as { server: McpServerConfig };
process.stdout.write(JSON.stringify(await check(server)), () => process.exit(0));
