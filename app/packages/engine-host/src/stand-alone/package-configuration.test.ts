/*
 * Pins down how the account's model list and the host's settings become the engine's configuration
 * document. The model rows that `modelsFrom` reads feed `compileEngineConfig`, while permissions
 * and tool servers are also compiled on their own, so that rule order and secret names can be
 * compared exactly. Several expectations are plain counts or last positions, and they shift when a
 * shared list of shell patterns or removed plugins grows.
 */
import { describe, expect, it } from 'vitest';
import { compileEngineConfig, compileMcp, compilePermissions, type EngineConfigOptions, mcpSecretVar, type ToolServer } from './package-configuration';
import { compileModelsCatalog, modelsFrom, pickerModels } from './package-models';

/**
 * A row's own `id` overrides `vantle-x` because it is spread later; rows without one share that
 * id.
 */
const list = (...rows: object[]) => ({ data: rows.map((row) => ({ id: 'vantle-x', ...row })) });
/**
 * The two trailing slashes matter: the `baseURL` expectation further down shows them stripped
 * before `/v1` is added.
 */
const base = { models: modelsFrom(list({})), relayUrl: 'http://127.0.0.1:9//', skillsRoot: '/skills', pluginDir: '/plugin' } satisfies EngineConfigOptions;

describe('the model list', () => {
  it.each([
    [{ context_length: 0 }, 1_048_576],
    [{ context_length: 1.5 }, 1_048_576],
    [{ context_length: '9000' }, 1_048_576],
    [{ context_length: 4_000_000 }, 1_048_576],
    [{ context_length: 9000 }, 9000],
  ])('reads the context of %j as %s', (row, context) => {
    // Zero, a fraction, a string and an oversized number all end at 1,048,576, so these rows do
    // not tell a fallback from an upper limit. Only 9000 passes through unchanged.
    expect(modelsFrom(list(row))[0]?.context).toBe(context);
  });

  it('leaves out what the account cannot use; a picker shows it with the reason', () => {
    const payload = list(
      { availability: { available: false, reason: 'Pro only' } },
      { id: 'vantle-old', legacy: true },
      { id: 'other' },
      { id: 'vantle-flash', supportsImages: false },
    );
    // Three of four rows drop out: `vantle-x` is unavailable, `vantle-old` is legacy and `other`
    // is not usable by the engine, though the picker below still lists it.
    expect(modelsFrom(payload)).toEqual([{ id: 'vantle-flash', name: 'vantle-flash', context: 1_048_576, output: 32_768, images: false, roundTrip: true }]);
    expect(pickerModels(payload).map(({ id, available, reason }) => [id, available, reason])).toEqual([
      ['vantle-x', false, 'Pro only'],
      ['other', true, null],
      ['vantle-flash', true, null],
    ]);
    // `supportsImages: false` has to survive two steps, first as `images` in the row and then as
    // `attachment` in the catalog.
    expect(compileModelsCatalog(modelsFrom(payload)).agentvantle?.models['vantle-flash']?.attachment).toBe(false);
    expect(() => modelsFrom({})).toThrow('models payload has no data array');
  });
});

describe('permissions', () => {
  const shell = (allowShell: boolean) => compilePermissions({ allowShell }).filter(({ action }) => action === 'shell');

  it('ask for risky commands only once the shell is open, and allow harmless ones otherwise', () => {
    // The general shell rule comes first and exceptions follow, since a later match wins. Open
    // shell: one allow and one ask for the risky prefix, hence 2.
    expect([shell(true)[0]?.effect, shell(true).length]).toEqual(['allow', 2]);
    // One general ask plus one allow for each entry of `SHELL_ALLOW`, so 14 stands for 13 patterns
    // and changes with that list.
    expect([shell(false)[0]?.effect, shell(false).length]).toEqual(['ask', 14]);
  });

  it('hold switched-off skills back and let built-in tools read', () => {
    const servers = [
      { id: 'My Docs', builtin: true, readOnlyTools: ['read'] },
      { id: 'own', readOnlyTools: ['write'] },
    ];
    const rules = compilePermissions({ disabledSkills: ['deck', '../x'], mcpServers: servers });
    // `../x` does not fit the pattern for skill ids and yields no rule, while the two hidden
    // skills are denied whatever the settings say.
    expect(rules.filter(({ action, effect }) => action === 'skill' && effect === 'deny').map(({ resource }) => resource)).toEqual(['vantle', 'report', 'deck']);
    // `own` is not built in, so its `readOnlyTools` are ignored and the rule for `My Docs` stays
    // last.
    expect(rules.at(-1)).toEqual({ action: 'my-docs_read', resource: '*', effect: 'allow' });
  });
});

