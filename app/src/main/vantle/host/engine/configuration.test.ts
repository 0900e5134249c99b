/*
 * Checks how settings and the model catalog become the document the engine starts with. The first
 * two groups test the parts alone: tool servers with their secrets, and the model map with its
 * context windows. The last builds the whole configuration through `built`, which puts the given
 * settings into a fake state, and looks at its text, secrets and restart key. No engine is
 * started.
 */
import { describe, expect, it } from 'vitest';
import type { HostSettings, McpServerEntry } from '../options';
import { changedServers, compileServers, resolveServers } from '../servers/tool-servers';
import { DEFAULT_SETTINGS } from '../state';
import { fakeParts } from '../testing/fake-engine';
import { buildConfig, modelMap } from './configuration';

/**
 * The persona passes through unchanged, so memory adds nothing to the configurations compared
 * below.
 */
const memory = { refresh: async () => {}, followAccount: async () => {}, persona: (base: string) => base };
const built = (settings: Partial<HostSettings>, catalog: { id: string }[] | null = null) =>
  buildConfig(fakeParts({ settings, catalog }).state, 'http://127.0.0.1:1', memory);

describe('tool servers', () => {
  // Only the first two entries get through. The others fall out for a dot in the id, for being
  // switched off, for an id that belongs to the application's own servers, and for an empty
  // command.
  const own: McpServerEntry[] = [
    { id: 'my-app', command: ['app'], env: { 'api-key': 'first' } },
    { id: 'my_app', type: 'remote', url: 'https://x.example', headers: { authorization: 'Bearer second' } },
    { id: 'my.app', command: ['bad id'] },
    { id: 'off', command: ['off'], enabled: false },
    { id: 'agent-vantle-tasks', command: ['impostor'] },
    { id: 'empty', command: [] },
  ];

  it('keep their secrets apart, also when their names look alike', () => {
    // The ids `my-app`, `my_app` and `My-App` all become MY_APP in a variable's name. A header is
    // kept apart by `H_`, and the second `API_KEY` gets the ending `_2`; sharing one name would
    // hand one server's secret to another.
    const compiled = compileServers(
      [{ id: 'agent-vantle-tasks', tools: [], command: ['node', 'tasks'], env: { KEY: 'built-in' } }],
      [...own, { id: 'My-App', command: ['other'], env: { API_KEY: 'third' } }],
    );
    expect(Object.keys(compiled.servers)).toEqual(['agent-vantle-tasks', 'my-app', 'my_app', 'My-App']);
    expect(compiled.secrets).toEqual({
      AV_MCP_AGENT_VANTLE_TASKS_KEY: 'built-in',
      AV_MCP_MY_APP_API_KEY: 'first',
      AV_MCP_MY_APP_H_AUTHORIZATION: 'Bearer second',
      AV_MCP_MY_APP_API_KEY_2: 'third',
    });
    expect(JSON.stringify(compiled.servers)).not.toMatch(/built-in|first|second|third/);
    // Resolving puts the values back under the names that each server itself uses, such as
    // `API_KEY` without the ending.
    const resolved = resolveServers(compiled);
    expect(resolved['My-App']).toMatchObject({ environment: { API_KEY: 'third' } });
    expect(resolved.my_app).toMatchObject({ headers: { authorization: 'Bearer second' } });
    // One server gets a new value and another is taken away; both count as changed.
    const changed: typeof resolved = { ...resolved, 'my-app': { ...resolved['my-app'], environment: { 'api-key': 'new' } } as (typeof resolved)[string] };
    delete changed.my_app;
    expect(changedServers(resolved, changed)).toEqual(['my-app', 'my_app']);
  });
});

