/** The settings as the window sees them, and the patches it may store. */
import { isAbsolute } from 'node:path';
import {
  type AppConfig,
  type ApprovalMode,
  CHOICES,
  type Choices,
  type ConnectorApproval,
  type EngineEvent,
  LANGUAGES,
  SWITCHES,
  type Switch,
  type SwitchKey,
  type VantleSettings,
} from '@agent-vantle/contract';
import { record } from '@agent-vantle/contract/reading';
import type { Config } from '../config';
import type { GrantRecord, HostPatch } from './host/options';

const CONNECTOR_CHOICES: readonly ConnectorApproval[] = ['ask', 'allow', 'never'];
const LANGUAGE_IDS = LANGUAGES.map(({ id }) => id);
/**
 * Stricter than modelOf, which asks only for the prefix: this decides what may be stored, modelOf
 * what an existing file may show.
 */
const MODEL = /^vantle-[a-z0-9-]{1,40}$/;
const MAX_CREDITS = 1_000_000;

/**
 * Returns the matching entry, not a boolean, so a value of unknown type comes back typed. Callers
 * test the result for truth, so a list with an empty string in it would not work.
 */
const member = <T>(list: readonly T[], value: unknown): T | undefined => list.find((known) => known === value);

export const modelOf = ({ model }: AppConfig): string => (typeof model === 'string' && model.startsWith('vantle-') ? model : 'vantle-flash');

/**
 * A valid vantleApproval wins. Only without one does the older vantleAllowEdits count: true gives
 * 'edit', anything else 'ask'.
 */
export const approvalMode = ({ vantleApproval, vantleAllowEdits }: AppConfig): ApprovalMode =>
  member(CHOICES.approval.of, vantleApproval) ?? (vantleAllowEdits === true ? 'edit' : 'ask');

export function connectorApprovals(value: unknown): Record<string, ConnectorApproval> {
  // Bad entries are dropped one by one and the rest kept: { good: 'never', 'bad id': 'allow',
  // other: 'maybe' } leaves only good. The cut to 100 comes after the filter, so bad entries take
  // up no places.
  const valid = Object.entries(record(value)).filter(([id, choice]) => /^[A-Za-z0-9_-]{1,64}$/.test(id) && member(CONNECTOR_CHOICES, choice));
  return Object.fromEntries(valid.slice(0, 100)) as Record<string, ConnectorApproval>;
}

/**
 * Keeps the end of the list, because grantPatch appends: when there are too many, the oldest go.
 * Anything but an array gives an empty list.
 */
function cleaned(list: unknown, valid: (entry: string) => boolean, keep: number): string[] {
  const texts = Array.isArray(list) ? list.filter((entry): entry is string => typeof entry === 'string' && entry.length <= 4096 && valid(entry)) : [];
  return texts.slice(-keep);
}

export function approvalGrants(settings: AppConfig) {
  // A missing limit becomes NaN and one above MAX_CREDITS fails the range test; both read as 0.
  const limit = Number(settings.vantleSpendLimit);
  return {
    toolGrants: cleaned(settings.vantleToolGrants, (entry) => /^[A-Za-z0-9_.:-]{1,200}$/.test(entry), 200),
    folderGrants: cleaned(settings.vantleFolderGrants, isAbsolute, 100),
    siteGrants: cleaned(settings.vantleSiteGrants, (entry) => /^[a-z0-9.-]{1,253}$/.test(entry), 200),
    spendLimit: Number.isFinite(limit) && limit >= 0 && limit <= MAX_CREDITS ? limit : 0,
  };
}

/** One setting of the window: how it reads from the file, what a value from a page may store, and what the engine host hears of it. */
interface Setting<T> {
  /**
   * Gets the file's raw values, so it has to return a valid T even for a missing or malformed
   * field.
   */
  show: (stored: AppConfig) => T;
  /** Nothing for a value that is no choice. Without it the setting is changed elsewhere. */
  keep?: (value: unknown, stored: AppConfig) => Partial<AppConfig> | undefined;
  /**
   * Left out for settings the host is not told about.
   */
  tell?: (value: T) => HostPatch;
  /** The host restarts agents for it, so it hears of it in a call of its own. */
  alone?: boolean;
}

