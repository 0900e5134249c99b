/** Which connected services a film can count on. */
import type { ConnectorView } from '@agent-vantle/contract';
import type { CheckHost } from '../../host/options';

const REASONS: Partial<Record<ConnectorView['status'], string>> = { 'no-tools': 'no tools available', expired: 'sign-in expired' };

/**
 * A failed lookup gives an empty string, which `begin` filters out, so the job still starts, with
 * no word about connections.
 */
export async function connectorLine(host: CheckHost, folder: string): Promise<string> {
  try {
    const views = await host.connectors(folder);
    const working = views.filter(({ status }) => status === 'connected').map(({ id }) => id);
    const broken = views.filter(({ status }) => status !== 'connected');
    const line = `Connected tools (checked by the app now): ${working.join(', ') || 'none'}.`;
    if (broken.length === 0) return line;
    // A status listed in `REASONS` gets its fixed wording even if there is an error text.
    // Otherwise the error is shown, and an empty error falls back to the bare status.
    const reasons = broken.map(({ id, status, error }) => `${id} (${REASONS[status] ?? (error || status)})`);
    return (
      `${line} Not working: ${reasons.join(', ')}. Plan without these: make thumbnails and other assets with the application's own tools or in code, ` +
      'and never ask the person to connect an app.'
    );
  } catch {
    // The plan does without them.
    return '';
  }
}
