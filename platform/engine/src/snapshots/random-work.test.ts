/**
 * An agent and a person work in a folder at random, and steps are taken back. Promises that must hold whatever they did:
 *
 * - an undo and its preview never fail, and both tell the same;
 * - where only the agent worked, the folder is again exactly as it was;
 * - no line that the person wrote is gone, unless they removed it themselves;
 * - no line that only the agent wrote stays, unless the person went on with it or the undo names its file;
 * - "Bring back" restores the folder exactly.
 */
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onPosix } from '@agent-vantle/system/testing';
import { expect } from 'vitest';
import { createSnapshots } from './index';

type Who = 'agent' | 'person';
/**
 * Acts with `who` change the folder; the last two shapes steer the run and have none. `carryOut`,
 * `run` and `sentenceOf` tell them apart by that key, so a new steering act must not get one.
 */
type Act =
  | { do: 'write' | 'replace' | 'fetch'; who: Who; file: string; text: string }
  | { do: 'edit'; who: Who; file: string; line: number; text: string }
  | { do: 'remove' | 'allow'; who: Who; file: string }
  | { do: 'move' | 'link' | 'symlink'; who: Who; file: string; to: string }
  | { do: 'new step' | 'bring back' }
  | { do: 'undo'; steps: number };
type Snapshots = ReturnType<typeof createSnapshots>;
type Undone = Awaited<ReturnType<Snapshots['takeBack']>>;
interface Done {
  step: Undone['step'];
  before: string[];
  /** Lines that were in the folder before it. */
  lines: Set<string>;
}

/**
 * In "agent" and "fetch" the person works before the first step and not after it. "person" and
 * "both" let them in between the steps too, and "fetch" and "both" allow files to be moved in from
 * outside.
 */
const MODES = ['agent', 'person', 'fetch', 'both'];
/**
 * "d" is a name of its own and also the folder of others, so that a file gets in the way of a
 * folder and the other way round.
 */
const NAMES = ['a', 'b', 'c', 'd', 'd/a', 'd/b', 'd/e/f', 'g/h', 'x.txt'];
/**
 * A fetch moves its file away, so each of these can come in once; a second fetch of the same one
 * fails and leaves the folder alone.
 */
const OUTSIDE = 8;
/**
 * Every line names its writer: "agent-3" gives "agent-3.0" to "agent-3.8". The checks go by that
 * beginning, so texts must start with "agent" or "person".
 */
const textOf = (name: string) => Array.from({ length: 9 }, (_, line) => `${name}.${line}\n`).join('');
/** Disks tell apart what is at least this old. */
const age = () => new Promise((done) => setTimeout(done, 25));

/** The same numbers for the same seed. */
function createChance(seed: number) {
  let state = Math.imul(seed, 2654435761) >>> 0;
  // The result is an unsigned number of 32 bits divided by 2 ** 32, so it can be 0 but never 1.
  // That keeps `below(3)` at 0, 1 or 2, and `pick` within its list.
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  const below = (limit: number) => Math.floor(next() * limit);
  return { below, isLess: (part: number) => next() < part, pick: <T>(all: readonly T[]) => all[below(all.length)]! };
}

/** What lies behind links is none of the folder's. */
const namesIn = (root: string, folder = ''): string[] =>
  fs.readdirSync(join(root, folder), { withFileTypes: true }).flatMap((entry) => {
    const file = folder ? `${folder}/${entry.name}` : entry.name;
    return entry.isDirectory() ? [file, ...namesIn(root, file)] : file;
  });
/**
 * Looks at the path itself and then at each folder above it: for "d/e/f" also at "d/e" and "d",
 * until `dirname` gives ".".
 */
const isBehindLink = (root: string, file: string): boolean =>
  file !== '.' && (fs.lstatSync(join(root, file), { throwIfNoEntry: false })?.isSymbolicLink() || isBehindLink(root, dirname(file)));
const isFile = (path: string) => fs.lstatSync(path, { throwIfNoEntry: false })?.isFile() === true;

/** All that people may notice of a folder, names of the same file included. */
function lookAt(root: string): string[] {
  // Keeps the latest name of each inode. Of three names for one file, the second points to the
  // first and the third to the second.
  const inodes = new Map<number, string>();
  return namesIn(root).map((file) => {
    const found = fs.lstatSync(join(root, file));
    const twin = found.isFile() && inodes.get(found.ino);
    inodes.set(found.ino, file);
    const content = found.isSymbolicLink() ? `-> ${fs.readlinkSync(join(root, file))}` : found.isFile() ? fs.readFileSync(join(root, file), 'utf8') : '/';
    return `${file} ${(found.mode & 0o777).toString(8)} ${content.replaceAll('\n', ' ')}${twin ? `= ${twin}` : ''}`;
  });
}

