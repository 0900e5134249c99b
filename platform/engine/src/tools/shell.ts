/** The tool that runs a command. */
import type { Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve, win32 } from 'node:path';
import { FOR_GOOD } from '@agent-vantle/contract/wire';
import { lookIn } from '@agent-vantle/shell-words';
import picomatch from 'picomatch';
import { type Tool, ToolError } from '../tool';
import { outsideFolders, PATTERN, type Reach } from './command-places';
import { commandsIn, patternsToSave, resourcesOf } from './command-words';
import { type Commands, type Finished, isPowerShell } from './commands';
import { fetchedIn } from './fetched';
import { lookingWorld } from './git-programs';
import { count, schema, text } from './input';
import { LIMIT, shorten } from './output';
import { askForFolders, checkFolder, isWithin, keepFromOwn, real } from './places';
import type { Seen } from './seen';

const DEFAULT_TIMEOUT = 120_000;
const MAX_TIMEOUT = 3_600_000;
/**
 * Counted from each end, so up to twice as many states of one line are shown.
 */
const SHOWN_STATES = 3;

/**
 * Three forms, tried in this order: "ESC [" sequences up to their final letter, "ESC ]" strings
 * that end with BEL or "ESC \", and codes of two characters. A string whose end was cut off falls
 * to the last form and loses only its "ESC ]"; a cut "ESC [" stays as it is.
 */
const escapeCodes = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[@-Z\\-_])/g;

/** States of one line, like those of a progress bar, or rows of a file with old line ends: the first and the last ones tell which. */
function writtenOver(line: string): string {
  if (!line.includes('\r')) return line;
  const states = line.split('\r').filter((state) => state.trim());
  // Ten states leave 4, so three are shown, then the notice, then three. Seven leave 1, and all
  // are shown, since the notice would take the place of just one line.
  const left = states.length - 2 * SHOWN_STATES;
  return (
    left > 1 ? [...states.slice(0, SHOWN_STATES), `[... this line was written over ${left} more times ...]`, ...states.slice(-SHOWN_STATES)] : states
  ).join('\n');
}

/**
 * Cutting comes before cleaning, so LIMIT counts the raw output and the text given back may be
 * shorter. The three cases are output of which a part was lost, output that fits, and output that
 * is kept but too long.
 */
function printed(done: Finished): { text: string; truncated: boolean } {
  // Escape codes go first, so that a state made only of them counts as blank and is dropped.
  // Splitting at \r?\n before `writtenOver` keeps a Windows line end from being taken for a line
  // written over.
  const clean = (part: string) => part.replace(escapeCodes, '').split(/\r?\n/).map(writtenOver).join('\n');
  const half = LIMIT / 2;
  if (done.lost.size) {
    // What is not shown: the kept output after its first half-limit, plus the lost part without
    // its tail. With a half of 100, a size of 500, 300 lost and a tail of 100, that is 400 + 200 =
    // 600.
    const left = done.size - half + done.lost.size - done.lost.end.length;
    return { text: clean(shorten(done.read(0, half), done.lost.end, left, null)).trimEnd(), truncated: true };
  }
  if (done.size <= LIMIT) return { text: clean(done.read(0, LIMIT)).trimEnd(), truncated: false };
  // The size is above LIMIT here, so the two halves cannot overlap and exactly size - LIMIT lies
  // between them.
  return { text: clean(shorten(done.read(0, half), done.read(done.size - half, half), done.size - LIMIT, done.file())).trimEnd(), truncated: true };
}

/** How its shell says what most commands need. */
const DIALECTS = {
  posix: {
    join: 'Join commands that depend on each other with &&',
    enter: (place: string) => `cd '${place}' &&`,
    leave: 'End the command with: & sleep 3',
    background: '"program & sleep 3" gives its first output and the name of the file that takes the rest',
    // A number with a leading minus names a process group; without "--", kill could read it as an
    // option.
    end: (lasting: string) => `kill -- ${lasting}`,
  },
  powershell: {
    join: 'This is Windows PowerShell, which knows neither && nor ||: join commands with ";", and those that depend on each other as "first; if ($?) { second }"',
    // Within single quotes PowerShell reads two quotes as one: a folder named it's becomes
    // 'it''s'.
    enter: (place: string) => `Set-Location '${place.replaceAll("'", "''")}';`,
    leave: 'Start the program with Start-Process',
    background:
      '"Start-Process -WindowStyle Hidden node -ArgumentList server.js -RedirectStandardOutput server.log; Start-Sleep 3; Get-Content server.log" starts it and gives its first output',
    // Stop-Process takes plain process numbers, so -4321 becomes 4321.
    end: (lasting: string) => `Stop-Process -Id ${lasting.replace(/^-/, '')}`,
  },
};
type Dialect = (typeof DIALECTS)[keyof typeof DIALECTS];

