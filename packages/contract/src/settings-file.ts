/** The keys of `config.json`. Each module owns its own keys; the file holds only what has been written. */
import type { Appearance, ConnectorApproval, LanguageId, StoredChoices, SwitchKey } from './records';

export interface AccountRecord {
  email: string;
  plan: { id: string; name: string } | null;
  signedInAt: string | null;
  managedAccess: boolean;
  previousProvider: string | null;
  previousModel: string | null;
  github: { login: string } | null;
}

/** What became of the settings when their file was found damaged: the last good copy is used, or there was none. */
export type SettingsDamage = 'restored' | 'lost';

export interface AppConfig extends Partial<Record<SwitchKey, boolean>>, StoredChoices {
  schemaVersion: number;
  provider: string | null;
  model: string | null;
  updateCheck: 'prompt' | 'never';
  hideThinking: boolean;
  notifications: boolean;
  appearance: Appearance;
  appearanceSync?: unknown;
  usageNoticesSeen: string[];
  account: AccountRecord | null;
  language?: LanguageId | null;
  vantleAllowEdits?: boolean;
  vantleConnectorApproval?: Record<string, ConnectorApproval>;
  vantleSpendLimit?: number;
  vantleToolGrants?: string[];
  vantleFolderGrants?: string[];
  vantleSiteGrants?: string[];
  vantleLastFolder?: string | null;
  vantleWorkRouting?: boolean;
  vantleVideoInput?: boolean;
  reverseEngineer?: boolean;
  ledgerUpload?: boolean;
  dictation?: { model: string; language: string; deviceId: string; shortcut: string; hinted: boolean };
  browserSetupOffered?: boolean;
  githubLogin?: string | null;
  remoteHost?: boolean;
  /** Whose account gave the permissions to view and control. */
  remoteAccount?: string;
  remoteHostSince?: number;
  remoteAwake?: boolean;
  remoteControl?: boolean;
  remoteWebControl?: boolean;
  remoteName?: string;
  toolsAutoInstalled?: Record<string, string>;
}