describe('the model map', () => {
  const rows = [
    { id: 'vantle-pro', contextWindow: 900_000 },
    { id: 'vantle-plain' },
    { id: 'vantle-locked', locked: true },
    { id: 'vantle-old', hidden: true },
    { id: 'other-model' },
  ];
  // The cap is the compacting size plus 32,768: 400,000 gives 432,768, which cuts the window of
  // 900,000, while a model without one gets 200,000. A setting of 10,000 is not above 20,000 and
  // is ignored; 100,000 caps both models at 132,768. Work routing adds three models under the same
  // cap, so a window of 100,000 stays as it is.
  it.each([
    [{}, { 'vantle-pro': 432_768, 'vantle-plain': 200_000 }],
    [{ compactAt: 10_000 }, { 'vantle-pro': 432_768, 'vantle-plain': 200_000 }],
    [{ compactAt: 100_000 }, { 'vantle-pro': 132_768, 'vantle-plain': 132_768 }],
    [{ workRouting: true }, { 'vantle-pro': 432_768, 'vantle-plain': 200_000, 'vantle-creative': 100_000, 'vantle-writer': 432_768, 'vantle-heavy': 432_768 }],
  ])('with %j has the windows %j', (settings, windows) => {
    const models = modelMap(rows, { ...DEFAULT_SETTINGS, ...settings }) ?? {};
    expect(Object.fromEntries(Object.entries(models).map(([id, { context }]) => [id, context]))).toEqual(windows);
  });

  it('is absent without a usable model', () => {
    // The work routing models are added to a map that has a model of the account, and do not make
    // one by themselves.
    expect(modelMap([{ id: 'vantle-old', hidden: true }], { ...DEFAULT_SETTINGS, workRouting: true })).toBeUndefined();
  });
});

describe('the engine configuration', () => {
  it('restarts the engine for what only a start can bring', () => {
    const { restartKey } = built({});
    // Model, servers and permissions are left out of the key because they reach a running engine.
    // The spending limit is not part of the document, and its agents are built for working alone
    // whatever the mode.
    const same: Partial<HostSettings>[] = [
      { model: 'vantle-pro' },
      { mcpServers: [{ id: 'a', command: ['a'] }] },
      { spendLimit: 5 },
      { agentsMode: 'team' },
      { approval: 'ask' },
      { connectorApproval: { a: 'never' } },
    ];
    // Both are added to the key by themselves, since they reach the engine through its
    // environment.
    const other: Partial<HostSettings>[] = [{ gitEnv: { GIT_TERMINAL_PROMPT: '0' } }, { videoInput: true }];
    expect(same.map((settings) => built(settings).restartKey === restartKey)).toEqual(same.map(() => true));
    expect(other.map((settings) => built(settings).restartKey === restartKey)).toEqual(other.map(() => false));
  });

  it('lets document tools write as the person lets files be written, and denies what they switched off', () => {
    const permission = (settings: Partial<HostSettings>) => JSON.parse(built(settings).text).permission;
    expect(permission({ approval: 'ask' })['agent-vantle-documents_document_create']).toBe('ask');
    expect(permission({ approval: 'full' })['agent-vantle-documents_document_create']).toBe('allow');
    // Switched-off skills join the hidden ones, so the person's list cannot bring a hidden skill
    // back.
    expect(permission({ disabledSkills: ['pdf'] }).skill).toEqual({ '*': 'allow', vantle: 'deny', 'customize-vantle': 'deny', pdf: 'deny' });
    // Connector rules are spread in last, and parsing keeps the order of keys, so this holds them
    // to the end of the map.
    expect(Object.keys(permission({ connectorApproval: { a: 'never' } })).at(-1)).toBe('a_*');
  });

  it('holds no secret', () => {
    const { text, secrets } = built({ mcpServers: [{ id: 'notes', command: ['notes'], env: { KEY: 'sk-0123' } }] });
    // The document carries a reference to the variable, and the value travels separately in
    // `secrets`.
    expect(text).toContain('"KEY":"{env:AV_MCP_NOTES_KEY}"');
    expect(text).not.toContain('sk-0123');
    expect(secrets).toEqual({ AV_MCP_NOTES_KEY: 'sk-0123' });
  });

  it('falls back to a model that the account has', () => {
    const model = (settings: Partial<HostSettings>, catalog: { id: string }[] | null) => JSON.parse(built(settings, catalog).text).model;
    // A catalog without the chosen model gives its first usable one. With no catalog there is
    // nothing to check against, so a well-formed id is kept; 'Vantle Pro' is not a valid id and
    // ends at the small model.
    expect(model({ model: 'vantle-pro' }, [{ id: 'vantle-max' }])).toBe('agentvantle/vantle-max');
    expect(model({ model: 'vantle-pro' }, null)).toBe('agentvantle/vantle-pro');
    expect(model({ model: 'Vantle Pro' }, null)).toBe('agentvantle/vantle-flash');
  });
});