function switched(name: Switch): Setting<boolean> {
  const { byDefault, forHost } = SWITCHES[name];
  // Builds the file's name for the switch: shareInsights is stored as vantleShareInsights.
  const key = `vantle${name[0]!.toUpperCase()}${name.slice(1)}` as SwitchKey;
  return {
    // Anything but a boolean reads as the default: a switch that is on by default goes off only
    // for false, one that is off goes on only for true.
    show: ({ [key]: on }) => (byDefault ? on !== false : on === true),
    keep: (value) => (typeof value === 'boolean' ? { [key]: value } : undefined),
    ...(forHost && { tell: (on) => ({ [name]: on }), alone: true }),
  };
}
const switches = Object.fromEntries((Object.keys(SWITCHES) as Switch[]).map((name) => [name, switched(name)])) as Record<Switch, Setting<boolean>>;

const chosen = (name: keyof Choices, { key, of, forHost }: (typeof CHOICES)[keyof Choices]): Setting<string> => ({
  // The first option in the list is the default, so reordering the options in CHOICES changes what
  // people without a stored choice get.
  show: ({ [key]: choice }) => member<string>(of, choice) ?? of[0],
  keep: (value) => (member<string>(of, value) ? { [key]: value } : undefined),
  ...(forHost && { tell: (choice) => ({ [name]: choice }), alone: true }),
});
const choices = Object.fromEntries(Object.entries(CHOICES).map(([name, row]) => [name, chosen(name as keyof Choices, row)])) as unknown as {
  [Name in keyof Choices]: Setting<Choices[Name]>;
};

const SETTINGS: { [K in keyof VantleSettings]: Setting<VantleSettings[K]> } = {
  model: {
    show: modelOf,
    // The pattern is case-sensitive: 'vantle-pro' is stored, 'Vantle-pro' is not.
    keep: (value) => (typeof value === 'string' && MODEL.test(value) ? { model: value } : undefined),
    tell: (model) => ({ model }),
  },
  ...switches,
  ...choices,
  mode: { ...choices.mode, tell: (mode) => ({ mode: mode === 'manual' ? 'everyday' : 'auto' }), alone: false },
  approval: { ...choices.approval, show: approvalMode, alone: false },
  language: {
    show: ({ language }) => member(LANGUAGE_IDS, language) ?? null,
    // null is a choice here, the same value show gives when no known language is stored. It comes
    // back wrapped in an object, so hostPatches also sees it as accepted.
    keep: (value) => (value === null || member<unknown>(LANGUAGE_IDS, value) ? { language: value as AppConfig['language'] } : undefined),
  },
  showReasoning: { show: ({ hideThinking }) => hideThinking === false },
  notifications: { show: ({ notifications }) => notifications !== false },
  updateCheck: { show: ({ updateCheck }) => (updateCheck === 'never' ? 'never' : 'prompt') },
  engine: { show: () => 'vantle' },
  lastFolder: {
    show: ({ vantleLastFolder }) => (typeof vantleLastFolder === 'string' ? vantleLastFolder : null),
    keep: (value) => (typeof value === 'string' && isAbsolute(value) ? { vantleLastFolder: value } : undefined),
  },
  connectorApproval: {
    show: ({ vantleConnectorApproval }) => connectorApprovals(vantleConnectorApproval),
    // Replaces the whole map: a connector the patch leaves out loses its stored choice.
    keep: (value) => (value && typeof value === 'object' ? { vantleConnectorApproval: connectorApprovals(value) } : undefined),
    tell: (connectorApproval) => ({ connectorApproval }),
  },
  spendLimit: {
    show: (stored) => approvalGrants(stored).spendLimit,
    // NaN fails both comparisons, and a string such as '5' is refused although approvalGrants
    // would convert one found in the file. Rounding follows the range test: 12.6 is stored as 13.
    keep: (value) => (typeof value === 'number' && value >= 0 && value <= MAX_CREDITS ? { vantleSpendLimit: Math.round(value) } : undefined),
    tell: (spendLimit) => ({ spendLimit }),
  },
  // Grants can only be taken away here.
  folderGrants: {
    show: (stored) => approvalGrants(stored).folderGrants,
    // Filters the stored list by the patch, never the reverse, so a page cannot add a grant: with
    // '/a' and '/b' stored, ['/b', '/new'] leaves ['/b'].
    keep: (value, stored) =>
      Array.isArray(value) ? { vantleFolderGrants: approvalGrants(stored).folderGrants.filter((one) => value.includes(one)) } : undefined,
    tell: (folderGrants) => ({ folderGrants }),
  },
  siteGrants: {
    show: (stored) => approvalGrants(stored).siteGrants,
    keep: (value, stored) => (Array.isArray(value) ? { vantleSiteGrants: approvalGrants(stored).siteGrants.filter((one) => value.includes(one)) } : undefined),
    tell: (siteGrants) => ({ siteGrants }),
  },
};

