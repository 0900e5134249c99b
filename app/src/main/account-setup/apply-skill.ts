/** Sets up a skill of the account: one that ships with the application, or a private one that the service keeps. */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { SkillDescriptor } from '@agent-vantle/contract';
import { GENERATED } from '../skills/disk';
import { skillFingerprint } from '../skills/fingerprint';
import { SOURCE_RECORD } from '../skills/library';
import { validName } from '../skills/names';
import { readBundle } from './bundle';
import type { Custody } from './custody';
import type { LocalSkill } from './local-skills';
import type { OwnedBinding, OwnedRecord, Pair } from './ownership';
import { type ApplyOptions, nothing, type Step } from './step';
import type { ApplyResult } from './sync';

/**
 * What createApply lends to the set-up of skills. plan, settled and inactive work on the same
 * ownership records as connections and servers do, so a skill goes through the same phases:
 * planned before anything changes, ready once it is enabled.
 */
interface SetupParts extends ApplyOptions {
  custody: Custody;
  plan(pair: Pair, binding: OwnedBinding, previous: OwnedRecord | undefined, more?: Partial<OwnedRecord>): void;
  settled(pair: Pair, binding: OwnedBinding): void;
  inactive(step: Step, result: ApplyResult): Promise<ApplyResult>;
}

/**
 * Picks the one member of the source union with the given type, so that each branch below can read
 * just the fields of its own kind.
 */
type SourceOf<T extends SkillDescriptor['source']['type']> = Extract<SkillDescriptor['source'], { type: T }>;

const TAKEN = nothing('conflict');