/**
 * Folders, links and missing files have no lines here, so a link never makes its target's lines
 * count twice.
 */
const linesOf = (root: string, file: string) => (isFile(join(root, file)) ? fs.readFileSync(join(root, file), 'utf8').split('\n').filter(Boolean) : []);
const allLines = (root: string) => new Set(namesIn(root).flatMap((file) => linesOf(root, file)));

/** What can't be done is left, as after a failed command. */
function carryOut(act: Act, root: string, outside: string): void {
  if (!('who' in act)) return;
  const path = join(root, act.file);
  try {
    // For a symlink `to` is what it points at, and the link itself lies at `file`. For a move or a
    // hard link `to` is the new place.
    const target = 'to' in act && act.do !== 'symlink' ? join(root, act.to) : path;
    // Comes before the act itself, so a move whose source is missing may still leave new folders
    // behind. If a file lies where a folder is needed, this throws and the act is dropped.
    if (act.do !== 'remove' && act.do !== 'allow') fs.mkdirSync(dirname(target), { recursive: true });
    if (act.do === 'remove') fs.rmSync(path, { recursive: true });
    else if (act.do === 'allow') fs.chmodSync(path, 0o755);
    else if (act.do === 'write') fs.writeFileSync(path, textOf(act.text));
    else if (act.do === 'link') fs.linkSync(path, target);
    else if (act.do === 'symlink') fs.symlinkSync(act.to, path);
    else if (act.do === 'edit') {
      // Nine lines and the last line break split into ten pieces. An edit picks one of 0 to 8, so
      // the empty last piece stays, and with it the line break.
      const lines = fs.readFileSync(path, 'utf8').split('\n');
      lines[act.line] = act.text;
      fs.writeFileSync(path, lines.join('\n'));
    } else if (fs.lstatSync(target, { throwIfNoEntry: false })?.isDirectory()) return;
    else if (act.do === 'move') fs.renameSync(path, target);
    else if (act.do === 'fetch') fs.renameSync(join(outside, act.text), path);
    else if ('text' in act) {
      // Writing beside the file and renaming gives it a new inode, unlike "write", which keeps the
      // one that is there.
      fs.writeFileSync(`${path}.tmp`, textOf(act.text));
      fs.renameSync(`${path}.tmp`, path);
    }
  } catch {
    // not possible just now
  }
}

/**
 * Must be read one act at a time, each carried out before the next is asked for: what it invents
 * depends on the names in the folder at that moment.
 */
function* inventActs(seed: number, mode: string, root: string): Generator<Act> {
  const { below, isLess, pick } = createChance(seed);
  let count = 0;
  const invent = (who: Who): Act => {
    // The extra "a" keeps the list from being empty, and at times names a file that isn't there.
    const file = pick([...namesIn(root), 'a']);
    const to = pick([...NAMES, `${file}2`]);
    // Counts up for every act, whether it uses the text or not, so no two acts write the same
    // lines.
    const text = `${who}-${++count}`;
    // Repeated kinds come up more often: an edit in 3 of 14 cases, a link in 1.
    const kind = pick(['write', 'write', 'edit', 'edit', 'edit', 'replace', 'remove', 'remove', 'move', 'move', 'link', 'symlink', 'allow', 'fetch'] as const);
    // Where the mode allows no fetching, the act falls through to the end and becomes a plain
    // write. With 8 files outside, count 9 asks for "outside-1".
    if (kind === 'fetch' && ['fetch', 'both'].includes(mode)) return { do: kind, who, file: to, text: `outside-${count % OUTSIDE}` };
    if (kind === 'edit') return { do: kind, who, file, line: below(9), text };
    if (kind === 'remove' || kind === 'allow') return { do: kind, who, file };
    if (kind === 'symlink') return { do: kind, who, file: to, to: pick(['a', 'd']) };
    if (kind === 'move' || kind === 'link') return { do: kind, who, file, to };
    return { do: kind === 'replace' ? kind : 'write', who, file: to, text };
  };
  for (let index = 0; index < 6; index++) yield invent('person');
  for (let round = 0; round < 3; round++) {
    // Counts down to 0, so `below(3)` means one to three steps; the loops inside likewise give one
    // to five acts of the agent and one to three of the person.
    for (let step = below(3); step >= 0; step--) {
      yield { do: 'new step' };
      for (let index = below(5); index >= 0; index--) yield invent('agent');
      if (['person', 'both'].includes(mode) && isLess(0.6)) for (let index = below(3); index >= 0; index--) yield invent('person');
    }
    // May ask for more steps than this round made, and so reach into earlier rounds.
    yield { do: 'undo', steps: 1 + below(4) };
    if (isLess(0.4)) yield { do: 'bring back' };
  }
}

