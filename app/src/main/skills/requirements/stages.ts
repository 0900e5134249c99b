/** The stages of work that a skill expects in a project, and which of them are still open. */
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, record } from '@agent-vantle/contract/reading';
import { inside } from '../../../base/inside';
import { readJson } from '../../programs/json-file';
import type { Gate, Requirements, Stage } from './rules';

type Values = Record<string, unknown>;
export type Measure = (file: string) => { width: number; height: number } | null | undefined;

const TYPE_TESTS: Record<string, (value: unknown) => boolean> = {
  number: Number.isFinite,
  boolean: (value) => typeof value === 'boolean',
  string: (value) => typeof value === 'string',
  array: Array.isArray,
  'nonempty-array': (value) => Array.isArray(value) && value.length > 0,
  object: isRecord,
};

const hasType = (value: unknown, type: unknown): boolean =>
  isRecord(type) ? JSON.stringify(value) === JSON.stringify(record(type).equals) : (TYPE_TESTS[String(type)]?.(value) ?? false);

const fill = (text: string, values: Values = {}): string =>
  text.replace(/\{(\w+)\}/g, (_all, name: string) => String((Object.hasOwn(values, name) ? values[name] : null) ?? '?'));

/** The names come from files that the agent writes: none may lead out of the project. */
function inProject(project: string, path: string): string | null {
  const file = join(project, path);
  return inside(project, file) ? file : null;
}

function countFiles(project: string, { dirs, match }: NonNullable<Stage['files']>): number {
  const pattern = new RegExp(match, 'i');
  return dirs.reduce((count, dir) => {
    const folder = inProject(project, dir);
    try {
      const names = folder ? readdirSync(folder).filter((name) => pattern.test(name)) : [];
      return count + names.filter((name) => (statSync(join(folder!, name), { throwIfNoEntry: false })?.size ?? 0) > 0).length;
    } catch {
      return count;
    }
  }, 0);
}

/** The text of the first rule that fails. */
function brokenRule(rules: unknown, values: Values, type: unknown): string | null {
  for (const rule of (Array.isArray(rules) ? rules : []).map(record)) {
    if (Array.isArray(rule.zero)) {
      if (rule.zero.some((field) => values[String(field)] !== 0)) return fill(String(rule.fix ?? ''), values);
      continue;
    }
    const value = values[String(rule.near)];
    const target = record(rule.by_type)[String(type)] ?? rule.target;
    if (value === undefined || value === null || typeof target !== 'number') continue;
    const near = Math.abs(Number(value) - target) <= Number(rule.tolerance ?? 1);
    if (!near) return fill(String(rule.fix ?? ''), { ...values, target });
  }
  return null;
}

function problemOf(step: Stage, project: string, plan: unknown, measure?: Measure): string | null {
  if (step.files) return countFiles(project, step.files) < step.files.min ? fill(step.fix) : null;
  if (!step.file) return null;
  const file = inProject(project, step.file);
  const values = file ? readJson(file) : undefined;
  if (values === undefined) return fill(step.fix);
  const fields = record(values);
  if (!Object.entries(record(step.fields)).every(([name, type]) => hasType(fields[name], type))) return fill(step.fix);
  const broken = brokenRule(step.rules, fields, record(plan).type);
  if (broken !== null) return broken;
  if (!isRecord(step.probe) || !measure) return null;
  const { field, width, height, fix } = step.probe!;
  const probed = inProject(project, String(fields[field] ?? ''));
  const size = probed ? measure(probed) : null;
  return size?.width === width && size.height === height ? null : fill(fix ?? step.fix, { ...size });
}

/** One sentence for each stage that is still open at the gate. */
export function stepProblems({ steps }: Pick<Requirements, 'steps'>, project: string, plan: unknown, gate: Gate, measure?: Measure): string[] {
  return (Array.isArray(steps) ? steps : [])
    .filter((step) => gate !== 'plan' || step.gate === 'plan')
    .flatMap((step) => {
      const problem = problemOf(step, project, plan, measure);
      return problem === null ? [] : [`${step.label}: ${problem}`];
    });
}
