/*
 * Drives `supervise` through crashes, failed launches and stops, with plain objects in place of
 * engine processes. A test ends a fake engine by resolving its exit by hand, or lets the
 * supervisor's `stop` do it. The events collected on the way are then compared with the expected
 * ones. Supervision moves on in promise callbacks, so a test has to let these run, through
 * `settle` or by awaiting `done`, before it looks at the outcome.
 */
import { expect, test } from 'vitest';
import type { ExitRecord } from './launch';
import { type SupervisorEvent, supervise } from './supervise';

function fakeEngine() {
  let exit!: (record: ExitRecord) => void;
  const exited = new Promise<ExitRecord>((done) => {
    exit = done;
  });
  const engine = { exited, exit, stopped: false, stop: async () => {} };
  engine.stop = async () => {
    engine.stopped = true;
    exit({ code: null, signal: 'SIGTERM' });
  };
  return engine;
}
type Fake = ReturnType<typeof fakeEngine>;
/**
 * An immediate runs after the pending promise callbacks, so the supervisor has reached its next
 * real wait by then.
 */
const settle = () => new Promise((done) => setImmediate(done));

test('restarts with growing delays, forgets old restarts, and gives up when they come too often', async () => {
  const events: SupervisorEvent<Fake>[] = [];
  let clock = 0;
  let current!: Fake;
  const supervisor = supervise<Fake>(
    async () => {
      current = fakeEngine();
      return current;
    },
    { now: () => clock, sleep: async () => {}, onEvent: (event) => events.push(event) },
  );
  // The first `settle` lets the launch set `current`. The clock must move before the exit, because
  // the supervisor reads the time as soon as the exit arrives.
  const crashAt = async (time: number) => {
    await settle();
    clock = time;
    current.exit({ code: 1, signal: null });
    await settle();
  };
  // At 600_500 the restart at 0 is 600_500 ms old and drops out of the window of 600_000. Two
  // remain, so the delay is 500 * 2 ** 2 = 2000. At 600_600 the one at 1000 is only 599_600 old,
  // three still count, and the supervisor gives up.
  for (const time of [0, 1000, 2000, 600_500, 600_600]) await crashAt(time);
  const restarts = events.filter((event) => event.type === 'restarting').map(({ attempt, delay }) => [attempt, delay]);
  expect(restarts).toEqual([
    [1, 500],
    [2, 1000],
    [3, 2000],
    // The first restart is more than ten minutes old by now.
    [3, 2000],
  ]);
  expect(await supervisor.gaveUp).toEqual({ code: 1, signal: null });
  await supervisor.done;
  expect(events.at(-1)?.type).toBe('gave-up');
});

test('a launch that fails counts as an exit and leaves no engine', async () => {
  const events: SupervisorEvent<Fake>[] = [];
  const supervisor = supervise<Fake>(() => Promise.reject(new Error('no port')), { sleep: async () => {}, onEvent: (event) => events.push(event) });
  await supervisor.done;
  expect(events.map((event) => event.type)).toEqual(['restarting', 'restarting', 'restarting', 'gave-up']);
  expect(events[0]).toMatchObject({ exit: { error: 'no port' } });
  expect(supervisor.engine).toBeNull();
});

test('stopping is silent, also in the middle of a launch', async () => {
  for (const moment of ['running', 'launching', 'just launched']) {
    const events: string[] = [];
    const engine = fakeEngine();
    let ready!: (engine: Fake) => void;
    const supervisor = supervise<Fake>(
      () =>
        new Promise((done) => {
          ready = done;
        }),
      { onEvent: (event) => events.push(event.type) },
    );
    if (moment !== 'launching') ready(engine);
    if (moment === 'running') await settle();
    const stopped = supervisor.stop();
    // For 'launching' this is what completes the launch, after `stop` has begun to wait for it. In
    // the other two cases the promise is already resolved and nothing changes.
    ready(engine);
    await stopped;
    await supervisor.done;
    expect([moment, engine.stopped, events]).toEqual([moment, true, moment === 'running' ? ['started'] : []]);
  }
});