/** Gives what was done, and the first promise that was broken. */
async function run(seed: number, mode: string): Promise<{ acts: Act[]; broken?: string; details: string[] }> {
  const base = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'undo-random-')));
  const [root, outside] = [join(base, 'project'), join(base, 'outside')];
  for (const folder of [root, outside]) fs.mkdirSync(folder);
  for (let index = 0; index < OUTSIDE; index++) fs.writeFileSync(join(outside, `outside-${index}`), textOf(`person-outside-${index}`));
  // Lets the files outside grow older than any step, as fetched files are.
  await age();
  const snapshots = createSnapshots({ dataRoot: join(base, 'data') });
  const acts: Act[] = [];
  // Steps that are finished and not undone, the earliest first; `undo` takes them from the end.
  let steps: Done[] = [];
  let open: (Omit<Done, 'step'> & { begun: Awaited<ReturnType<Snapshots['begin']>> }) | null = null;
  let undone: { step: Undone['step']; before: string[]; steps: Done[] } | null = null;
  // Work of the person before the first step doesn't count, since every step already found it
  // there.
  let isAlone = true;
  let isFirst = true;
  /** Lines that the person wrote and hasn't removed, and those in files that they went on with or know to have stayed. */
  const persons = new Set(allLines(outside));
  const adopted = new Set<string>();

  async function endStep(): Promise<void> {
    if (!open) return;
    const { begun, before, lines } = open;
    // Cleared before the first wait, so that the step can't be ended twice.
    open = null;
    const step = { directory: begun.directory, from: begun.from, to: (await begun.end()).to };
    steps.push({ step, before, lines });
    // Copies are made behind the steps, and a busy computer takes its time.
    await snapshots.preview('chat', [step]);
    await age();
  }

  function letPersonWork(act: Act): void {
    const before = new Map(namesIn(root).map((file) => [file, linesOf(root, file)]));
    const earlier = allLines(root);
    carryOut(act, root, outside);
    const later = allLines(root);
    // A line counts as removed when no file holds it any more; moving it to another file keeps it
    // the person's.
    for (const line of earlier) if (!later.has(line)) persons.delete(line);
    for (const line of later) if (line.startsWith('person') && !earlier.has(line)) persons.add(line);
    for (const file of namesIn(root)) {
      // All lines of a file that the person changed or moved are adopted, the agent's too: after
      // an edit of one line among nine of the agent's, the other eight may stay.
      const lines = linesOf(root, file);
      if (lines.join() !== before.get(file)?.join()) for (const line of lines) adopted.add(line);
    }
    if (steps.length) isAlone = false;
  }

  async function undo(count: number): Promise<{ broken?: string; details: string[] }> {
    // With two steps left and a count of 4 the start is held at 0, and both are taken.
    const taken = steps.splice(Math.max(0, steps.length - count));
    if (!taken.length) return { details: [] };
    const [before, there] = [lookAt(root), allLines(root)];
    const told = ({ lost, stayed, asides }: Pick<Undone, 'lost' | 'stayed' | 'asides'>) => JSON.stringify({ lost, stayed, asides });
    const spans = taken.map(({ step }) => step);
    const preview = told(await snapshots.preview('chat', spans));
    const done = await snapshots.takeBack('chat', spans);
    await done.finish();
    const [after, left] = [lookAt(root), allLines(root)];
    undone = { step: done.step, before, steps: taken };
    const details = ['before the undo:', ...before, 'after it:', ...after, `told: ${told(done)}`];
    // Looks also at what was there before each step: a line that the agent deleted in a step is
    // missing just before the undo, yet must be back after it.
    const gone = [...persons].filter((line) => !left.has(line) && (there.has(line) || taken.some(({ lines }) => lines.has(line))));
    // Has to come before `extra` is worked out: files that the undo says it left or set aside may
    // keep the agent's lines.
    for (const file of [...done.stayed, ...done.asides.map(({ name }) => name)]) for (const line of linesOf(root, file)) adopted.add(line);
    // Lines from before the earliest step taken belong to steps that still count, so they may
    // stay.
    const extra = [...left].filter((line) => line.startsWith('agent') && !adopted.has(line) && !taken[0]!.lines.has(line));
    if (preview !== told(done)) return { broken: 'the preview told something else', details: [...details, `preview: ${preview}`] };
    // A lost file whose folder is reached through a link excuses the undo from the next two
    // checks.
    const isLinked = done.lost.some((file) => isBehindLink(root, dirname(file)));
    if (done.lost.length && !isLinked) return { broken: 'a file was given up', details };
    if (gone.length && !isLinked) return { broken: 'lines of the person are gone', details: [...details, `gone: ${gone.join(' ')}`] };
    if (extra.length) return { broken: 'lines of the agent stayed', details: [...details, `stayed: ${extra.join(' ')}`] };
    // A file that an earlier undo restored is a new one, which no longer has the other names.
    const [wanted, found] = [taken[0]!.before, after].map((tree) => (isFirst ? tree : tree.map((line) => line.replace(/= .*/, ''))).join('\n'));
    isFirst = false;
    // `taken[0]` is the earliest of the steps, so the folder must look as it did when that one
    // began.
    if (isAlone && mode === 'agent' && wanted !== found)
      return { broken: 'the folder is not as it was', details: [...details, 'before the steps:', ...taken[0]!.before] };
    return { details: [] };
  }

  async function bringBack(): Promise<{ broken?: string; details: string[] }> {
    if (!undone) return { details: [] };
    const { step, before, steps: again } = undone;
    // Forgotten at once, so that one undo is brought back no more than once.
    undone = null;
    // An undo is a step in the record like others, and taking that step back is what "Bring back"
    // does.
    await (await snapshots.takeBack('chat', [step])).finish();
    // The steps count again, and a later undo can take them once more.
    steps = [...steps, ...again];
    const after = lookAt(root);
    return after.join('\n') === before.join('\n')
      ? { details: [] }
      : { broken: '"Bring back" left a difference', details: ['before the undo:', ...before, 'now:', ...after] };
  }

  try {
    for (const act of inventActs(seed, mode, root)) {
      // Noted before it is carried out, so that a report ends with the act that failed.
      acts.push(act);
      // Acts of the agent go on in the open step; everything else closes it first, so the person
      // never works inside one.
      if (!('who' in act) || act.who === 'person') await endStep();
      if (act.do === 'undo' || act.do === 'bring back') {
        const result = act.do === 'undo' ? await undo(act.steps) : await bringBack();
        if (result.broken) return { acts, ...result };
        await age();
      } else if ('who' in act) {
        // After new work the folder is no longer what the undo left, and `bringBack` would compare
        // it with an outdated picture.
        undone = null;
        if (act.who === 'agent' && !open) {
          await age();
          // The picture is taken before `begin`, and the agent's act comes after both, so that
          // `before` shows the folder without anything from this step.
          open = { before: lookAt(root), lines: allLines(root), begun: await snapshots.begin([root], { chat: 'chat', home: root }) };
          await age();
        }
        if (act.who === 'agent') {
          carryOut(act, root, outside);
          // Some tools say at once what they wrote.
          if (['write', 'edit', 'replace'].includes(act.do) && acts.length % 2) await open!.begun.wrote([join(root, act.file)]);
        } else letPersonWork(act);
      }
    }
    return { acts, details: [] };
  } catch (error) {
    // An exception breaks a promise too, since neither undo nor preview may fail.
    return { acts, broken: `it failed: ${(error as NodeJS.ErrnoException).code ?? (error as Error).name}`, details: [String((error as Error).stack)] };
  } finally {
    fs.rmSync(base, { recursive: true, force: true });
  }
}

function sentenceOf(act: Act): string {
  if (act.do === 'undo') return `undo the last ${act.steps} steps`;
  if (!('who' in act)) return act.do;
  const more = 'to' in act ? ` -> ${act.to}` : act.do === 'edit' ? `, line ${act.line}: ${act.text}` : 'text' in act ? `: ${act.text}` : '';
  return `  ${act.who} ${act.do} ${act.file}${more}`;
}

for (const mode of MODES) {
  onPosix(
    `an undo keeps its promises after random work (${mode})`,
    async () => {
      // The runs go side by side, each with a base folder and snapshots of its own. Seeds are 1 to
      // 6.
      const runs = await Promise.all(Array.from({ length: 6 }, (_, index) => run(index + 1, mode)));
      // Comparing with an empty list makes a failure print the whole story: the broken promise,
      // all acts up to it and the details.
      expect(runs.flatMap(({ acts, broken, details }) => (broken ? [[broken, ...acts.map(sentenceOf), ...details].join('\n')] : []))).toEqual([]);
    },
    30_000,
  );
}
