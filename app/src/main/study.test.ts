import { expect, test } from 'vitest';
import { createStudy } from './study';

test('a study begins without analysis tools of its own, and fetches nothing for them', async () => {
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const opened = { endpoint: 'http://127.0.0.1:9', browser: 'x' };
  createStudy({
    config: { read: () => ({}), write: () => expect.unreachable() },
    requests: { handleRuntime: (name: string, handler: () => unknown) => void handlers.set(name, handler) },
    log: () => {},
    tools: { hasAnalysis: false, analysisServer: () => null, engines: { ensureNode: () => expect.unreachable() } },
    orphans: { adopt: () => {} },
    browser: { openForAnalysis: async () => opened, closeAnalysisBrowser: () => {} },
  } as never);
  const ask = (name: string, ...args: unknown[]) => handlers.get(`vantle:reverse:${name}`)!(...args);
  expect(await ask('enable')).toBe(true);
  expect(await ask('website', 'https://example.com')).toEqual({ browser: 'x' });
  expect(await ask('website', 'https://me:secret@example.com')).toEqual({ error: 'bad-url' });
});
