/** The settings as the window sees them, and the patches it may store. */
import { isAbsolute } from 'node:path';
import {
  type AppConfig,
  type ApprovalMode,
  type ConnectorApproval,
  type EngineEvent,
  LANGUAGES,
  type TextSize,
  type VantleSettings,
} from '@agent-vantle/contract';
import { record } from '@agent-vantle/contract/reading';
import type { Config } from '../config';
import { textSizeOf } from './app-protocol';
import type { GrantRecord, HostPatch } from './host/options';

const APPROVAL_MODES: readonly ApprovalMode[] = ['ask', 'edit', 'full'];
const CONNECTOR_CHOICES: readonly ConnectorApproval[] = ['ask', 'allow', 'never'];
const TEXT_SIZES: readonly TextSize[] = ['small', 'medium', 'large'];
const MODEL = /^vantle-[a-z0-9-]{1,40}$/;
const MAX_CREDITS = 1_000_000;

const member = <T>(list: readonly T[], value: unknown): T | undefined => list.find((known) => known === value);

export const modelOf = ({ model }: AppConfig): string => (typeof model === 'string' && model.startsWith('vantle-') ? model : 'vantle-flash');

export const approvalMode = ({ vantleApproval, vantleAllowEdits }: AppConfig): ApprovalMode =>
  member(APPROVAL_MODES, vantleApproval) ?? (vantleAllowEdits === true ? 'edit' : 'ask');

export function connectorApprovals(value: unknown): Record<string, ConnectorApproval> {
  const valid = Object.entries(record(value)).filter(([id, choice]) => /^[A-Za-z0-9_-]{1,64}$/.test(id) && member(CONNECTOR_CHOICES, choice));
  return Object.fromEntries(valid.slice(0, 100)) as Record<string, ConnectorApproval>;
}

function cleaned(list: unknown, valid: (entry: string) => boolean, keep: number): string[] {
  const texts = Array.isArray(list) ? list.filter((entry): entry is string => typeof entry === 'string' && entry.length <= 4096 && valid(entry)) : [];
  return texts.slice(-keep);
}

export function approvalGrants(settings: AppConfig) {
  const limit = Number(settings.vantleSpendLimit);
  return {
    toolGrants: cleaned(settings.vantleToolGrants, (entry) => /^[A-Za-z0-9_.:-]{1,200}$/.test(entry), 200),
    folderGrants: cleaned(settings.vantleFolderGrants, isAbsolute, 100),
    siteGrants: cleaned(settings.vantleSiteGrants, (entry) => /^[a-z0-9.-]{1,253}$/.test(entry), 200),
    spendLimit: Number.isFinite(limit) && limit >= 0 && limit <= MAX_CREDITS ? limit : 0,
  };
}

export function settingsView(settings: AppConfig): VantleSettings {
  const { spendLimit, folderGrants, siteGrants } = approvalGrants(settings);
  return {
    model: modelOf(settings),
    mode: settings.vantleMode === 'manual' ? 'manual' : 'auto',
    approval: approvalMode(settings),
    textSize: textSizeOf(settings.textSize),
    language: member(LANGUAGES, settings.language) ?? null,
    showReasoning: settings.hideThinking === false,
    notifications: settings.notifications !== false,
    updateCheck: settings.updateCheck === 'never' ? 'never' : 'prompt',
    engine: 'vantle',
    lastFolder: typeof settings.vantleLastFolder === 'string' ? settings.vantleLastFolder : null,
    connectorApproval: connectorApprovals(settings.vantleConnectorApproval),
    spendLimit,
    folderGrants,
    siteGrants,
    parallelAgents: settings.vantleParallelAgents === true,
    agentsMode: settings.vantleAgentsMode === 'team' ? 'team' : 'single',
    accountMemory: settings.vantleAccountMemory !== false,
    shareInsights: settings.vantleShareInsights !== false,
    brandDistinct: settings.vantleBrandDistinct === true,
  };
}

