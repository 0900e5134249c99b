/** Runs the connection check for one tool server and always says how it went. */
import { type ChildProcess, spawn } from 'node:child_process';
import type { McpServerConfig } from '@agent-vantle/contract';
import type { Orphans } from '../orphans';
import type { NodeRuntime } from '../vantle/engine';
import type { ConnectionCheck } from '../vantle/host/options';

const LONGEST_ANSWER = 65_536;
const PATIENCE_MS = 20_000;

export interface ConnectionCheckOptions {
  /** The check's own program. */
  program: string;
  node: NodeRuntime;
  orphans: Pick<Orphans, 'adopt' | 'kill'>;
  patienceMs?: number;
}

export type CheckConnection = (server: McpServerConfig) => Promise<ConnectionCheck>;

function readAnswer(output: string): ConnectionCheck {
  try {
    return JSON.parse(output) as ConnectionCheck;
  } catch {
    return { ok: false, error: 'The connection check stopped unexpectedly.' };
  }
}

export function createConnectionCheck({ program, node, orphans, patienceMs = PATIENCE_MS }: ConnectionCheckOptions): CheckConnection {
  const start = () => spawn(node.bin, [program], { env: { ...process.env, ...node.env }, stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });

  return (server) =>
    new Promise((resolve) => {
      const notStarted = () => resolve({ ok: false, error: 'Could not start the connection check.' });
      let child: ChildProcess & ReturnType<typeof start>;
      try {
        child = orphans.adopt(start(), 'connection check');
      } catch {
        return notStarted();
      }
      const late = setTimeout(() => {
        if (child.pid) orphans.kill(child.pid);
        resolve({ ok: false, error: 'Connection timed out after 20 seconds. Check that the server can start or is reachable.' });
      }, patienceMs);
      let output = '';
      child.stdout.setEncoding('utf8').on('data', (part: string) => {
        if (output.length < LONGEST_ANSWER) output += part;
      });
      // It may have gone before it read what it should check.
      child.stdin.on('error', () => {});
      child.on('error', () => {
        clearTimeout(late);
        notStarted();
      });
      // Not at its exit: the last of what it printed may still be on its way.
      child.on('close', () => {
        clearTimeout(late);
        resolve(readAnswer(output));
      });
      child.stdin.end(JSON.stringify({ server }));
    });
}
