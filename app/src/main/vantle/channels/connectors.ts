/** Requests about skills and connected apps, with one report for a tool server that stays broken. */
import type { Reporter } from '../../error-reporter';
import type { Requests } from '../../requests';
import type { EngineHost } from '../host/options';

/**
 * Two minutes in milliseconds, measured between status requests, as nothing here runs on a timer.
 */
const REPORT_AFTER_MS = 120_000;

export interface ConnectorChannelsOptions {
  requests: Requests;
  host: () => EngineHost;
  report: Reporter['report'];
  now?: () => number;
}

/**
 * The id is tested before the host sees it: an empty one, or one of 65 characters, throws here.
 */
function connectorId(id: string): string {
  if (!/^[A-Za-z0-9_-]{1,64}$/.test(id)) throw new Error('Unknown connector.');
  return id;
}

export function installConnectorChannels({ requests: { handleRuntime }, host, report, now = Date.now }: ConnectorChannelsOptions): void {
  // Keyed by the name cut to 80 characters. A server that recovers loses its entry, so its next
  // failure starts a new count, but its name stays in the reported set and gives no second report.
  const failedSince = new Map<string, number>();
  const reported = new Set<string>();

  async function watch(servers: { name: string; status: string; error?: string }[], folder: string | undefined): Promise<void> {
    for (const { name: given, status, error } of servers) {
      const name = given.slice(0, 80);
      if (status !== 'failed') {
        failedSince.delete(name);
        continue;
      }
      // Failures seen at 0, 60,000 and 120,000 ms keep since at 0, so the third one reports.
      const since = failedSince.get(name) ?? now();
      failedSince.set(name, since);
      if (now() - since < REPORT_AFTER_MS || reported.has(name)) continue;
      // Marked before the wait for the probe, or a status request in the meantime would report the
      // same server again.
      reported.add(name);
      // The engine may be stopping by now.
      const probe = await Promise.resolve()
        .then(() => host().mcp.probe(given, folder))
        .catch(() => '');
      report({ kind: 'mcp_failure', code: 'mcp_failed', message: `MCP server ${name} failed to start.`, detail: [error, probe].filter(Boolean).join(' | ') });
    }
  }

  handleRuntime('vantle:skills:list', (folder) => host().skills.list(folder));
  handleRuntime('vantle:mcp:status', async (folder) => {
    const servers = await host().mcp.status(folder);
    // Not awaited, so a slow probe does not hold back the list.
    void watch(servers, folder);
    return servers;
  });
  handleRuntime('vantle:connectors:list', () => host().mcp.connectors());
  handleRuntime('vantle:connectors:retry', (id) => host().mcp.reconnect(connectorId(id)));
  handleRuntime('vantle:connectors:test', (id) => host().mcp.test(connectorId(id)));
}