export function createSkillSetup({ skills, downloadBundle, custody, plan, settled, inactive }: SetupParts) {
  const { owned, local, conflict, isAcceptedSkill, revoke, builtinSkills } = custody;

  /** The last steps are the same for every skill. */
  function enable({ pair, check }: Step, binding: OwnedBinding): ApplyResult {
    // Asked again right before the skill is switched on, since time has passed in awaits. settled
    // comes last: if enabling fails, the record stays planned and keeps the fingerprints it
    // accepted.
    check();
    if (!skills.setEnabled(binding.name, true).ok) throw new Error('Skill activation failed');
    settled(pair, binding);
    return { applyStatus: 'requested', credentialStatus: 'not-required', binding };
  }

  /** The copy that the application keeps in the skills folder is taken over; it is never copied from here. */
  async function applyShipped(step: Step, name: string, { id }: SourceOf<'builtin'>, here: LocalSkill | null): Promise<ApplyResult> {
    const { pair } = step;
    const shipped = builtinSkills.get(id);
    if (!shipped) return inactive(step, nothing('unsupported'));
    const { directory, sha256 } = shipped;
    // The folder is measured anew on each run and must still have the fingerprint listed for it.
    // Without this, a changed folder would be recorded under the listed sourceSha.
    if (skillFingerprint(directory) !== sha256) throw new Error('Bundled skill failed verification');
    const inspected = await skills.inspect(directory);
    if (!inspected.ok || inspected.name !== name) return inactive(step, nothing('unsupported'));
    const record = owned.get(pair);
    const isShipped = () => skills.list().some((row) => row.name === name && row.source === 'bundled');
    // Taken over is a copy that exists and has the shipped fingerprint. Without a record it must
    // also be listed as bundled, so a skill of the same name from another source stays as it is.
    if (!here || !local.isAmong(here.path, [sha256]) || (!record && !isShipped())) return TAKEN;
    const binding: OwnedBinding = { kind: 'skill', name, fingerprint: sha256, sourceSha: sha256 };
    // The first known state wins. If the skill was off at first, priorEnabled is false; on the
    // next run here.enabled is true because of enable, but the record's false is kept.
    plan(pair, binding, record, { builtin: true, priorEnabled: record?.priorEnabled ?? here.enabled });
    return enable(step, binding);
  }

  async function applyPrivate(step: Step, name: string, source: SourceOf<'private-bundle'>): Promise<ApplyResult> {
    const { pair, signal, check } = step;
    const { sha256 } = source;
    // Downloads, verifies, stages, installs, and then compares what was installed with what was
    // staged. Failures throw, and apply turns them into a failed result for this one item.
    const outcome = await downloadBundle({ ...source, signal });
    check();
    if (outcome.kind !== 'bundle' || outcome.sha256 !== sha256) throw new Error('Skill bundle unavailable');
    const bundle = readBundle(outcome.bytes);
    // The first digest is what the download reported; this one is computed by readBundle over the
    // document's one form. Both must equal the catalog's. A bundle may not bring its own
    // SOURCE_RECORD at the top either.
    if (bundle.sha256 !== sha256 || bundle.files.some(({ path }) => path === SOURCE_RECORD)) throw new Error('Skill bundle failed verification');

    const folder = local.stage();
    try {
      for (const { path, bytes } of bundle.files) {
        // The installer leaves these out as well.
        if (path.split('/').some((part) => GENERATED.has(part))) continue;
        const file = join(folder, path);
        // Parents are made first, as a bundle lists files but no folders. The flag wx makes the
        // write fail if the file is already there, so no entry can overwrite another.
        mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
        writeFileSync(file, bytes, { flag: 'wx', mode: 0o600 });
      }
      // Taken of the staged files, after the generated ones were left out, so it can differ from
      // the bundle's digest. The binding keeps both: fingerprint for the copy on disk, sourceSha
      // for the bundle.
      const fingerprint = skillFingerprint(folder);
      const inspected = await skills.inspect(folder);
      check();
      if (!inspected.ok || inspected.name !== name) throw new Error('Skill name does not match catalog');
      // Record and local copy are read again, because the download and the inspection have passed
      // since the caller looked. A copy without a record is not the account's; one that its record
      // doesn't accept gives a conflict.
      const record = owned.get(pair);
      const here = local.find(name);
      if (here && !record) return TAKEN;
      if (here && !isAcceptedSkill(here, record!)) return conflict(pair);
      const binding: OwnedBinding = { kind: 'skill', name, fingerprint, sourceSha: sha256 };
      // Written before the installer runs. The record now accepts the old fingerprint and the new
      // one, so whichever copy is found after an interruption still counts as the account's.
      plan(pair, binding, record, { builtin: false });
      // One copy at a time, also for whoever is stopped half-way: the old one gives way in its place.
      if (here && !here.enabled && !skills.setEnabled(name, true).ok) throw new Error('Skill activation failed');
      const installed = skills.install({ ...inspected, origin: undefined }, { replace: here !== null });
      if (!installed.ok) throw new Error('Skill installation failed');
      // The copy is looked up anew and measured, not assumed from the installer's answer. If it
      // differs from the staged one, the record stays planned and the skill isn't settled.
      const copy = local.find(name);
      if (!copy || skillFingerprint(copy.path) !== fingerprint) throw new Error('Installed skill verification failed');
      return enable(step, binding);
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  }

  return async (step: Step, { name, source }: SkillDescriptor): Promise<ApplyResult> => {
    const { pair, signal, check } = step;
    if (!validName(name)) return nothing('unsupported');
    // A skill name has one owner among the items. If another item holds "notes" as ready or
    // planned, this one is refused; once that record is revoked or released, the name is free
    // again.
    const isOthers = owned.all().some(({ accountId, itemId, record }) => {
      const { phase, binding } = record;
      const isOther = accountId !== pair.accountId || itemId !== pair.itemId;
      return isOther && binding.kind === 'skill' && binding.name === name && phase !== 'revoked' && phase !== 'released';
    });
    if (isOthers) return TAKEN;

    // The skill has a new name: what it was before is put away, and is nobody's from then on.
    if ((owned.get(pair)?.binding.name ?? name) !== name) {
      await revoke({ ...pair, reason: 'disabled', signal, assertCurrent: check });
      // Forgotten after revoke has succeeded. If revoke throws, the record remains and the next
      // run starts from it again.
      owned.forget(pair);
    }
    const record = owned.get(pair);
    let here: LocalSkill | null;
    try {
      here = local.find(name);
      if (here && record && !isAcceptedSkill(here, record)) return conflict(pair);
    } catch {
      // One of the person's own that can't be read is no reason to do without the account's other tools.
      return record ? conflict(pair) : TAKEN;
    }
    // Decided before the test for a missing record: a shipped skill is already in the folder the
    // first time, when no record exists yet.
    if (source.type === 'builtin') return applyShipped(step, name, source, here);
    if (here && !record) return TAKEN;
    const { binding } = record ?? {};
    // It has only been put away.
    if (here && binding?.sourceSha === source.sha256 && local.isAmong(here.path, [binding.fingerprint])) {
      // The bundle's digest and the copy's fingerprint both still fit, so nothing is downloaded.
      // Planning first also brings a revoked record back to planned before the skill is enabled.
      plan(pair, binding, record, { builtin: false });
      return enable(step, binding);
    }
    return applyPrivate(step, name, source);
  };
}
