/*
 * Checks the settings from raw file values to the calls an engine host receives. The first tests
 * feed single values through the pure functions that filter a patch, build the window's view and
 * describe the settings to a new host. The last one runs createSettings on an in-memory config and
 * records each configure call and pushed event, so its steps build on one another and their order
 * matters.
 */
import type { AppConfig } from '@agent-vantle/contract';
import { expect, test } from 'vitest';
import type { Config } from '../config';
import { createSettings, hostSettings, settingsPatch, settingsView } from './settings-view';

/**
 * The cast lets a test leave out whatever fields it does not care about.
 */
const stored = (values: Partial<AppConfig> = {}) => ({ model: null, ...values }) as AppConfig;

test.each([
  [{ spendLimit: 12.6 }, { vantleSpendLimit: 13 }],
  [{ spendLimit: -1 }, {}],
  [{ spendLimit: Number.NaN }, {}],
  [{ spendLimit: '5' }, {}],
  [{ language: null }, { language: null }],
  [{ language: 'xx' }, {}],
  [{ model: 'vantle-pro' }, { model: 'vantle-pro' }],
  [{ model: 'Vantle-pro' }, {}],
  [{ lastFolder: 'relative' }, {}],
  [{ folderGrants: ['/b', '/new'] }, { vantleFolderGrants: ['/b'] }],
  [{ connectorApproval: { good: 'never', 'bad id': 'allow', other: 'maybe' } }, { vantleConnectorApproval: { good: 'never' } }],
  [{ unknown: 1 }, {}],
  ['text', {}],
])('the window may store %j as %j', (patch, kept) => {
  // The stored grants matter only to the folderGrants row: '/b' is in both lists and stays, '/new'
  // was never granted and is dropped.
  expect(settingsPatch(patch, stored({ vantleFolderGrants: ['/a', '/b'] }))).toEqual(kept);
});

test('a model of another provider shows as the default, an old approval setting still counts', () => {
  expect(settingsView(stored({ model: 'other/model', vantleAllowEdits: true }))).toMatchObject({
    model: 'vantle-flash',
    approval: 'edit',
    notifications: true,
  });
});

test('a host that starts anew follows every choice of the person', () => {
  const choices = { vantleShareInsights: false, vantleAccountMemory: false, vantleParallelAgents: true, vantleApproval: 'edit' as const };
  // mode and agentsMode are not stored here, so they come from the first option of each choice.
  expect(hostSettings(stored({ ...choices, vantleSpendLimit: 7, vantleToolGrants: ['a'], vantleConnectorApproval: { x: 'never' } }))).toMatchObject({
    ...{ shareInsights: false, accountMemory: false, parallelAgents: true, approval: 'edit' },
    ...{ spendLimit: 7, toolGrants: ['a'], connectorApproval: { x: 'never' }, mode: 'auto', agentsMode: 'single' },
  });
});

test('stored changes reach the running host, grants are added once and announced', () => {
  let file = stored();
  const configured: object[] = [];
  const events: string[] = [];
  const settings = createSettings({
    config: { read: () => file, write: (patch: Partial<AppConfig>) => (file = { ...file, ...patch }) } as unknown as Config,
    configure: (patch) => void configured.push(patch),
    log: () => {},
    push: (event) => events.push(event.type),
  });
  settings.set({ textSize: 'large' });
  // textSize is stored, but the host is not told of it.
  expect(configured).toEqual([]);
  settings.set({ approval: 'full', mode: 'manual', agentsMode: 'team' });
  // agentsMode goes first in a call of its own; approval and mode share the second one, where
  // 'manual' has become 'everyday'.
  expect(configured).toEqual([{ agentsMode: 'team' }, { approval: 'full', mode: 'everyday' }]);
  settings.saveGrant({ kind: 'site', site: 'a.example' });
  settings.saveGrant({ kind: 'site', site: 'a.example' });
  expect(settings.view().siteGrants).toEqual(['a.example']);
  // The repeated grant leaves the list unchanged but is still written and announced, hence two
  // events. The calls to set push none.
  expect(events).toEqual(['settings.updated', 'settings.updated']);
});
