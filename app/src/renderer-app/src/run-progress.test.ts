/*
 * Pins down how commands and their output are read: what kind of job a command is, how its time is
 * written, how far along it is, which videos it writes or a text mentions, and which step counts
 * as running. The functions are called directly with plain values, so no case depends on another.
 */
import { describe, expect, it } from 'vitest';
import { currentRun, formatElapsed, lastLine, parseProgress, runKind, videoMentions, videoTarget } from './run-progress';

// Where a row could fit two kinds, it fixes which one wins: the browser tool over the ffmpeg in
// its command, and test over build. The same ffmpeg input is render with out.mp4 but ffmpeg with
// frame.png.
it.each([
  ['browser_click', 'ffmpeg -i a b.mp4', 'browser'],
  ['shell', 'ffmpeg -i in.mp4 out.mp4', 'render'],
  ['shell', 'ffmpeg -i in.mp4 frame.png', 'ffmpeg'],
  ['shell', 'npx remotion render Main out.mp4 | tee log', 'render'],
  ['shell', 'npm run build && npm test', 'test'],
  ['shell', 'pnpm  install', 'install'],
  ['shell', 'cat makefile.txt', 'command'],
  ['shell', 'make all', 'build'],
  ['shell', 'curl -O https://a.example', 'download'],
])('%s %j is a job of kind %s', (tool, command, kind) => {
  expect(runKind(tool, command)).toBe(kind);
});

it.each([
  [42_000, '0:42'],
  [195_000, '3:15'],
  [3_723_000, '1:02:03'],
  [-1, '0:00'],
  [Number.NaN, '0:00'],
])('%d ms reads %s', (ms, text) => {
  expect(formatElapsed(ms)).toBe(text);
});

it('reads the last line through colours and redraws', () => {
  expect(lastLine('one\n\u001b[32mtwo\u001b[0m\r  three \n\n')).toBe('three');
  // 157 characters and three dots make 160 in all.
  expect(lastLine('x'.repeat(200))).toBe(`${'x'.repeat(157)}...`);
});

// The last time counts: 50 s of 100 s is 50. A time past the duration stops at 99, 45.7 is cut to
// 45, and 150% is not taken as progress.
it.each([
  ['Duration: 00:01:40.00', 'time=00:00:10.0 time=00:00:50.0', 50],
  ['Duration: 00:00:10.00', 'time=00:00:50.0', 99],
  ['', 'done 45.7%', 45],
  ['', 'grew by 150%', null],
  ['', 'building', null],
])('of %j and %j reads how far along the job is', (head, tail, percent) => {
  expect(parseProgress(head, tail).percent).toBe(percent);
});

it.each([
  ['tool -o clip.mp4 other.mp4', 'clip.mp4'],
  ['ffmpeg -i in.mp4 "my film.mp4"', 'my film.mp4'],
  ['ffmpeg -i in.mp4', ''],
  ['play https://a.example/b.mp4', ''],
])('%j writes %j', (command, file) => {
  expect(videoTarget(command)).toBe(file);
});

it('finds the videos that a text mentions, without name patterns', () => {
  const text = 'See `out/a.mp4`, (C:\\films\\b.mov), https://a.example/c.webm?x=1. Not {d}.mp4, e%03d.mp4 or f.mp4x. Again out/a.mp4.';
  // The web address comes first though it stands third in the text, and the repeated out/a.mp4 is
  // listed once.
  expect(videoMentions(text)).toEqual(['https://a.example/c.webm?x=1', 'out/a.mp4', 'C:\\films\\b.mov']);
});

describe('the step that runs now', () => {
  const part = (tool: string, more = {}) => ({ kind: 'tool' as const, id: tool, tool, status: 'running' as const, input: { command: 'ls' }, ...more });

  it('is the newest one that is real work, beside the newest picture of the browser', () => {
    const shot = (uri: string) => ({ status: 'completed' as const, files: [{ uri, mime: 'image/png', name: null }] });
    const parts = [
      part('agent-vantle-browser_browser_click', shot('data:image/png;base64,AA')),
      part('agent-vantle-browser_browser_click', shot('https://a.example/b.png')),
      part('shell'),
      part('question'),
      part('agent-vantle-tasks_todo_update'),
    ];
    // The question and the to-do update come after the shell step, yet shell is the run. The https
    // picture is the newer one, yet the data one is taken.
    const { run, shot: newest } = currentRun([{ id: 'm', role: 'assistant', parts, streaming: true, createdAt: 0 }]);
    expect(run).toMatchObject({ tool: 'shell', command: 'ls' });
    expect(newest).toBe('data:image/png;base64,AA');
  });
});
