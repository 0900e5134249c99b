/** What the person's browser shows when it comes back from a sign-in. */

import type { ServerResponse } from 'node:http';
import { escapeUTF8 } from 'entities';

/**
 * `status` is both the HTTP status and the choice of look: `showNotice` draws the tick for 200 and
 * the warning mark for anything else.
 */
interface Notice {
  status: number;
  title: string;
  text: string;
}

/**
 * The sign-in tests search the page for `expired` here and for `could not be verified` in the next
 * notice, so those words can't change here alone.
 */
export const EXPIRED: Notice = {
  status: 400,
  title: 'This sign-in link has expired',
  text: 'Go back to Agent Vantle and choose Connect again. You can close this tab.',
};
export const UNVERIFIED: Notice = {
  status: 400,
  title: 'Sign-in could not be verified',
  text: 'The answer did not come from the expected service, so nothing was connected. Go back to Agent Vantle and try again.',
};
export const CANCELLED: Notice = {
  status: 400,
  title: 'Connection cancelled',
  text: 'Nothing was connected. You can close this tab and try again from Agent Vantle whenever you like.',
};
/**
 * An empty label gives the title 'You are connected' instead of one that begins with a blank. The
 * label is still plain text here; `showNotice` escapes it.
 */
export const connected = (label: string): Notice => ({
  status: 200,
  title: label ? `${label} is connected` : 'You are connected',
  text: 'Switch back to Agent Vantle: it finishes setting up on its own. You can close this tab.',
});

/**
 * Placed inside the page because the page's policy admits inline styles and loads nothing from
 * elsewhere. Colours are named once as variables, so the dark scheme only replaces their values.
 * Inter shows only where the computer has it.
 */
const STYLE = `
:root { color-scheme: light dark; --page: #fbfaf7; --card: #fff; --text: #22201c; --muted: #57534a; --line: #e7e3da; --good: #2b6b5c; --good-wash: #e4efeb; --warning: #8f5b00; --warning-wash: #f7ecd8; }
@media (prefers-color-scheme: dark) { :root { --page: #171614; --card: #201f1c; --text: #ece9e2; --muted: #aba598; --line: #2e2c28; --good: #7fc4af; --good-wash: #1e2f2a; --warning: #e0ae5a; --warning-wash: #33291a; } }
* { box-sizing: border-box; margin: 0; }
body { min-height: 100vh; display: grid; place-items: center; padding: 24px; background: var(--page); color: var(--text); font: 16px/1.5 Inter, system-ui, sans-serif; }
main { width: min(440px, 100%); padding: 40px 32px 24px; text-align: center; background: var(--card); border: 1px solid var(--line); border-radius: 12px; animation: enter 140ms ease-out; }
.icon { width: 56px; height: 56px; border-radius: 50%; margin-bottom: 20px; padding: 14px; fill: none; stroke-width: 2.5; stroke-linecap: round; stroke-linejoin: round; }
.good { color: var(--good); stroke: var(--good); background: var(--good-wash); }
.warning { color: var(--warning); stroke: var(--warning); background: var(--warning-wash); }
h1 { font-size: 20px; line-height: 1.3; margin-bottom: 8px; }
p { color: var(--muted); }
footer { margin-top: 32px; padding-top: 16px; border-top: 1px solid var(--line); color: var(--muted); font-size: 13px; }
footer::before { content: ''; display: inline-block; width: 8px; height: 8px; margin-inline-end: 8px; border-radius: 2px; background: var(--good); }
@keyframes enter { from { opacity: 0; transform: translateY(8px); } }
@media (prefers-reduced-motion: reduce) { main { animation: none; } }
`;

const TICK = 'M5 13l4.5 4.5L19 7';
/**
 * The second stroke is 0.01 long; the round line caps in `.icon` turn it into the dot.
 */
const EXCLAMATION = 'M12 5v9M12 18.5v.01';

/**
 * Writes headers and page in one go, so nothing may have been sent on this response before. Title
 * and text are escaped because a title can carry a label from outside this module; icon and style
 * are built from constants.
 */
export function showNotice(response: ServerResponse, { status, title, text }: Notice): void {
  const good = status === 200;
  const icon = `<svg class="icon ${good ? 'good' : 'warning'}" viewBox="0 0 24 24" aria-hidden="true"><path d="${good ? TICK : EXCLAMATION}"/></svg>`;
  response
    .writeHead(status, {
      'Content-Type': 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
      'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'",
      'Referrer-Policy': 'no-referrer',
    })
    .end(
      `<!doctype html><html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${escapeUTF8(title)} · Agent Vantle</title><style>${STYLE}</style></head>` +
        `<body><main>${icon}<h1>${escapeUTF8(title)}</h1><p>${escapeUTF8(text)}</p><footer>Agent Vantle</footer></main></body></html>`,
    );
}

/**
 * The text goes out unescaped: `text/plain` with `nosniff` keeps a browser from reading it as
 * HTML. Headers must not have been sent yet, which callers that may fail midway check through
 * `headersSent`.
 */
export function answerPlainly(response: ServerResponse, status: number, text: string): void {
  response
    .writeHead(status, {
      'Content-Type': 'text/plain; charset=utf-8',
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
      'Content-Security-Policy': "default-src 'none'",
      // What was not read of the request must not be taken for the next one.
      ...(status === 413 && { Connection: 'close' }),
    })
    .end(text);
}
