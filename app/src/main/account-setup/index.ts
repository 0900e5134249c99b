/** The tools that belong to the account rather than to this computer: the same skills and connections wherever the person is signed in. */
import { messageOf } from '@agent-vantle/contract/reading';
import type { Connectors } from '../connectors';
import type { Skills } from '../skills';
import { loadBuiltinSkills } from '../skills/builtin';
import type { Parts, Subsystem } from '../subsystem';
import { type CatalogApp, createCatalogApp } from './facade';
import { createCatalogTransport } from './transport';

export interface AccountToolsParts extends Parts {
  skills: Skills;
  connectors: Connectors;
}

export interface AccountTools extends Subsystem {
  accountChanged(): void;
}

export function createAccountTools(parts: AccountToolsParts): AccountTools {
  const { app, config, connectors, identity, log, requests, resourcesDir, site, skills } = parts;
  // In this mode there is no key, so nobody counts as signed in, and the first refresh below is
  // left out.
  const smoke = process.env.AV_SMOKE === '1';
  let quitting = false;
  // Null until the first use. `accountChanged` and `stop` leave it so, as there is nothing to tell
  // or to end.
  let catalog: CatalogApp | null = null;

  // Building the catalog loads the skills that ship but doesn't start the sync; that waits for
  // `initialize`.
  function getCatalog(): CatalogApp {
    catalog ??= createCatalogApp({
      getKey: () => (smoke ? null : config.readKey('agentvantle')),
      transport: createCatalogTransport({ site, fetchImpl: identity.wrapFetch(fetch) }),
      log,
      isSignedIn: connectors.isSignedIn,
      hostOptions: {
        home: config.HOME,
        servers: connectors.servers,
        skills: skills.folder,
        createOAuth: connectors.createOAuth,
        nameServer: connectors.nameServer,
        builtinSkills: loadBuiltinSkills(resourcesDir, { required: app.isPackaged }),
        // An engine that is about to end takes up nothing, and must not start again for it.
        activateMcp: async () => {
          if (!quitting) await connectors.activate();
          // Without an `activation`, custody takes the step as complete; only 'pending' makes it
          // keep a connection's cleanup open. An error from `activate` passes through to it.
          return {};
        },
        forceEngineFence: async () => {},
      },
    });
    return catalog;
  }

  skills.protect((name) => getCatalog().localOwned('skill', name));
  const connectionOf = (app: string) =>
    getCatalog()
      .connections()
      .find((connection) => connection.app === app);
  connectors.joinAccount({
    owns: (name) => getCatalog().localOwned('mcp', name),
    connections: () => getCatalog().connections(),
    async signIn(app) {
      const { accountId, revision } = getCatalog().view();
      const connection = connectionOf(app);
      // Revision is compared with null, so that a revision of 0 would still count as one.
      if (!connection || !accountId || revision === null) return { ok: false };
      // The account and revision come from the view just read, so `authorize` fails if either
      // changes while the person is signing in. That error goes to the caller; only a missing
      // connection or account is answered with `ok: false` here.
      const { result } = await getCatalog().authorize({ accountId, revision, itemId: connection.itemId });
      return { ok: result.credentialStatus === 'authorized' };
    },
    cancel(app) {
      const connection = connectionOf(app);
      if (connection) getCatalog().cancelSignIn(connection.itemId, app);
    },
  });

  // The log gets the actual message, the page a fixed text. It returns instead of throwing, so it
  // can also end a promise that nobody waits for.
  const failed = (error: unknown) => {
    log(`Account tools: ${messageOf(error)}`);
    return { ok: false as const, error: 'Account tools changed or need recovery. Refresh before trying again.' };
  };
  requests.handle('catalog:view', () => ({ ok: true, ...getCatalog().view() }), failed);
  requests.handle('catalog:refresh', async () => ({ ok: true, ...(await getCatalog().refresh()) }), failed);
  // The request is passed on as it came: `change` compares its account and revision with the
  // current view and reads the edit before anything is done.
  requests.handle('catalog:change', async (request) => ({ ok: true, ...(await getCatalog().change(request)) }), failed);
  requests.handle('catalog:resolve', async (request) => ({ ok: true, ...(await getCatalog().resolve(request)) }), failed);
  requests.handle('catalog:authorize', async (request) => ({ ok: true, ...(await getCatalog().authorize(request)) }), failed);

  // Not before there is something to see: this reads every skill that ships.
  if (!smoke) {
    // Being async, it turns an error thrown while the catalog is built into a rejection, which
    // `failed` then logs.
    const begin = async () => void (await getCatalog().refresh());
    void requests.pageListens.then(begin).catch(failed);
  }

  return {
    accountChanged: () => void catalog?.accountChanged().catch(failed),
    stop() {
      // Set before the stop begins, so that connections taken back from here on don't activate the
      // connectors again.
      quitting = true;
      catalog?.stop().catch(failed);
    },
  };
}