/** The valid fields of a patch, under the names of the settings file. Grants can only be taken away here. */
export function settingsPatch(value: unknown, stored: AppConfig): Partial<AppConfig> {
  const patch = record(value);
  const grants = approvalGrants(stored);
  const kept: Partial<AppConfig> = {};
  const flag = (field: string, key: 'vantleParallelAgents' | 'vantleAccountMemory' | 'vantleShareInsights' | 'vantleBrandDistinct') => {
    if (typeof patch[field] === 'boolean') kept[key] = patch[field];
  };
  if (typeof patch.model === 'string' && MODEL.test(patch.model)) kept.model = patch.model;
  if (patch.mode === 'auto' || patch.mode === 'manual') kept.vantleMode = patch.mode;
  kept.vantleApproval = member(APPROVAL_MODES, patch.approval);
  kept.textSize = member(TEXT_SIZES, patch.textSize);
  if (patch.language === null) kept.language = null;
  else kept.language = member(LANGUAGES, patch.language);
  if (typeof patch.lastFolder === 'string' && isAbsolute(patch.lastFolder)) kept.vantleLastFolder = patch.lastFolder;
  if (patch.connectorApproval && typeof patch.connectorApproval === 'object') kept.vantleConnectorApproval = connectorApprovals(patch.connectorApproval);
  const { spendLimit } = patch;
  if (typeof spendLimit === 'number' && spendLimit >= 0 && spendLimit <= MAX_CREDITS) kept.vantleSpendLimit = Math.round(spendLimit);
  const { folderGrants, siteGrants } = patch;
  if (Array.isArray(folderGrants)) kept.vantleFolderGrants = grants.folderGrants.filter((folder) => folderGrants.includes(folder));
  if (Array.isArray(siteGrants)) kept.vantleSiteGrants = grants.siteGrants.filter((site) => siteGrants.includes(site));
  flag('parallelAgents', 'vantleParallelAgents');
  if (patch.agentsMode === 'single' || patch.agentsMode === 'team') kept.vantleAgentsMode = patch.agentsMode;
  flag('accountMemory', 'vantleAccountMemory');
  flag('shareInsights', 'vantleShareInsights');
  flag('brandDistinct', 'vantleBrandDistinct');
  return Object.fromEntries(Object.entries(kept).filter(([, entry]) => entry !== undefined)) as Partial<AppConfig>;
}

/** What the running host has to hear of a stored patch, one configure call an entry. */
export function hostPatches(written: Partial<AppConfig>, stored: AppConfig): HostPatch[] {
  const patches: HostPatch[] = [];
  if (written.vantleAgentsMode) patches.push({ agentsMode: written.vantleAgentsMode });
  if (written.vantleShareInsights !== undefined) patches.push({ shareInsights: written.vantleShareInsights });
  if (written.vantleAccountMemory !== undefined) patches.push({ accountMemory: written.vantleAccountMemory });
  if (written.vantleParallelAgents !== undefined) patches.push({ parallelAgents: written.vantleParallelAgents });
  const grants = approvalGrants(stored);
  const rest: HostPatch = {
    ...(written.model && { model: written.model }),
    ...(written.vantleMode && { mode: written.vantleMode === 'manual' ? ('everyday' as const) : ('auto' as const) }),
    ...(written.vantleApproval && { approval: written.vantleApproval }),
    ...(written.vantleConnectorApproval && { connectorApproval: written.vantleConnectorApproval }),
    ...(written.vantleSpendLimit !== undefined && { spendLimit: grants.spendLimit }),
    ...(written.vantleFolderGrants && { folderGrants: grants.folderGrants }),
    ...(written.vantleSiteGrants && { siteGrants: grants.siteGrants }),
  };
  if (Object.keys(rest).length > 0) patches.push(rest);
  return patches;
}

export interface SettingsOptions {
  config: Config;
  /** Hands a change to the engine host, where there is one. */
  configure: (patch: HostPatch) => void;
  log: (text: string) => void;
  push: (event: EngineEvent) => void;
}

export function createSettings({ config, configure, log, push }: SettingsOptions) {
  const view = () => settingsView(config.read());

  function set(value: unknown): VantleSettings {
    const patch = settingsPatch(value, config.read());
    if (Object.keys(patch).length > 0) {
      const stored = config.write(patch);
      for (const change of hostPatches(patch, stored)) configure(change);
    }
    return view();
  }

  function grantPatch(grant: GrantRecord, stored: AppConfig): Partial<AppConfig> {
    const add = (list: string[], entries: string[], keep: number) => [...list, ...entries.filter((entry) => !list.includes(entry))].slice(-keep);
    const { toolGrants, folderGrants, siteGrants } = approvalGrants(stored);
    switch (grant.kind) {
      case 'tool':
        return { vantleToolGrants: add(toolGrants, [grant.action], 200) };
      case 'connector':
        return { vantleConnectorApproval: { ...connectorApprovals(stored.vantleConnectorApproval), [grant.id]: 'allow' } };
      case 'folder':
        return { vantleFolderGrants: add(folderGrants, grant.folders, 100) };
      case 'site':
        return { vantleSiteGrants: add(siteGrants, [grant.site], 200) };
      default:
        return {};
    }
  }

  /** Stores an "Always allow" answer; the host has applied it to itself already. */
  function saveGrant(grant: GrantRecord): void {
    const patch = grantPatch(grant, config.read());
    if (Object.keys(patch).length === 0) return;
    config.write(patch);
    log(`Approval saved: Always allow ${grant.kind}`);
    push({ type: 'settings.updated', at: Date.now(), data: view() });
  }

  return { view, set, saveGrant };
}
