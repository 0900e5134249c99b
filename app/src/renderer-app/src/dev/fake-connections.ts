/** Skills, sign-ins and tool servers that a page can change, kept for as long as it is open. */
import { type ConnectorView, type GithubStatus, type McpServerConfig, NO_UPDATE, type RemoteSettings, type SkillRow } from '@agent-vantle/contract';
import { CONNECTOR_CATALOG } from '@agent-vantle/contract/connector-catalog';
import type { FakeBridge } from './fake-bridge';

const HOSTS = ['cloudflare-api', 'vercel', 'netlify', 'cloudflare-builds', 'ovhcloud-eu'];
const MASKED = '********';
const TOOLS = ['search', 'fetch', 'create_page', 'update_page'];

/**
 * Lays its operations over those of a bridge that exists already, replacing the plain ones for
 * connectors, skills and the banner. All of them share the variables below: a sign-in or a saved
 * server list changes these first, then tells the page through a "connectors.state" event.
 */
export function addConnections(fake: FakeBridge): void {
  const apps = CONNECTOR_CATALOG.filter(({ kind }) => kind === 'mcp').map(({ id }) => id);
  // Each id needs an object of its own, because cancelling a sign-in changes it in place.
  const services = Object.fromEntries([...apps, ...HOSTS].map((id) => [id, { authorized: false, signingIn: false, expired: false }]));
  const nameOf = (id: string) => CONNECTOR_CATALOG.find((app) => app.id === id)?.name ?? id;
  let servers: Record<string, McpServerConfig> = {
    files: {
      transport: 'stdio',
      command: 'npx',
      args: ['-y', '@modelcontextprotocol/server-filesystem', '/home/sam/My notes'],
      env: { TOKEN: MASKED },
      disabled: false,
    },
    intranet: { transport: 'streamable-http', url: 'https://tools.example.com/mcp', headers: { Authorization: MASKED }, disabled: false },
  };
  let github: GithubStatus = { ok: true, connected: false, login: null, pending: null, error: null };
  // Laid over the view of a server to show it in trouble. Deleting an entry is what makes that
  // server look connected again.
  const broken: Record<string, Partial<ConnectorView>> = {
    intranet: { status: 'failed', error: 'The server did not answer.', retrying: true, tools: null },
    linear: { status: 'expired', tools: null },
  };
  // Two apps start signed in, one of them with a sign-in that has expired, so that both states can
  // be seen without a click.
  for (const id of ['notion', 'linear']) {
    services[id] = { authorized: true, signingIn: false, expired: id === 'linear' };
    servers[id] = { transport: 'streamable-http', url: `https://mcp.${id}.example/mcp`, oauthProvider: id, disabled: false };
  }
  // Every server looks connected with the same four tools, "notion_search" and so on, unless
  // broken has an entry for it; that one is spread last and therefore wins.
  const view = (id: string): ConnectorView => ({
    id,
    app: id,
    name: nameOf(id),
    status: 'connected',
    error: null,
    tools: TOOLS.map((tool) => `${id}_${tool}`),
    retrying: false,
    since: 0,
    ...broken[id],
  });
  // A disabled server is no connector at all, rather than one with a status of its own.
  const views = () => Object.keys(servers).flatMap((id) => (servers[id]!.disabled ? [] : view(id)));
  // Reads the servers at the moment of the call, so it must come after the change that it reports.
  const changed = () => fake.emit({ type: 'connectors.state', at: Date.now(), data: { connectors: views() } });
  const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));
  let skills: SkillRow[] = [
    { name: 'pdf-designer', description: 'Design a PDF that people enjoy reading: reports, proposals, one-pagers.', enabled: true, source: 'bundled' },
    { name: 'spreadsheets', description: 'Build and mend spreadsheets with formulas that hold when rows are added.', enabled: false, source: 'bundled' },
    { name: 'house-style', description: 'Our own tone, names and signatures for letters and offers.', enabled: true, source: 'user' },
  ];
  let remote: RemoteSettings = {
    host: true,
    control: true,
    webControl: false,
    awake: true,
    controlAvailable: true,
    controlNote: null,
    name: 'Computer 4f2a',
    agentId: 'this',
    viewing: null,
  };
  let update = NO_UPDATE;

  Object.assign(fake.operations, {
    connectors: views,
    mcpStatus: () => [
      ...views().map(({ id, status, error }) => ({ name: id, status: status === 'connected' ? 'connected' : 'failed', ...(error && { error }) })),
      { name: 'agent-vantle-tasks', status: 'connected' },
      { name: 'agent-vantle-media', status: 'connected' },
    ],
    connectorTest: async (id: string) => {
      // Long enough to see the test under way.
      await wait(600);
      const { status, error, tools } = view(id);
      return status === 'connected' ? { ok: true, tools } : { ok: false, error };
    },
    connectorRetry: view,
    // Only the skills that are switched on; skillsList on the host gives all of them, for the page
    // where they are switched.
    skills: () => skills.filter(({ enabled }) => enabled).map(({ name, description }) => ({ id: name, name, description })),
    restart: () => true,
    installBrowserExtension: () => true,
  } satisfies Partial<Record<string, unknown>>);

  Object.assign(fake.host, {
    connectBanner: async (dismiss) => ({ ok: true, show: !dismiss }),
    mcpOAuthStatus: async () => ({ ok: true, services }),
    // Plays the whole sign-in: it is marked as under way, three seconds pass in place of the
    // browser, and then the app is signed in and has a server.
    mcpOAuthStart: async (id) => {
      services[id] = { authorized: false, signingIn: true, expired: false };
      await wait(3_000);
      // The entry is looked up anew after the wait, as cancelling or disconnecting may have
      // changed or replaced it meanwhile. The sign-in then ends as superseded, which
      // signInFromChat passes over without a toast.
      if (!services[id].signingIn) return { ok: false, superseded: true };
      services[id] = { authorized: true, signingIn: false, expired: false };
      servers = { ...servers, [id]: { transport: 'streamable-http', url: `https://mcp.${id}.example/mcp`, oauthProvider: id, disabled: false } };
      // Has to go before the event is sent, or the app would still be told as expired right after
      // its sign-in.
      delete broken[id];
      changed();
      return { ok: true, tools: TOOLS.length, activated: true };
    },
    mcpOAuthCancel: async (id) => {
      // Only lowers the flag. The start that is waiting notices it when its three seconds are over
      // and answers then.
      services[id]!.signingIn = false;
      return { ok: true };
    },
    mcpOAuthDisconnect: async (id) => {
      services[id] = { authorized: false, signingIn: false, expired: false };
      // The server goes together with the sign-in, so the app is missing from the next list of
      // connectors.
      servers = Object.fromEntries(Object.entries(servers).filter(([name]) => name !== id));
      changed();
      return { ok: true, activated: true };
    },
    githubStatus: async () => github,
    githubStart: async () => {
      // The code runs out after 900,000 ms, a quarter of an hour. Nothing here completes the
      // sign-in: it stays pending until it is cancelled.
      github = { ...github, pending: { userCode: 'WDJB-MJHT', verificationUri: 'https://github.com/login/device', expiresAt: Date.now() + 900_000 } };
      return github;
    },
    githubCancel: async () => {
      github = { ...github, pending: null };
      return github;
    },
    // A copy, so that edits on the page count only once they are saved.
    mcpGet: async () => ({ ok: true, mcpServers: structuredClone(servers), activated: true }),
    mcpSave: async ({ mcpServers }) => {
      // The saved list replaces the old one as a whole: a server that it leaves out is removed.
      servers = mcpServers as typeof servers;
      changed();
      return { ok: true, activated: true };
    },
    toolStatus: async () => ({ ready: false, missing: ['python', 'faster-whisper'], detail: 'Python 3.11 was not found.' }),
    skillsList: async () => skills,
    skillsSetEnabled: async (name, enabled) => {
      // Builds a new list, so one handed out earlier stays as it was. A name that isn't there
      // changes nothing and is still answered with ok.
      skills = skills.map((skill) => (skill.name === name ? { ...skill, enabled } : skill));
      return { ok: true };
    },
    skillsRemove: async (name) => {
      skills = skills.filter((skill) => skill.name !== name);
      return { ok: true };
    },
    prefsSet: async () => ({ ok: true }),
    updateState: async () => update,
    updateCheck: async () => {
      // A check always finds the version current, and updateState tells so from then on.
      update = { ...update, phase: 'current', checkedAt: Date.now() };
      return { ok: true };
    },
    browserStatus: async () => ({
      connected: true,
      approved: true,
      extensionId: 'x',
      extension: { version: '1.2.0', latest: '1.3.0', unpacked: false, outdated: true },
    }),
    remoteSettings: async () => remote,
    remoteSetSettings: async (patch) => {
      // Fields that the patch doesn't name keep their value, and the full settings go back to the
      // page.
      remote = { ...remote, ...patch };
      return remote;
    },
    remoteDevices: async () => [
      { agentId: 'a', name: 'Studio Mac', platform: 'darwin', online: true, canWake: true, lastSeenAt: null },
      { agentId: 'b', name: 'Laptop', platform: 'win32', online: false, canWake: true, lastSeenAt: null },
    ],
    remoteWake: async () => ({ ok: true, neighbours: 1 }),
  } satisfies FakeBridge['host']);
}
