/** Rules for what the main window's frames ask of this computer: its own previews know it by a token, and their pages get no further. */
import type { Session } from 'electron';
import type { AppPreview } from '.';

const HERE = /^(?:127\.|0\.0\.0\.0$|(?:.+\.)?localhost\.?$|\[::1?\]$|\[::ffff:7f)/;

/** Whether an address leads to this computer itself. */
export const leadsHere = (address: string) => URL.canParse(address) && HERE.test(new URL(address).hostname);

export function guardWindowRequests({ webRequest }: Pick<Session, 'webRequest'>, preview: AppPreview): void {
  webRequest.onBeforeSendHeaders({ urls: ['http://127.0.0.1:*/*'] }, ({ url, requestHeaders }, done) =>
    done({ requestHeaders: { ...requestHeaders, ...preview.headerFor(url) } }),
  );
  webRequest.onBeforeRequest(({ url, frame }, done) => done({ cancel: Boolean(frame && leadsHere(url) && !preview.mayLeadTo(frame.url, url)) }));
}
