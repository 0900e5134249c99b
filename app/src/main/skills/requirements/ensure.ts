/** Checks the tools that a skill needs and installs the missing ones: with the person's consent, unless the skill ships with the application. */

import { messageOf, record } from '@agent-vantle/contract/reading';
import { sha256 } from '../../../base/digest';
import { readJson, writeJson } from '../../programs/json-file';
import type { SkillInstall } from '../../vantle/host/options';
import type { RequirementEntry } from './load';
import { type InstallSource, type RequiredTool, toolsFor } from './rules';

/**
 * One week in milliseconds: 604,800,000. A success younger than this is believed without any
 * check.
 */
const TRUSTED_MS = 7 * 24 * 3_600_000;

export interface CacheRecord {
  ok: boolean;
  /** The last success. */
  at: number;
  /**
   * The person's consent to exactly this list of tools. It lets a later attempt run the checks and
   * install again without a new question.
   */
  approved?: boolean;
}

export interface RequirementCache {
  get(key: string): CacheRecord | null;
  set(key: string, value: CacheRecord): void;
}

/**
 * What the person is shown about one tool before agreeing, drawn from its install source by
 * `wanted`.
 */
export interface WantedTool {
  id: string;
  title: string;
  via: string;
  /**
   * For a download this holds the URL, and for the video tools null.
   */
  package: string | null;
  version: string | null;
  /** The command that tells whether the tool is there. */
  check: string | null;
}

/**
 * One answer covers all the tools listed; a refusal installs none of them.
 */
export type Approve = (skill: string, tools: WantedTool[]) => boolean | Promise<boolean>;

export interface RequirementDeps {
  /** Runs the program; true when it succeeds. */
  exec(command: string, args: string[]): Promise<boolean>;
  importable(module: string): Promise<boolean>;
  /** These two only look, and run nothing that a skill names. */
  hasProgram(command: string): boolean;
  hasModule(module: string): Promise<boolean>;
  /**
   * Must reject when the install fails, since `ensure` takes a normal return as success if the
   * tool has no check.
   */
  install(source: InstallSource, onLine: (line: string) => void): Promise<void>;
  cache: RequirementCache;
}

/**
 * Without `approve` the answer to the question is no, so a skill from elsewhere cannot install
 * anything by default.
 */
export interface EnsureOptions {
  deps: RequirementDeps;
  platform?: string;
  onLine?: (line: string) => void;
  approve?: Approve;
  now?: () => number;
}

export type RequirementsResult = SkillInstall & { cached?: true };

/**
 * Keeps nothing in memory: each call reads the file anew, and `set` writes it back with the
 * records of the other skills intact.
 */
export function fileCache(file: string): RequirementCache {
  const all = () => record(readJson(file));
  return {
    get: (key) => (Object.hasOwn(all(), key) ? (all()[key] as CacheRecord) : null),
    set: (key, value) => writeJson(file, { ...all(), [key]: value }),
  };
}

/**
 * The digest covers the whole tool list for this system, so a changed version, source or check
 * gives another key, and neither an old success nor an old consent carries over.
 */
const cacheKey = (skill: string, tools: RequiredTool[]) => `${skill}:${sha256(JSON.stringify(tools)).slice(0, 16)}`;

function wanted({ id, title, install, verify }: RequiredTool): WantedTool {
  const { via, package: name, url, version } = install as unknown as Record<string, string | undefined>;
  // Joined with spaces for reading only, as in `cutter --version`; the check itself runs with its
  // separate arguments. A check by import gives null.
  const check = verify && 'command' in verify ? [verify.command, ...(verify.args ?? [])].join(' ') : null;
  return { id, title, via: via!, package: name ?? url ?? null, version: version ?? null, check };
}

/**
 * Goes from the remembered answer to the checks, then the question, then the installs, and stops
 * at the first step that settles the matter. The cache is written at each outcome except a refusal
 * and a cached answer.
 */
export async function ensure({ skill, manifest, builtin }: RequirementEntry, options: EnsureOptions): Promise<RequirementsResult> {
  const { deps, platform, onLine = () => {}, approve = () => false, now = Date.now } = options;
  const tools = toolsFor(manifest, platform);
  const key = cacheKey(skill, tools);
  const known = deps.cache.get(key);
  // The limit is exclusive: a success that is exactly one week old is checked again.
  if (known?.ok && now() - known.at < TRUSTED_MS) return { ok: true, installed: [], failed: [], cached: true };

  // A tool without a check can never be shown to be there, so it counts as missing whenever the
  // cache does not answer.
  const runs = async ({ verify }: RequiredTool) => {
    if (!verify) return false;
    return 'python' in verify ? deps.importable(verify.python) : deps.exec(verify.command, verify.args ?? []);
  };
  const looksThere = async ({ verify }: RequiredTool) => {
    if (!verify) return false;
    return 'python' in verify ? deps.hasModule(verify.python) : deps.hasProgram(verify.command);
  };
  // A check is a command of the skill's choice: a stranger's runs only after the person agreed.
  const trusted = builtin || known?.approved === true;
  const missing: RequiredTool[] = [];
  for (const tool of tools) if (!(await (trusted ? runs(tool) : looksThere(tool)))) missing.push(tool);
  if (missing.length === 0) {
    deps.cache.set(key, { ok: true, at: now() });
    return { ok: true, installed: [], failed: [] };
  }
  if (!trusted) {
    // A refusal is not stored, so the next attempt asks again.
    if (!(await approve(skill, missing.map(wanted)))) return { ok: false, installed: [], failed: [], declined: true };
    // Stored before the installs, so the consent survives if they fail or the application quits
    // halfway. `at: 0` comes after the spread, so an outdated success in `known` cannot count as a
    // fresh one.
    deps.cache.set(key, { ok: false, ...known, approved: true, at: 0 });
  }

  const installed: string[] = [];
  const failed: SkillInstall['failed'] = [];
  // One after another, and a failure does not stop the rest, so the result names each tool that
  // went wrong.
  for (const tool of missing) {
    const { id, title, install, verify } = tool;
    const version = 'version' in install ? ` ${install.version}` : '';
    onLine(`Installing ${title}${version} for ${skill}...`);
    try {
      await deps.install(install, onLine);
      if (verify && !(await runs(tool))) throw new Error('installed, but it does not run yet');
      installed.push(id);
    } catch (error) {
      failed.push({ id, title, reason: messageOf(error).slice(0, 160) });
    }
  }
  const ok = failed.length === 0;
  // One failed tool keeps the whole list from counting as a success. With `at: 0` the next call
  // checks everything anew, and tools that pass then are not installed twice.
  deps.cache.set(key, { ok, approved: true, at: ok ? now() : 0 });
  return { ok, installed, failed };
}