it('gives every secret of a tool server a variable of its own, and none to a server that is left out', () => {
  const key = { 'X-Api-Key': 'k' };
  const { servers, secrets } = compileMcp([
    { id: 'My Server!', type: 'remote', url: 'https://a.test', headers: key, enabled: false },
    { id: 'my-app', command: ['run'], env: { KEY: 'one' } },
    { id: 'my_app', command: ['run'], env: { KEY: 'two' } },
    { id: 'file', type: 'remote', url: 'file:///x', headers: key },
    { id: 'empty', command: [], env: { KEY: 'three' } },
    null as unknown as ToolServer,
  ]);
  expect(mcpSecretVar('My Server!', 'X-Api-Key')).toBe('AV_MCP_MY_SERVER__X_API_KEY');
  // A switched-off server keeps its secret, as the engine still knows it. `file` and `empty` are
  // dropped before their values are stored, so neither `k` nor `three` appears for them.
  expect(secrets).toEqual({ AV_MCP_MY_SERVER__X_API_KEY: 'k', AV_MCP_MY_APP_KEY: 'one', AV_MCP_MY_APP_KEY_2: 'two' });
  expect(servers).toEqual({
    'my-server-': {
      type: 'remote',
      url: 'https://a.test',
      headers: { 'X-Api-Key': '{env:AV_MCP_MY_SERVER__X_API_KEY}' },
      oauth: false,
      codemode: false,
      disabled: true,
    },
    'my-app': { type: 'local', command: ['run'], environment: { KEY: '{env:AV_MCP_MY_APP_KEY}' }, codemode: false },
    my_app: { type: 'local', command: ['run'], environment: { KEY: '{env:AV_MCP_MY_APP_KEY_2}' }, codemode: false },
  });
});

describe('the document', () => {
  it('names the preferred model, else the usual one, else the first', () => {
    const models = modelsFrom(list({}, { id: 'vantle-flash' }, { id: 'vantle-pro' }));
    const chosen = (options: Partial<EngineConfigOptions>) => compileEngineConfig({ ...base, ...options }).model.model;
    // The third case uses `base`, whose only model is `vantle-x`: neither the preferred nor the
    // usual model is there, and the first one is taken.
    expect([chosen({ models, model: 'vantle-pro' }), chosen({ models, model: 'gone' }), chosen({ model: 'gone' })]).toEqual([
      'vantle-pro',
      'vantle-flash',
      'vantle-x',
    ]);
    // The summary agent normally runs on the usual small model; without it, it follows the chosen
    // model.
    expect(compileEngineConfig(base).agents.summary?.model?.model).toBe('vantle-x');
  });

  it('switches everything foreign off', () => {
    const document = compileEngineConfig(base);
    expect(document.providers.agentvantle?.settings.baseURL).toBe('http://127.0.0.1:9/v1');
    // 42 is made up of 40 removed plugins, the one for external skills, which `base` does not
    // enable, and the host's own plugin at the end.
    expect(document.plugins).toHaveLength(42);
    expect(document.plugins.at(-1)).toEqual({ package: '/plugin', options: {} });
    expect(document).not.toHaveProperty('mcp');
  });

  it.each([
    [{ models: [], pluginDir: 'x' }, 'no models available for this account'],
    [{ pluginDir: 'x', skillsRoot: 'x' }, 'pluginDir must be absolute'],
    [{ skillsRoot: 'x' }, 'skillsRoot must be absolute'],
  ])('is refused for %j', (wrong, message) => {
    // Two of the rows are wrong in more than one way, so they also fix the order of the checks:
    // models first, then `pluginDir`, then `skillsRoot`.
    expect(() => compileEngineConfig({ ...base, ...wrong })).toThrow(message);
  });
});
