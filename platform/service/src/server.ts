/** Puts the service together and answers its requests. */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { accountApi } from './account-api';
import { createAccountTools } from './account-tools';
import { createAccounts } from './accounts';
import { loadCertificate } from './certificate';
import { controlRoutes, createFaults } from './controls';
import { conversationRoutes } from './conversations';
import { createDeviceSignIn } from './device';
import type { OwnModel } from './gateway/forward';
import { createModelGateway } from './gateway/gateway';
import { errorAnswer } from './gateway/play';
import { createScripts } from './gateway/script';
import { type Call, callOf, type Handler, Refused, send } from './http';
import { createMedia } from './media';
import { sitePages } from './pages';
import { preferenceRoutes } from './preferences';
import { releaseFiles } from './releases';
import { createRemote } from './remote';
import { type OwnSearch, searchHandler } from './search';
import { createStandIns } from './stand-ins';
import { openStore } from './state';
import { toolVersionRoutes } from './tool-versions';
import { createVoice } from './voice';

/**
 * What `startService` gives once the service listens; the tests and the command line program work
 * through it.
 */
export interface RunningService {
  origin: string;
  /** Certificate file to trust, for NODE_EXTRA_CA_CERTS. */
  ca: string;
  /** Base address of the test controls; whoever knows it can change accounts. */
  controls: string;
  /**
   * Resolves when the port is free again, so a new service may then start on the same folder and
   * port.
   */
  close(): Promise<void>;
}

/** The web site's interfaces name an error by one text, the model interface by a record. */
const errorFor = (path: string, code: string, message: string) => (path.startsWith('/api/') ? { error: message } : errorAnswer(code, message));

interface ServiceOptions {
  data: string;
  port?: number;
  own?: OwnModel | null;
  search?: OwnSearch | null;
}

/**
 * Builds the parts around one store and one set of accounts, joins their handlers in two tables,
 * and then listens on the loopback address only. Port 0 lets the system choose a free port.
 * Rejects if the port is taken.
 */
export async function startService({ data, port = 0, own = null, search = null }: ServiceOptions): Promise<RunningService> {
  const certificate = await loadCertificate(data);
  const store = openStore(join(data, 'state.json'));
  const accounts = createAccounts(store);
  const scripts = createScripts();
  const faults = createFaults();
  // Known only once the server listens, because the port may be chosen then. The parts that need
  // it get a function instead of the value, and must not call it while they are being created.
  let origin = '';
  const device = createDeviceSignIn({ accounts, origin: () => origin });
  const gateway = createModelGateway({ accounts, scripts, own });
  const releases = releaseFiles(data);
  const standIns = createStandIns({ data, accounts, origin: () => origin });
  const media = createMedia(accounts);
  const voice = createVoice({ accounts, origin: () => origin, ca: certificate.caFile });
  const accountTools = createAccountTools(accounts, data);
  const remote = createRemote(accounts);
  // 18 random bytes make 24 characters that are new at each start, so an address from an earlier
  // run no longer reaches the controls.
  const secretPath = `/controls/${randomBytes(18).toString('base64url')}`;

  // Keys are the method and the exact path. Where two parts name the same key, the one spread
  // later wins.
  const routes = new Map<string, Handler>(
    Object.entries({
      'POST /api/device/start': device.start,
      'POST /api/device/poll': device.poll,
      'GET /device': device.page,
      'POST /device': device.submit,
      'POST /v1/chat/completions': gateway.complete,
      'GET /v1/search': searchHandler(accounts, search),
      ...accountApi({ accounts, store, context: own?.context }),
      ...media.routes,
      ...voice.routes,
      ...sitePages(accounts),
      ...conversationRoutes(accounts),
      ...toolVersionRoutes(data),
      ...preferenceRoutes(accounts, data),
      ...accountTools.routes,
      ...remote.routes,
      ...standIns.routes,
    }),
  );
  // These keys hold the path after the secret part: `POST /remote` answers at the controls address
  // followed by `/remote`.
  const controls = new Map<string, Handler>(
    Object.entries({
      ...controlRoutes({ accounts, store, device, scripts, faults, seen: gateway.seen }),
      ...standIns.controls,
      ...accountTools.controls,
      ...remote.controls,
    }),
  );

  // Finds the handler for a request and sends its result. Refusals are thrown, here and in the
  // handlers, and become answers where the server calls this.
  async function answer(call: Call): Promise<void> {
    const { pathname } = call.url;
    const controlled = pathname.startsWith(`${secretPath}/`);
    // Faults don't touch the controls, so a test can still reach them while every other path
    // fails.
    if (!controlled) {
      const fault = faults.take(pathname);
      // A fault with a delay but no status only slows the request down; it is then handled as
      // usual.
      if (fault?.delayMs) await sleep(fault.delayMs);
      if (fault?.status) {
        const headers: Record<string, string> = fault.retryAfter ? { 'retry-after': String(fault.retryAfter) } : {};
        return send(call.response, { status: fault.status, json: errorFor(pathname, fault.code ?? '', 'Refused on request of a test.'), headers });
      }
    }
    // Exact routes come first. The others are asked in turn by path alone, whatever the method,
    // and the first that knows the path gets the request.
    const handler = controlled
      ? controls.get(`${call.method} ${pathname.slice(secretPath.length)}`)
      : (routes.get(`${call.method} ${pathname}`) ??
        releases(pathname) ??
        standIns.handlerOf(pathname) ??
        accountTools.handlerOf(pathname) ??
        media.handlerOf(pathname));
    if (!handler) throw new Refused(404, 'not_found', 'Nothing is here.');
    const result = await handler(call);
    // A handler gives nothing when it has written the response itself, as the apps' tool server
    // does, or when the caller has hung up, as in a wait for remote messages.
    if (result) send(call.response, result);
  }

  const server = createServer({ key: certificate.key, cert: certificate.cert }, (request, response) => {
    answer(callOf(request, response)).catch((error: unknown) => {
      if (response.destroyed) return;
      // The status can't be changed any more, so the connection is cut: the caller sees a broken
      // answer and not one that seems complete.
      if (response.headersSent) {
        response.destroy();
        return;
      }
      // A `Refused` carries its own status and code. Anything else is unexpected: it goes to the
      // log, and the caller learns only that the service failed.
      const refused = error instanceof Refused ? error : new Refused(500, 'service_error', 'The development service failed.');
      if (refused !== error) console.error(error);
      send(response, { status: refused.status, json: errorFor(request.url ?? '', refused.code, refused.message) });
    });
  });
  // Zero turns off Node's limit on how long a request may take to arrive.
  server.requestTimeout = 0;
  server.listen(port, '127.0.0.1');
  // Also rejects when listening fails, which is how the caller gets to see `EADDRINUSE`.
  await once(server, 'listening');
  origin = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    origin,
    ca: certificate.caFile,
    controls: `${origin}${secretPath}`,
    async close() {
      voice.close();
      // `close` calls back only when no connection is left, and a waiting request could hold it up
      // for long. So new connections are stopped first, then the open ones are cut, and only then
      // is it awaited.
      const closed = new Promise<void>((resolve) => server.close(() => resolve()));
      server.closeAllConnections();
      await closed;
    },
  };
}
