/** What a skill's `requirements.json` may say: the tools it needs on this computer and the stages it expects in a project. */
import { isAbsolute, win32 } from 'node:path';
import { isRecord, record } from '@agent-vantle/contract/reading';

/**
 * The choice of `via` decides which other fields exist: pip and npm need an exact version, and a
 * download needs its digest and the name of the program it provides.
 */
export type InstallSource =
  { via: 'video-tools' } | { via: 'pip' | 'npm'; package: string; version: string } | { via: 'download'; url: string; sha256: string; bin: string };

/**
 * Either an import or a command with its arguments. Where both are given, `python` decides.
 */
export type Verify = { python: string } | { command: string; args?: string[] };

/**
 * A tool after `toolsFor`: the source is the one for this system, the title has fallen back to the
 * id if absent, and a missing check is null.
 */
export interface RequiredTool {
  id: string;
  title: string;
  install: InstallSource;
  verify: Verify | null;
}

export type Gate = 'plan' | 'delivery';

export interface Stage {
  label: string;
  fix: string;
  gate: Gate;
  /**
   * A path relative to the project; `validate` refuses one that leads out of it by its text.
   */
  file?: string;
  fields?: Record<string, unknown>;
  rules?: Record<string, unknown>[];
  probe?: { field: string; width: number; height: number; fix?: string };
  files?: { dirs: string[]; match: string; min: number };
}

/** A file that `validate` found no fault with. */
export interface Requirements {
  /**
   * The tools stay `unknown` because `install` may hold one source or one for each system;
   * `toolsFor` turns them into `RequiredTool`.
   */
  version: 1;
  tools?: unknown[];
  steps?: Stage[];
  applies?: { video_types?: string[] };
  storage?: { work?: string };
}

/**
 * Begins with a letter or digit and has no slash, so neither an option such as `-x` nor a path
 * such as `../x` passes as a program name. The limit is 41 characters.
 */
const COMMAND = /^[A-Za-z0-9][\w.-]{0,40}$/;
/**
 * The first character keeps `--global` from being read as an option. The ending allows extras, as
 * in `whisper[cpu]`.
 */
const PACKAGE = /^[A-Za-z0-9@][\w./-]{0,100}(\[[\w,-]+\])?$/;
const VERSION = /^\d+(\.\d+){1,3}$/;
/**
 * Refuses the characters with which a shell would chain, redirect or substitute, so `a; b` fails.
 * An empty argument passes.
 */
