import type { ChildProcess } from 'node:child_process';
import { LONGEST_MESSAGE, MessageTooLong } from '@agent-vantle/contract/bounded-fetch';
import { endTree } from '@agent-vantle/system/end-tree';
import { start } from '@agent-vantle/system/start';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';

export interface ProgramOptions {
  command: string;
  args: string[];
  cwd: string;
  env: Record<string, string>;
  /** Throws for what is no message. */
  parse(value: unknown): JSONRPCMessage;
  /** What the program prints beside the protocol. */
  onSaid(text: string): void;
}

/**
 * Messages as lines over a program's input and output. Unlike the library's own transport it looks at each piece once:
 * a picture of some megabytes comes in hundreds of them, and the chats must not wait meanwhile.
 */
export function programTransport({ command, args, cwd, env, parse, onSaid }: ProgramOptions): Transport & { kill(): Promise<void> } {
  let child: ChildProcess | undefined;
  let pieces: Buffer[] = [];
  let size = 0;

  const transport: Transport & { kill(): Promise<void> } = {
    async kill() {
      if (!child?.pid || child.exitCode !== null) return;
      // There a shell may stand between this process and the program.
      if (process.platform === 'win32') await endTree(child.pid);
      else child.kill('SIGKILL');
    },
    start: () =>
      new Promise((resolve, reject) => {
        const program = start(command, args, { cwd, env, stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true });
        child = program;
        program.once('spawn', resolve);
        program.on('error', (error) => {
          reject(error);
          transport.onerror?.(error);
        });
        program.once('close', () => transport.onclose?.());
        program.stdin.on('error', (error) => transport.onerror?.(error));
        program.stderr.setEncoding('utf8').on('data', onSaid);
        program.stdout.on('data', take);
      }),
    send: (message) =>
      new Promise((resolve, reject) => {
        if (!child?.stdin?.writable) return reject(new Error('Connection closed'));
        child.stdin.write(`${JSON.stringify(message)}\n`, (error) => (error ? reject(error) : resolve()));
      }),
    /** A well-behaved program ends with its input. */
    async close() {
      const program = child;
      if (!program || program.exitCode !== null || program.signalCode !== null) return;
      const ended = new Promise((resolve) => program.once('close', resolve));
      program.stdin?.end();
      await ended;
    },
  };

  function take(data: Buffer) {
    let from = 0;
    for (let end = data.indexOf(10); end >= 0; end = data.indexOf(10, from)) {
      const line = Buffer.concat([...pieces, data.subarray(from, end)]).toString('utf8');
      pieces = [];
      size = 0;
      from = end + 1;
      if (line.trim()) read(line);
    }
    if (from === data.length || size > LONGEST_MESSAGE) return;
    size += data.length - from;
    pieces.push(data.subarray(from));
    if (size <= LONGEST_MESSAGE) return;
    pieces = [];
    transport.onerror?.(new MessageTooLong());
  }

  function read(line: string) {
    let message: JSONRPCMessage;
    try {
      message = parse(JSON.parse(line));
    } catch (error) {
      transport.onerror?.(error as Error);
      return;
    }
    transport.onmessage?.(message);
  }

  return transport;
}
