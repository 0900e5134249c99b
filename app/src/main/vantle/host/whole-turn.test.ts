/** One whole turn against a scripted model, through the host and the real engine, as it must work on every system. */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { POWERSHELL } from '@agent-vantle/system/programs';
import { GIT_HEAVY, isPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Bench, startBench } from './testing/bench';
import { lastWords, shell } from './testing/steps';

/** A bare Windows may lack what the agent uses there; the older shell is always there. */
function otherShell(): string | undefined {
  // On POSIX systems the first test settles it, and PowerShell is never launched. Elsewhere it has
  // to prove that it really prints something.
  if (isPosix || execFileSync(POWERSHELL, ['-NoProfile', '-Command', 'echo works'], { encoding: 'utf8' }).includes('works')) return undefined;
  return 'cmd.exe';
}

let bench: Bench;
beforeAll(async () => {
  // Nobody is there to answer approvals during the turn, so the edit and the command must run
  // without asking.
  bench = await startBench({ settings: { approval: 'full', shell: otherShell() } });
  await bench.host.start();
}, GIT_HEAVY.timeout);
// `bench` is still undefined when the start itself failed.
afterAll(() => bench?.close());

it('reads, edits, runs a command, and is taken back', GIT_HEAVY, async () => {
  const { host, project } = bench;
  const at = (name: string) => join(project, name);
  const text = (name: string) => readFileSync(at(name), 'utf8');
  writeFileSync(at('notes.txt'), 'Tea at five.\nBring cups.\n');
  const chat = await bench.chat();
  const heard: string[] = [];
  // Wraps an answer so that it first records the last message the model was sent, which is the
  // result of the tool called just before. The first answer stays unwrapped because no tool has
  // run by then, so four answers leave three records.
  const hear = (next: object) => (asked: Parameters<typeof lastWords>[0]) => {
    heard.push(lastWords(asked));
    return next;
  };
  // Taken before the turn, since `bench.event` by default looks only at events from its own call
  // onwards and `files.changed` may already have come.
  const from = bench.events.length;
  bench.say(
    { calls: [{ name: 'read', input: { filePath: 'notes.txt' } }] },
    hear({ calls: [{ name: 'edit', input: { filePath: 'notes.txt', oldString: 'five', newString: 'six' } }] }),
    hear(shell('git config --file made.txt user.time six')),
    hear({ text: 'Moved to six.' }),
  );
  await bench.ask(chat, 'Move the tea to six');
  // In order: what the read returned, what the edit reported, and the output of the command, which
  // carries no exit code when it succeeds.
  expect(heard).toEqual([expect.stringContaining('Tea at five.'), expect.stringContaining('Changed notes.txt'), expect.not.stringContaining('Exit code')]);
  expect(text('notes.txt')).toBe('Tea at six.\nBring cups.\n');
  expect(text('made.txt')).toContain('time = six');
  // Two files: the edited `notes.txt` and `made.txt`, which only the shell command wrote, so
  // changes made by commands must be noticed too.
  await bench.event('files.changed', ({ sessionId, data }) => sessionId === chat && data.files.length === 2, from);

  // Undoing from the chat's first message takes the whole turn back: the new file disappears and
  // the edited one regains its old text.
  const [message] = await host.sessions.messages(chat);
  expect((await host.sessions.undo(chat, { messageId: message?.id ?? '' })).files).toHaveLength(2);
  expect([readdirSync(project), text('notes.txt')]).toEqual([['notes.txt'], 'Tea at five.\nBring cups.\n']);
});