const ARGUMENT = /^[^|;&`$<>\n\r]{0,200}$/;
const MODULE = /^[A-Za-z_][\w.]{0,80}$/;
/**
 * Lower case only, so a digest written in capitals is refused.
 */
const SHA256 = /^[0-9a-f]{64}$/;
const SYSTEMS = ['windows', 'mac', 'linux'];
const FIELD_TYPES = ['number', 'boolean', 'string', 'array', 'nonempty-array', 'object'];

/**
 * The type is tested first because `test` turns its argument into text, and the number 1.2 would
 * otherwise pass as a version.
 */
const fits = (pattern: RegExp, value: unknown): value is string => typeof value === 'string' && pattern.test(value);
const isText = (value: unknown) => typeof value === 'string' && value.trim() !== '';
const isTexts = (value: unknown): value is string[] => Array.isArray(value) && value.every((entry) => typeof entry === 'string');

/** One install source for each system, rather than one for all. */
const isPerSystem = (install: unknown): install is Record<string, unknown> =>
  isRecord(install) && !('via' in install) && SYSTEMS.some((system) => system in install);

/**
 * Compiled as a trial, since `new RegExp` throws on a pattern such as `(`. The empty string is
 * refused because it would match every name.
 */
function isPattern(value: unknown): boolean {
  try {
    return typeof value === 'string' && value !== '' && Boolean(new RegExp(value, 'i'));
  } catch {
    return false;
  }
}

function isHttps(value: unknown): boolean {
  // `canParse` goes first, as `new URL` throws on text that is no URL.
  return typeof value === 'string' && URL.canParse(value) && new URL(value).protocol === 'https:';
}

function sourceProblems(source: unknown, at: string): string[] {
  if (!isRecord(source)) return [`${at}: install must be an object`];
  const problems: [boolean, string][] = [];
  const { via } = source;
  if (via === 'pip' || via === 'npm') {
    problems.push([!fits(PACKAGE, source.package), 'package name is not allowed'], [!fits(VERSION, source.version), 'version must be pinned (exact x.y.z)']);
  } else if (via === 'download') {
    problems.push(
      [!isHttps(source.url), 'a download must be an https URL'],
      [!fits(SHA256, source.sha256), 'a download needs its sha256'],
      [!fits(COMMAND, source.bin), 'a download names the program it provides (bin)'],
    );
  } else problems.push([via !== 'video-tools', `install source "${via}" is not allowed (video-tools, pip, npm or download)`]);
  // Every fault of a source is reported together, each with the place where it was found, so the
  // writer of the file need not fix them one at a time.
  return problems.flatMap(([wrong, problem]) => (wrong ? [`${at}: ${problem}`] : []));
}

function verifyProblems(tool: Record<string, unknown>, at: string): string[] {
  // Leaving the check out is allowed, but `verify: null` is present and is therefore refused as
  // not being an object.
  if (!('verify' in tool)) return [];
  const { verify } = tool;
  if (!isRecord(verify)) return [`${at}.verify must be an object`];
  const { python, command, args = [] } = verify;
  // With `python` given, `command` is not consulted: `os;x` is refused even beside a valid
  // command.
  const sound = python !== undefined ? fits(MODULE, python) : fits(COMMAND, command) && Array.isArray(args) && args.every((arg) => fits(ARGUMENT, arg));
  return sound ? [] : [`${at}.verify must be {"command", "args"} (no shell) or {"python": "<module>"}`];
}

function toolProblems(tool: unknown, at: string): string[] {
  // Without a valid id nothing more is said of the tool, so `../x` with a null install gives one
  // problem and not two.
  if (!isRecord(tool) || !fits(COMMAND, tool.id)) return [`${at}: id is required`];
  const { install } = tool;
  // At least one known system must be present for this form. `beos` beside `windows` is reported
  // as an unknown OS; alone, it is judged as a single source that lacks `via`.
  const sources = isPerSystem(install)
    ? Object.entries(install).flatMap(([system, source]) =>
        SYSTEMS.includes(system) ? sourceProblems(source, `${at}.install.${system}`) : [`${at}: unknown OS ${system}`],
      )
    : sourceProblems(install, `${at}.install`);
  return [...sources, ...verifyProblems(tool, at)];
}

function staysInside(file: unknown): boolean {
  // Judged by the rules of both systems wherever it runs, as the same file may serve on each.
  // `C:x` has a drive but is not absolute, hence the separate test, and only a whole part `..` is
  // refused, so `a..b` passes. Links on the disk are not followed here.
  return typeof file === 'string' && !isAbsolute(file) && !win32.isAbsolute(file) && !/^[A-Za-z]:/.test(file) && !file.split(/[/\\]/).includes('..');
}

function stepProblems(step: unknown, at: string): string[] {
  if (!isRecord(step) || !isText(step.label) || !isText(step.fix)) return [`${at}: label and fix are required`];
  const problems: string[] = [];
  if (step.gate !== 'plan' && step.gate !== 'delivery') problems.push(`${at}: gate must be "plan" or "delivery"`);
  if (step.file !== undefined && !staysInside(step.file)) problems.push(`${at}: file must stay inside the project`);
  for (const [field, type] of Object.entries(record(step.fields))) {
    // `{ "equals": 1 }` is accepted with any value, whereas a plain word must be one of the known
    // types, so `text` is refused.
    if (FIELD_TYPES.includes(type as string) || (isRecord(type) && 'equals' in type)) continue;
    problems.push(`${at}.fields.${field}: use a type (${FIELD_TYPES.join(', ')}) or {"equals": value}`);
  }
  const { dirs, match, min } = record(step.files);
  // All three parts are needed once `files` is present, and one message covers them all. An empty
  // `dirs` list passes.
  if (step.files !== undefined && !(isTexts(dirs) && isPattern(match) && Number.isInteger(min))) problems.push(`${at}.files needs dirs, match and min`);
  return problems;
}

export function validate(file: unknown): string[] {
  // The version comes first and ends the validation, because the rest can only be judged under the
  // rules of a known version.
  if (!isRecord(file) || file.version !== 1) return ['requirements.json must be an object with "version": 1'];
  const { tools, steps } = file;
  return [
    ...(Array.isArray(tools) ? tools.flatMap((tool, index) => toolProblems(tool, `tools[${index}]`)) : []),
    ...(tools !== undefined && !Array.isArray(tools) ? ['tools must be a list'] : []),
    ...(Array.isArray(steps) ? steps.flatMap((step, index) => stepProblems(step, `steps[${index}]`)) : []),
  ];
}

/**
 * Expects tools that `validate` has accepted, since the cast at the end checks nothing.
 */
export function toolsFor({ tools = [] }: Pick<Requirements, 'tools'>, platform: string = process.platform): RequiredTool[] {
  // Any platform other than Windows and macOS is treated as Linux.
  const system = platform === 'win32' ? 'windows' : platform === 'darwin' ? 'mac' : 'linux';
  return tools.map(record).flatMap(({ id, title, install, verify }) => {
    const source = isPerSystem(install) ? install[system] : install;
    // A tool with no source for this system is left out and does not count as missing: on Linux,
    // one that names only `mac` is simply not needed.
    return source ? [{ id, title: title ?? id, install: source, verify: verify ?? null } as RequiredTool] : [];
  });
}