/** What other tools of this kind can do by a parameter: passing over it would run the command in the wrong place or for ever. */
function checkHabits(input: Record<string, unknown>, directory: string, dialect: Dialect): void {
  // The first of these names that holds a non-empty string counts. One that resolves to the
  // working folder itself, such as ".", is let through, as the command runs there anyway.
  const place = ['workdir', 'cwd', 'working_directory', 'directory'].map((name) => input[name]).find((value) => typeof value === 'string' && value);
  if (typeof place === 'string' && resolve(directory, place) !== directory) {
    throw new ToolError(`Nothing was run: this tool has no parameter for the folder. Begin the command with: ${dialect.enter(place)}`, 'invalid_input');
  }
  if ([input.run_in_background, input.is_background, input.background].includes(true)) {
    throw new ToolError(`Nothing was run: this tool has no parameter for that. ${dialect.leave}`, 'invalid_input');
  }
}

/** More than so many are too many to keep an eye on. */
const MOST_SOURCES = 1000;

/** Files and folders elsewhere that a command may move, copy or convert; what lies there only for a while is nobody's. */
async function sourcesOf({ places, uses }: Reach, directory: string): Promise<Map<string, Stats>> {
  // Temporary folders are passed over unless the working folder lies in one of them: then its
  // neighbours there count like files anywhere else.
  const passing = (await Promise.all([tmpdir(), '/tmp'].map(real))).filter((folder) => !isWithin(directory, folder));
  const sources = new Map<string, Stats>();
  for (const [index, place] of places.entries()) {
    // `uses` runs parallel to `places`: the same index speaks of the same place.
    if (uses[index] === 'run' || passing.some((folder) => isWithin(place, folder))) continue;
    const isPattern = PATTERN.test(basename(place));
    const folder = isPattern ? dirname(place) : place;
    // Names are needed for a pattern, which is matched against its parent folder, and for a place
    // to be changed, whose direct entries all count. A file or a missing folder gives an empty
    // list. MOST_SOURCES holds for each place, not for the whole map.
    const names = isPattern || uses[index] === 'change' ? await readdir(folder).catch(() => []) : [];
    const fits = isPattern ? picomatch(basename(place)) : () => true;
    const fitting = names.filter((name) => fits(name)).slice(0, MOST_SOURCES);
    for (const path of [place, ...fitting.map((name) => join(folder, name))]) {
      // lstat describes a link itself, not its target. A place that does not exist, as is usual
      // for a pattern like *.csv taken literally, is left out.
      const found = await lstat(path).catch(() => null);
      if (found) sources.set(path, found);
    }
  }
  return sources;
}

interface ShellNeeds {
  commands: Commands;
  env: NodeJS.ProcessEnv;
  openFolders: (chat: string) => readonly string[];
  /** Files that commands fetched and nobody has agreed to run. */
  fetched: Set<string>;
  seen: Seen;
}