/**
 * Setting<never> lets rows with different value types share one list; the functions below pass
 * values between a row's own show, keep and tell.
 */
const ROWS = Object.entries(SETTINGS) as unknown as [keyof VantleSettings, Setting<never>][];

export const settingsView = (settings: AppConfig): VantleSettings =>
  Object.fromEntries(ROWS.map(([name, { show }]) => [name, show(settings)])) as unknown as VantleSettings;

/** What a host that starts anew hears of the settings. */
export const hostSettings = (stored: AppConfig): HostPatch =>
  Object.assign({ toolGrants: approvalGrants(stored).toolGrants }, ...ROWS.map(([, { show, tell }]) => tell?.(show(stored))));

/** The valid fields of a patch, under the names of the settings file. */
export function settingsPatch(value: unknown, stored: AppConfig): Partial<AppConfig> {
  const patch = record(value);
  // Only fields the patch itself carries are looked at. A refused value gives undefined, which
  // Object.assign skips, so one bad field does not stop the others.
  return Object.assign({}, ...ROWS.map(([name, { keep }]) => (Object.hasOwn(patch, name) ? keep?.(patch[name], stored) : undefined)));
}

/** What the running host has to hear of a patch that was stored, one configure call an entry. */
function hostPatches(value: unknown, stored: AppConfig, before: AppConfig): HostPatch[] {
  // Asks keep again with the settings from before the write, the same input settingsPatch had, so
  // the fields told are exactly those that were accepted.
  const changed = ROWS.filter(([name, { keep }]) => Object.hasOwn(record(value), name) && keep?.(record(value)[name], before));
  // Tells the value as read back from the stored settings, not the one in the patch: for a
  // spendLimit of 12.6 the host hears 13.
  const told = changed.flatMap(([, { show, tell, alone }]) => (tell ? [{ patch: tell(show(stored)), alone }] : []));
  const together = told.filter(({ alone }) => !alone).map(({ patch }) => patch);
  // Settings marked alone come first, one call each; the others are merged into a single last
  // call. With no others, no empty patch is sent.
  return [...told.filter(({ alone }) => alone).map(({ patch }) => patch), ...(together.length > 0 ? [Object.assign({}, ...together)] : [])];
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
    // Has to be read before the write, since hostPatches needs the earlier settings to judge the
    // patch.
    const before = config.read();
    const patch = settingsPatch(value, before);
    // A patch with nothing valid in it causes no write and no configure call; the caller still
    // gets the current view.
    if (Object.keys(patch).length > 0) {
      const stored = config.write(patch);
      for (const change of hostPatches(value, stored, before)) configure(change);
    }
    return view();
  }

  function grantPatch(grant: GrantRecord, stored: AppConfig): Partial<AppConfig> {
    // Appends only what the list lacks and trims from the front: ['/a'] with ['/a', '/c'] gives
    // ['/a', '/c'].
    const add = (list: string[], entries: string[], keep: number) => [...list, ...entries.filter((entry) => !list.includes(entry))].slice(-keep);
    const { toolGrants, folderGrants, siteGrants } = approvalGrants(stored);
    switch (grant.kind) {
      case 'tool':
        return { vantleToolGrants: add(toolGrants, [grant.action], 200) };
      case 'connector':
        // Overrides an earlier 'ask' or 'never' for this connector and keeps the choices for the
        // others.
        return { vantleConnectorApproval: { ...connectorApprovals(stored.vantleConnectorApproval), [grant.id]: 'allow' } };
      case 'folder':
        return { vantleFolderGrants: add(folderGrants, grant.folders, 100) };
      case 'site':
        return { vantleSiteGrants: add(siteGrants, [grant.site], 200) };
      // An unknown kind gives an empty patch, on which saveGrant stops before it writes, logs or
      // announces anything.
      default:
        return {};
    }
  }

  /** Stores an "Always allow" answer; the host has applied it to itself already. */
  function saveGrant(grant: GrantRecord): void {
    const patch = grantPatch(grant, config.read());
    if (Object.keys(patch).length === 0) return;
    config.write(patch);
    // Names only the kind of grant, so folder paths and sites stay out of this log line.
    log(`Approval saved: Always allow ${grant.kind}`);
    // Comes after the write because view reads the config again, and the event has to carry the
    // new grant.
    push({ type: 'settings.updated', at: Date.now(), data: view() });
  }

  return { view, set, saveGrant };
}
