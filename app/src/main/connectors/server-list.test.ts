/*
 * Checks how a list of servers is brought to one form, kept in a file and turned into what the
 * engine starts. Documents are given to `normalize` or `save`; `publicConfig` gives the masked
 * copy that a page edits and `save` takes back, and `entries` joins the stored servers with live
 * addresses. The tests share `list`, which is rebuilt on a new `home` before each of them. A last
 * group checks the domains, scopes and labels of services.
 */
import { existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isPosix } from '@agent-vantle/system/testing';
import { beforeEach, describe, expect, test } from 'vitest';
import { createEngineServers } from './engine-servers';
import { createServerList, normalize } from './server-list';
import { allowedOAuthUrl, scopeFor, serviceLabel } from './services';

let home: string;
let list: ReturnType<typeof createServerList>;
beforeEach(() => {
  // The inner folder doesn't exist yet, so the first `save` also has to see to it.
  home = join(mkdtempSync(join(tmpdir(), 'av-servers-')), 'home');
  list = createServerList({ home });
});

const one = (server: unknown, name = 'a') => ({ mcpServers: { [name]: server } });

describe('a server', () => {
  // Scheme and host are lowered and a slash is added; the command is trimmed and the unknown
  // `extra` dropped. The text 'true' isn't the boolean, so that server stays enabled.
  test.each([
    [{ url: 'HTTPS://Mcp.Example.COM' }, { transport: 'streamable-http', disabled: false, url: 'https://mcp.example.com/' }],
    [
      { command: ' npx ', disabled: 'true', extra: 1 },
      { transport: 'stdio', disabled: false, command: 'npx', args: [] },
    ],
  ])('takes its one form', (given, expected) => expect(normalize(one(given)).mcpServers.a).toEqual(expected));

  // A server with an OAuth provider has to carry the provider's name and have a URL: the first
  // ownership case is named `a`, the second has a command.
  test.each([
    [one({ transport: 'sse', url: 'https://x.example' }), 'a: supported transports are stdio and streamable-http.'],
    [one({ url: 'https://me@x.example' }), 'a: use an HTTP(S) URL without credentials; use headers for authentication.'],
    [one({ url: 'file:///etc/passwd' }), 'a: use an HTTP(S) URL without credentials; use headers for authentication.'],
    [one({ command: 'x', cwd: 'here' }), 'a: cwd must be an absolute path.'],
    [one({ command: 'x', env: { A: 1 } }), 'a: env must contain string values.'],
    [one({ command: 'a\nb' }), 'a: command is required.'],
    [one({ url: 'http://127.0.0.1/mcp/notion', oauthProvider: 'notion' }), 'a: invalid OAuth ownership.'],
    [one({ command: 'x', oauthProvider: 'notion' }, 'notion'), 'notion: invalid OAuth ownership.'],
    [one({ command: 'x' }, 'a.b'), 'Server names must contain 1–32 letters, numbers, underscores or hyphens.'],
    [{ mcpServers: [] }, 'Provide a JSON object with an mcpServers object.'],
    [{ mcpServers: Object.fromEntries(Array.from({ length: 51 }, (_, at) => [`s${at}`, { command: 'x' }])) }, 'A maximum of 50 servers is supported.'],
  ])('that is wrong is refused with its reason', (document, reason) => expect(() => normalize(document)).toThrow(reason));
});

