/*
 * Runs real shells in pseudo-terminals and watches them as a client would, through attached
 * listeners. The tests share one set of terminals, closed at the end, and cover replay to late
 * readers, the holding back of programs while a reader is slow, and the exit code.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isPosix } from '@agent-vantle/system/testing';
import { afterAll, describe, expect, it } from 'vitest';
import { createTerminals } from './index';

const directory = realpathSync(mkdtempSync(join(tmpdir(), 'av-terminal-')));
const terminals = createTerminals({ env: { ...process.env, PS1: '$ ' }, shell: '/bin/sh' });
afterAll(() => {
  terminals.close();
  rmSync(directory, { recursive: true, force: true });
});

function watch(id: string, slowness = 0) {
  let text = '';
  const exits: number[] = [];
  const line = terminals.attach(id, {
    data(more, done) {
      text += more;
      if (slowness) setTimeout(done, slowness);
      else done();
    },
    exit: (code) => void exits.push(code),
  })!;
  // A number waits for that exit code, a string for that text in all the output so far. It gives
  // up after some 500 looks, 10 ms apart.
  const until = async (part: string | number) => {
    for (let tries = 0; !(typeof part === 'number' ? exits.includes(part) : text.includes(part)); tries++) {
      if (tries > 500) throw new Error(`no ${part} in ${text}`);
      await new Promise((done) => setTimeout(done, 10));
    }
  };
  return { ...line, until, seen: () => text };
}

describe.runIf(isPosix)('terminals', () => {
  it('run a shell that can be typed to, resized, left and taken up again', async () => {
    const { id, cwd, pid, title } = terminals.create({ directory });
    expect({ cwd, title }).toEqual({ cwd: directory, title: 'sh' });
    expect(pid).toBeGreaterThan(0);
    const first = watch(id);
    expect(terminals.resize(id, { cols: 123, rows: 45 })).toBe(true);
    // The terminal echoes what is typed, but the echo has $((6*7)) in it: only the shell's own
    // output can contain 42.
    first.write('stty size; pwd; echo "grün $((6*7))"\r');
    await first.until('grün 42');
    expect(first.seen()).toContain('45 123');
    first.detach();

    const second = watch(id);
    expect(second.seen()).toContain('grün 42');
    second.write('exit 7\r');
    await second.until(7);
    expect(terminals.list(directory)).toMatchObject([{ id, status: 'exited' }]);
    // An ended terminal stays known until it is removed, so a late reader still gets the replay
    // and the exit code.
    await watch(id).until(7);
    expect(terminals.remove(id)).toBe(true);
    expect(terminals.attach(id, { data() {}, exit() {} })).toBeNull();
  });

  it('let programs wait for a slow reader, lose no line, and hear Ctrl+C at once', async () => {
    const { id } = terminals.create({ directory });
    // This reader never finishes its first piece during the test. Once more than 65,536 characters
    // wait for it, reading pauses for all readers.
    const stuck = watch(id, 1e6);
    const slow = watch(id, 5);
    stuck.write('yes\r');
    await new Promise((done) => setTimeout(done, 500));
    const held = slow.seen().length;
    expect(held).toBeLessThan(400_000);
    await new Promise((done) => setTimeout(done, 300));
    expect(slow.seen().length).toBe(held);
    stuck.detach();
    // One line is three characters, so with 90,000 seen this wants 31,000 lines in an unbroken
    // run, more than came before the pause: a line lost there would break it.
    await slow.until('y\r\n'.repeat(held / 3 + 1000));
    slow.write('\x03');
    slow.write('echo sum $((6*7)); seq 300000; exit 3\r');
    await slow.until(3);
    const [before, after] = slow.seen().split('sum 42\r\n');
    expect(before!.length).toBeLessThan(2 * held + 400_000);
    // These are about 2.3 million characters, and the shell exits right after printing them: what
    // is still unread then must arrive as well.
    expect(after!.split('\r\n').filter((line) => /^\d+$/.test(line)).length).toBe(300_000);
  });

  it('run a given command and keep only recent output', async () => {
    const { id } = terminals.create({ directory, command: 'sh', args: ['-c', 'seq 200000; sleep 0.2; echo done'], title: 'Count' });
    await watch(id).until(0);
    const late = watch(id);
    // The count alone prints about 1.5 million characters, while the replay is cut to about
    // 200,000 by dropping the oldest pieces.
    expect(late.seen().length).toBeLessThan(300_000);
    expect(late.seen().trimEnd().endsWith('done')).toBe(true);
    expect(() => terminals.create({ directory, cwd: 'nowhere' })).toThrow('does not exist');
  });
});
