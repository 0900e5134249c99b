/** What this computer allows its account's others: read anew at every use, so that a change holds from the next request on. */
import type { RemoteSettings } from '@agent-vantle/contract';
import { accountRecord } from '../account';
import type { Config } from '../config';

const LONGEST_NAME = 40;
const SYSTEM_NAMES: Record<string, string> = { darwin: 'Mac', win32: 'Windows PC' };

/** A name as people are shown it, whoever gave it. */
export const shownName = (given: string): string =>
  given
    .replace(/[\x00-\x1f]/g, '')
    .trim()
    .slice(0, LONGEST_NAME);

export type SettingsView = Required<Pick<RemoteSettings, 'host' | 'control' | 'webControl' | 'awake' | 'since' | 'name'>>;

export function createSettingsStore({
  config,
  agentId,
  platform,
  now = Date.now,
}: {
  config: Pick<Config, 'read' | 'write'>;
  agentId: string;
  platform: string;
  now?: () => number;
}) {
  const defaultName = `${SYSTEM_NAMES[platform] ?? 'Computer'} ${agentId.slice(-4)}`;
  const account = () => accountRecord(config.read())?.email ?? '';
  return {
    view(): SettingsView {
      const { remoteHost, remoteControl, remoteWebControl, remoteAwake, remoteHostSince, remoteName } = config.read();
      return {
        host: remoteHost === true,
        control: remoteControl === true,
        webControl: remoteWebControl === true,
        awake: remoteAwake !== false,
        since: Number(remoteHostSince) || 0,
        name: (typeof remoteName === 'string' && remoteName.trim().slice(0, LONGEST_NAME)) || defaultName,
      };
    },
    /** What somebody has allowed the computers of their account is not for those of the next. */
    accountChanged(): void {
      const { remoteAccount } = config.read();
      if (!remoteAccount || remoteAccount !== account()) config.write({ remoteHost: false, remoteControl: false, remoteWebControl: false });
    },
    change({ host, control, webControl, awake, name }: Partial<SettingsView>): void {
      config.write({
        remoteAccount: account(),
        ...(host !== undefined && { remoteHost: host }),
        ...(host && { remoteHostSince: now() }),
        ...(awake !== undefined && { remoteAwake: awake }),
        ...(control !== undefined && { remoteControl: control }),
        ...(webControl !== undefined && { remoteWebControl: webControl }),
        ...(name !== undefined && { remoteName: shownName(name) }),
      });
    },
  };
}
