/** The web site's pages: small, readable, and clear about being a stand-in. */
import { ACCOUNTS, type Accounts } from './accounts';
import type { Handler } from './http';
import { PLANS } from './usage-answer';

/**
 * A class of its own rather than a plain string, so that `render` can tell finished markup from
 * text by `instanceof`. An object that merely has a `text` field fits the type but fails that
 * test, and would come out as "[object Object]".
 */
class Markup {
  constructor(readonly text: string) {}
}

/**
 * Lists may nest. Null, undefined and booleans are not part of the type, so a caller has to turn
 * them into text or an empty list first.
 */
type Value = Markup | string | number | Value[];

/**
 * The keys have to match the signs in the pattern of `render`; a sign found there but missing here
 * would print as "undefined".
 */
const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/**
 * Lists are joined without separators and finished markup passes unchanged; the rest is escaped.
 * The list test comes before `String`, which would put commas between the entries. Replacing in
 * one pass means that the ampersand of an inserted entity isn't escaped again.
 */
function render(value: Value): string {
  if (Array.isArray(value)) return value.map(render).join('');
  if (value instanceof Markup) return value.text;
  return String(value).replace(/[&<>"']/g, (sign) => ESCAPES[sign]!);
}

/** Markup whose inserted texts are escaped. */
export function html(strings: TemplateStringsArray, ...values: Value[]): Markup {
  // A template has one more literal part than it has values, so the last part is followed by
  // nothing. The result is Markup, so a template placed inside another isn't escaped twice.
  return new Markup(strings.reduce((text, part, index) => text + part + (index < values.length ? render(values[index]!) : ''), ''));
}

/**
 * Goes into the page as Markup, since escaping would spoil the quotes around font names. The dark
 * scheme swaps the colour variables alone, so a new colour needs a value in both sets.
 */
const STYLE = `
:root { color-scheme: light dark; --page: #fbfaf7; --raised: #fff; --text: #22201c; --muted: #57534a; --line: #e7e3da; --strong: #cfc9bc; --accent: #2b6b5c; --on: #fff; --wash: #e4efeb; --warn: #8f5b00; }
@media (prefers-color-scheme: dark) { :root { --page: #171614; --raised: #201f1c; --text: #ece9e2; --muted: #aba598; --line: #2e2c28; --strong: #45423b; --accent: #7fc4af; --on: #10201b; --wash: #1e2f2a; --warn: #e0ae5a; } }
* { box-sizing: border-box; }
body { margin: 0; background: var(--page); color: var(--text); font: 16px/1.5 Inter, system-ui, sans-serif; }
main { max-width: 560px; margin: 0 auto; padding: 56px 24px; }
header { color: var(--muted); font-size: 14px; margin-bottom: 24px; }
h1 { font: 500 28px/1.3 Fraunces, Georgia, serif; margin: 0 0 16px; }
p { margin: 0 0 16px; } small, .muted { color: var(--muted); font-size: 14px; }
a { color: var(--accent); }
.code { font: 600 28px/1.3 'JetBrains Mono', ui-monospace, monospace; letter-spacing: .06em; }
input.code { width: 100%; padding: 12px 16px; font-size: 20px; text-transform: uppercase; color: inherit; background: var(--raised); border: 1px solid var(--strong); border-radius: 8px; margin-top: 8px; }
input.code::placeholder { color: var(--muted); opacity: .6; }
fieldset { border: 0; padding: 0; margin: 0; } legend { padding: 0; margin-bottom: 8px; font-weight: 600; }
.choice { display: flex; gap: 12px; align-items: flex-start; padding: 12px 16px; border: 1px solid var(--line); border-radius: 8px; background: var(--raised); margin-bottom: 8px; font-size: 14px; cursor: pointer; }
.choice:has(:checked) { border-color: var(--accent); background: var(--wash); }
.choice input { accent-color: var(--accent); margin: 4px 0 0; }
summary { color: var(--muted); font-size: 14px; margin: 12px 0; cursor: pointer; } form > .muted { margin-top: 24px; }
.actions { display: flex; gap: 12px; margin-top: 24px; }
button { font: inherit; padding: 8px 20px; border-radius: 8px; border: 1px solid var(--accent); background: var(--accent); color: var(--on); cursor: pointer; }
button.quiet { background: none; color: var(--text); border-color: var(--strong); }
a.button { padding: 8px 20px; border-radius: 8px; border: 1px solid var(--accent); background: var(--accent); color: var(--on); text-decoration: none; }
a.button.quiet { background: none; color: var(--text); border-color: var(--strong); }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
.notice { border-left: 3px solid var(--warn); padding-left: 12px; }
table { width: 100%; border-collapse: collapse; font-size: 14px; } th, td { text-align: start; padding: 8px 8px 8px 0; border-bottom: 1px solid var(--line); }
`;

/**
 * The title appears twice, escaped both times, while the body has to be Markup already. The result
 * is a plain string: put into another template, it would be escaped as text.
 */
export function page(title: string, body: Markup): string {
  return html`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title}</title><style>${new Markup(STYLE)}</style></head>
<body><main><header>Agent Vantle · development service</header><h1>${title}</h1>${body}</main></body></html>`.text;
}

const dollars = (cents: number) => `$${cents / 100}`;

/**
 * The texts are fixed when the routes are built, while the page is put together afresh at each
 * request.
 */
const plain = (title: string, text: string) => () => page(title, html`<p>${text}</p>`);

/** Pages that the window opens in the browser. */
export function sitePages(accounts: Accounts): Record<string, Handler> {
  // Views run per request, so the usage on the dashboard is read from `accounts` at that moment.
  const views: Record<string, (url: URL) => string> = {
    '/dashboard': () =>
      page(
        'Accounts',
        html`<p>The test accounts of this service and what they have used this month.</p>
        <table><tr><th>Account</th><th>Plan</th><th>Used</th></tr>
        ${ACCOUNTS.map((account) => html`<tr><td>${account.email}</td><td>${account.plan.name}</td><td>${Math.round(accounts.stateOf(account).used)}%</td></tr>`)}</table>`,
      ),
    '/dashboard/billing': ({ searchParams }) =>
      page(
        searchParams.has('topup') ? 'Top up' : 'Billing',
        html`<p>Nothing can be bought from the development service. On the real site this page adds to an allowance.</p><p><a href="/pricing">See the plans</a></p>`,
      ),
    '/pricing': () =>
      page(
        'Plans',
        html`<table><tr><th>Plan</th><th>A month</th><th>Top-up</th></tr>
        ${PLANS.map((plan) => html`<tr><td>${plan.name}</td><td>${dollars(plan.priceCents)}</td><td>${dollars(plan.topUpPriceCents)}</td></tr>`)}</table>`,
      ),
    '/dashboard/support': plain('Support', 'The development service has no support desk. On the real site a person can write to support here.'),
    '/dashboard/connections': plain('Connections', 'On the real site a person links their GitHub account here.'),
    '/app/settings/connectors': plain('Connected apps', 'On the real site a person manages the apps of their account here.'),
    '/downloads': plain('Downloads', 'The development service offers no installers.'),
    '/privacy': plain('Privacy', 'This service runs on your own computer. What it is sent stays in its data folder.'),
  };
  // Turns a path such as /pricing into the key "GET /pricing" and wraps the view's text as an
  // `html` answer. Views see the request's URL and nothing else of the call.
  return Object.fromEntries(Object.entries(views).map(([path, view]) => [`GET ${path}`, (call) => ({ html: view(call.url) })]));
}
