// Every request of a page that this layer has a say in: documents (may the page go there?), the application's own
// schemes, and whatever the session's hooks ask for.
import type { Params, Session as Target } from '../chromium/connection';
import { fromStandIn, headerToStandIn, isCustom, standInHosts, toStandIn } from '../schemes';
import { nextRequestId, type RequestDetails, type Session } from '../session';

/** A player asks for "everything from here"; it gets a piece this long and comes back for more. */
const OPEN_RANGE = 2 * 1024 * 1024;

const RESOURCE_TYPES: Record<string, string> = {
  Stylesheet: 'stylesheet',
  Image: 'image',
  Media: 'media',
  Font: 'font',
  Script: 'script',
  XHR: 'xhr',
  Fetch: 'xhr',
  EventSource: 'xhr',
  WebSocket: 'webSocket',
  Ping: 'ping',
  CSPViolationReport: 'cspReport',
};

export interface DocumentRequest {
  url: string;
  frameId: string;
  redirected: boolean;
}

export interface NetworkOwner {
  session: Session;
  mainFrameId: string;
  details: Pick<RequestDetails, 'webContents' | 'webContentsId'>;
  frame(id: string): unknown;
  mayLoad(request: DocumentRequest): boolean;
}

/**
 * 'bytes=100-' becomes 'bytes=100-2097251': both ends count, hence the -1. A range with an end, a
 * suffix such as 'bytes=-500' or a list of ranges stays as it is.
 */
export function capRange(range: string): string {
  const open = /^bytes=(\d+)-$/.exec(range.trim());
  return open ? `bytes=${open[1]}-${Number(open[1]) + OPEN_RANGE - 1}` : range;
}

/**
 * Turns the protocol's request into a standard one for session.answer(). The body arrives as
 * base64 pieces, which are joined as bytes, since a character may be split between two. GET and
 * HEAD must have no body, or the Request constructor throws.
 */
function requestFrom(url: string, { method, headers, postDataEntries, postData }: Params): Request {
  const sent = new Headers(headers as Record<string, string>);
  const range = sent.get('range');
  if (range) sent.set('range', capRange(range));
  const entries = (postDataEntries as { bytes?: string }[] | undefined)?.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'));
  const body = entries ? Buffer.concat(entries) : postData;
  return new Request(url, { method, headers: sent, body: method === 'GET' || method === 'HEAD' ? undefined : body });
}

/**
 * The protocol takes a response in one message, so the body is read to its end first and sent as
 * base64. An empty status text is left out.
 */
async function fulfil(target: Target, requestId: string, response: Response) {
  const body = Buffer.from(await response.arrayBuffer());
  const responseHeaders = [...response.headers].map(([name, value]) => ({ name, value: headerToStandIn(value) }));
  target.post('Fetch.fulfillRequest', {
    requestId,
    responseCode: response.status,
    responseHeaders,
    body: body.toString('base64'),
    ...(response.statusText && { responsePhrase: response.statusText }),
  });
}

/**
 * A paused request waits until it is failed, fulfilled or continued, so every path through
 * decide() must end in exactly one of these.
 */
export function interceptRequests(target: Target, owner: NetworkOwner): void {
  const { session } = owner;
  const fail = (requestId: string, errorReason: string) => target.post('Fetch.failRequest', { requestId, errorReason });

  const enable = () => {
    const hooked = Object.values(session.hooks).some(Boolean);
    const patterns = hooked
      ? [{ urlPattern: '*' }]
      : [{ urlPattern: '*', resourceType: 'Document' }, ...standInHosts().map((host) => ({ urlPattern: `https://${host}/*` }))];
    target.post('Fetch.enable', { patterns });
  };
  enable();
  session.on('-rules', enable);
  // The session can outlive the target; without this, it would go on calling `enable` for a closed
  // one.
  target.onClosed(() => session.off('-rules', enable));

  async function decide({ requestId, request, frameId, resourceType, redirectedRequestId }: Params) {
    const url = fromStandIn(request.url + (request.urlFragment ?? ''));
    const main = frameId === owner.mainFrameId;
    // Asked before any hook runs, so a refused document never reaches them. The address has its
    // fragment here, unlike `details.url` below.
    if (resourceType === 'Document' && !owner.mayLoad({ url, frameId, redirected: Boolean(redirectedRequestId) })) return fail(requestId, 'Aborted');

    const details: RequestDetails = {
      ...owner.details,
      id: nextRequestId(),
      url: fromStandIn(request.url),
      method: request.method,
      resourceType: resourceType === 'Document' ? (main ? 'mainFrame' : 'subFrame') : (RESOURCE_TYPES[resourceType] ?? 'other'),
      frame: owner.frame(frameId),
      referrer: fromStandIn(request.headers.Referer ?? ''),
      timestamp: Date.now(),
      requestHeaders: { ...request.headers },
    };
    // The order matters: a cancelled or redirected request must not reach 'beforeSendHeaders'.
    const before = await session.ask('beforeRequest', details);
    if (before.cancel) return fail(requestId, 'BlockedByClient');
    if (before.redirectURL) {
      const responseHeaders = [{ name: 'Location', value: toStandIn(before.redirectURL) }];
      // Status 307 makes the browser repeat the request at the new address with the same method
      // and body.
      return target.post('Fetch.fulfillRequest', { requestId, responseCode: 307, responseHeaders });
    }
    const { cancel, requestHeaders } = await session.ask('beforeSendHeaders', details);
    if (cancel) return fail(requestId, 'BlockedByClient');

    if (isCustom(details.url)) {
      const response = await session.answer(requestFrom(details.url, { ...request, headers: requestHeaders ?? request.headers }));
      // No response from the session means that nothing answers at this address, which the page
      // sees as an unresolved name.
      return response ? await fulfil(target, requestId, response) : fail(requestId, 'NameNotResolved');
    }
    if (session.partition && /^https?:/.test(details.url)) session.gate().pass(details.url);
    // Without headers from the hook this stays undefined and the browser sends its own. Values
    // become strings because the protocol accepts nothing else.
    const headers = requestHeaders && Object.entries(requestHeaders).map(([name, value]) => ({ name, value: String(value) }));
    target.post('Fetch.continueRequest', { requestId, headers });
  }

  target.on('Fetch.requestPaused', (event) => {
    // A hook or scheme handler that throws ends up here; without the failure sent below, the
    // request would stay paused.
    decide(event).catch((error) => {
      console.error(`[desktop] ${fromStandIn(event.request.url)} could not be answered:`, error);
      fail(event.requestId, 'Failed');
    });
  });
}