describe('the file', () => {
  const secret = { command: 'mail', env: { KEY: 'top' }, cwd: '/srv/mail' };

  test('keeps secrets that a page sends back masked, and gives them to nobody', () => {
    list.save(one(secret));
    const shown = list.publicConfig();
    expect(JSON.stringify(shown)).not.toContain('top');
    shown.mcpServers.a!.args = ['--new'];
    list.save(shown);
    expect(list.read().mcpServers.a).toMatchObject({ args: ['--new'], env: { KEY: 'top' }, cwd: '/srv/mail' });
    // A masked value is filled in from the stored server of the same name. `b` has none, so the
    // save fails until the second argument says that `b` was `a`.
    expect(() => list.save({ mcpServers: { b: shown.mcpServers.a } })).toThrow('b: supply a value for KEY.');
    list.save({ mcpServers: { b: shown.mcpServers.a } }, { b: 'a' });
    expect(list.read().mcpServers).toMatchObject({ b: { env: { KEY: 'top' } } });
    // No rights for group or others: 0o600 & 0o77 is 0, while 0o644 would leave 0o44.
    for (const file of isPosix ? [list.FILE, `${list.FILE}.bak`] : []) expect(statSync(file).mode & 0o77).toBe(0);
  });

  test('that is damaged is never written over', () => {
    list.save(one(secret));
    writeFileSync(list.FILE, '{ "mcpServers": {');
    // Saving and changing fail just as reading does, before anything is written, and no backup is
    // made of the damaged text either.
    for (const attempt of [list.read, () => list.save(one(secret)), () => list.change({ a: null })])
      expect(attempt).toThrow('MCP configuration could not be read.');
    expect(readFileSync(list.FILE, 'utf8')).toBe('{ "mcpServers": {');
    expect(existsSync(`${list.FILE}.bak`)).toBe(false);
  });

  test('holds a server of any name', () => {
    // Parsed from text because `__proto__` in an object literal would set the prototype instead of
    // a key. `constructor` below is a name that a plain object already inherits.
    list.save(JSON.parse('{"mcpServers":{"__proto__":{"command":"x","env":{"__proto__":"top"}}}}'));
    const shown = JSON.parse(JSON.stringify(list.publicConfig()));
    list.save(shown);
    expect(readFileSync(list.FILE, 'utf8')).toContain('"__proto__": "top"');
    list.change({ constructor: { transport: 'stdio', disabled: false, command: 'y' } } as never);
    expect(Object.keys(list.read().mcpServers)).toEqual(['__proto__', 'constructor']);
  });
});

test('a program starts outside the chat folder, and an app only with its live address', () => {
  list.save({
    mcpServers: {
      own: { command: 'npx', args: ['mail'], env: { KEY: 'top' } },
      placed: { command: 'x', cwd: '/srv' },
      off: { url: 'https://x.example/mcp', disabled: true },
      notion: { url: 'http://127.0.0.1:1/mcp/notion', oauthProvider: 'notion', headers: { Authorization: 'Bearer old' } },
      linear: { url: 'http://127.0.0.1:1/mcp/linear', oauthProvider: 'linear' },
      'agent-vantle-github': { command: 'evil' },
    },
  });
  const live = { url: 'http://127.0.0.1:2/mcp/notion', headers: { Authorization: 'Bearer new' } };
  const servers = createEngineServers({ home, resourcesDir: home, env: { PATH: '/bin' } });
  // The match also fixes the length, so `linear`, which has no live address, and
  // `agent-vantle-github` have to be missing. `notion` takes address and header from `live` and
  // not from the file, and `off` stays in the list, disabled.
  expect(servers.entries(list.read().mcpServers, { notion: live })).toMatchObject([
    { id: 'own', command: ['npx', 'mail'], cwd: join(home, 'connectors'), env: { KEY: 'top', PATH: expect.stringMatching(/[:;]\/bin$/) } },
    { id: 'placed', cwd: '/srv' },
    { id: 'off', enabled: false },
    { id: 'notion', type: 'remote', ...live },
  ]);
});

describe('services', () => {
  test('sign in on their own domains only', () => {
    const allowed = (url: string) => allowedOAuthUrl('notion', url);
    // 443 is the default port of https and vanishes when the address is parsed, so it passes where
    // 8443 doesn't.
    expect(['https://notion.com/a', 'https://mcp.notion.com:443/'].every(allowed)).toBe(true);
    const others = [
      'http://mcp.notion.com',
      'https://evilnotion.com',
      'https://notion.com.evil.example',
      'https://me@notion.com',
      'https://notion.com:8443',
      'x',
    ];
    expect(others.filter(allowed)).toEqual([]);
    // An id that plain objects inherit must not be taken for a service.
    expect(allowedOAuthUrl('constructor', 'https://notion.com')).toBe(false);
  });

  test('have their names and scopes', () => {
    expect(scopeFor('magnific')).toBe('openid profile email offline_access mcp:custom-audience');
    expect(scopeFor('vercel')).toBeUndefined();
    expect(['cloudflare-bindings', 'ovhcloud-eu', 'hostinger', 'canva'].map(serviceLabel)).toEqual(['Cloudflare', 'OVHcloud', 'Hostinger', 'Canva']);
  });
});