export function shellTool({ commands, env, openFolders, fetched, seen }: ShellNeeds): Tool {
  const dialect = DIALECTS[isPowerShell(commands.shell) ? 'powershell' : 'posix'];
  return {
    name: 'shell',
    otherNames: { command: ['cmd', 'script'] },
    action: 'shell',
    description: `Runs a command with ${win32.basename(commands.shell)} and gives what it printed and its exit code.

- Each call starts in the working folder; "cd" and variables last only within the call. Paths outside the folder need the person's consent.
- To look at or change files use read, write, edit, glob, grep and list: the person sees what changes.
- Nobody can answer a prompt: pass flags such as --yes, and start nothing that opens an editor, a pager or a window.
- Quote paths that have spaces. ${dialect.join}; send independent ones as separate calls in one step. A command waits for the writes and edits before it in the step, and a read for the commands, so change, test and look can go together.
- A command is stopped after ${DEFAULT_TIMEOUT / 1000} seconds unless you set "timeout", as for installs, builds, renders and long tests.
- Only a program that later steps need, such as a server, goes to the background: ${dialect.background}.`,
    parameters: schema(
      {
        command: { type: 'string' },
        description: {
          type: 'string',
          description: 'What it does, in 3 to 10 words of the person\'s language: "Run the unit tests".',
        },
        timeout: { type: 'integer', description: `In milliseconds, at most ${MAX_TIMEOUT}.` },
      },
      ['command'],
    ),

    // The order matters: checks of the input, then the folders, then the permission, and only then
    // the start. Whatever throws before `commands.run` leaves the command unrun.
    async run(input, context) {
      const command = text(input, 'command');
      if (!command.trim()) throw new ToolError('"command" is empty.', 'invalid_input');
      if (command.includes('\0')) throw new ToolError('A command cannot hold a zero character.', 'invalid_input');
      await checkFolder(context);
      checkHabits(input, context.directory, dialect);
      // The bounds apply to the number as given. The conversion below cannot pass MAX_TIMEOUT: 90
      // becomes 90000, and the largest it touches, 999, becomes 999000.
      const given = count(input, 'timeout', { fallback: DEFAULT_TIMEOUT, min: 1, max: MAX_TIMEOUT });
      // Nobody means less than a second: other tools count in seconds.
      const timeout = given < 1000 ? given * 1000 : given;

      // Null sends the command down the ordinary way. Otherwise this text, not the raw command, is
      // what the folders are worked out from and what is handed on as `looking`.
      const look = lookIn(command);
      const reach = await outsideFolders(look ?? command, { directory: context.directory, env, open: openFolders(context.chat), isLiteral: look !== null });
      const world = look === null ? null : await lookingWorld(context.directory, env, /\bgit\b/.test(look));
      // This can only switch `isOpen` on, not off, and must come before `askForFolders` gets
      // `reach`.
      reach.isOpen ||= world?.isOpen === true;
      for (const place of reach.places) keepFromOwn(place);
      await askForFolders(context, reach, { command });
      const single = commandsIn(command);
      const { brings, runs, files } = fetchedIn(reach.steps ?? [], context.directory, fetched);
      // Fetched files that the command would run are added as resources of their own, marked with
      // FOR_GOOD. They are not part of `save`, which is built from the command alone.
      await context.permit({
        action: 'shell',
        resources: [...resourcesOf(command, single, reach.steps, context.directory), ...runs.map((each) => FOR_GOOD + each)],
        save: patternsToSave(command, single),
        metadata: { command },
      });
      // Changed only after `permit` has returned, so a refusal that throws leaves the shared set
      // as it was. Adding comes before deleting: a path in both lists ends up outside the set.
      for (const place of brings) fetched.add(place);
      for (const place of files) fetched.delete(place);

      // Must be taken before the start, since the command may move or delete these files.
      if (look === null) context.uses(await sourcesOf(reach, context.directory));
      const looking = look !== null && world ? { command: look, env: world.env } : undefined;
      const from = Date.now();
      const done = await commands
        .run({ command, directory: context.directory, sessionID: context.sessionID, chat: context.chat, timeout, signal: context.signal, looking })
        .catch((error) => {
          throw new ToolError(`The command could not be started: ${error.message}`, 'not_started');
        });
      // Gets the time from before the start, so that the whole run is covered.
      seen.noteCommand(context.sessionID, from);
      try {
        const { text: shown, truncated } = printed(done);
        // What was printed until then goes along with the error.
        if (done.reason === 'aborted') {
          throw new ToolError('The command was stopped because the turn was interrupted.', 'interrupted', shown ? [{ type: 'text', text: shown }] : undefined);
        }
        const notes: string[] = [];
        if (done.reason === 'timeout') {
          notes.push(
            `Stopped after its time limit of ${timeout / 1000} seconds. Set a longer "timeout", or start it in the background if it is meant to keep running.`,
          );
        } else if (done.signal) notes.push(`Ended by signal ${done.signal}.`);
        else if (done.exit) notes.push(`Exit code ${done.exit}.`);
        // Independent of how the command ended: this note may follow one about a time limit or an
        // exit code.
        if (done.lasting) {
          const file = done.writes ? done.file() : null;
          const output = file ? ` What it prints from now on is added to ${file}.` : '';
          notes.push(`What the command started goes on in the background. To end it: ${dialect.end(done.lasting)}.${output}`);
        }
        // 124 is what a command stopped by a time limit gives by custom.
        const exit = done.reason === 'timeout' ? 124 : (done.exit ?? 1);
        // Silent success gives "Done; nothing was printed."; a silent failure with code 2 gives
        // just "[Exit code 2.]".
        const parts = [shown || (notes.length ? '' : 'Done; nothing was printed.'), notes.length ? `[${notes.join(' ')}]` : ''];
        return { content: [{ type: 'text', text: parts.filter(Boolean).join('\n\n') }], metadata: { exit, ...(truncated && { truncated }) } };
      } finally {
        // Runs on the aborted path too. Everything that reads from `done` has to stay inside the
        // try.
        done.release();
      }
    },
  };
}
