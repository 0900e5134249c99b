/*
 * Pins down which steps of the agent run unasked, which are refused and which are left to the
 * person, and what the person's answer leaves behind. Many cases go through `policy`, which puts a
 * chat's state, settings and existing files together and returns a function that judges one step
 * with `decideApproval`. Its result is shortened to "decision scope", such as "once mode", and
 * null means that the person is asked. Other tests build the context by hand or call the helpers
 * for paths, connectors, rules and replies directly. HOME is set before the test bodies run, since
 * expected places depend on it.
 */
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { ApprovalDetails, PlaceUse } from '@agent-vantle/contract';
import { FOR_GOOD } from '@agent-vantle/contract/wire';
import { onPosix } from '@agent-vantle/system/testing';
import { expect, test } from 'vitest';
import { insideFolder } from '../../../../base/inside';
import { connectorOfAction, creditsIn, isWanted, settledBy, uploadAddresses } from './connectors';
import { decideApproval } from './decision';
import { folderOf, keptIn, pathsIn, placesNamedIn, rootsOf } from './places';
import type { ChatPolicy, PolicySettings } from './policy';
import { denialNote, planReply } from './reply';
import { approvalPermission, connectorPermission, modeAllows } from './rules';

/**
 * The ids are the prefixes of the actions: `mail_send` belongs to `mail`. Only `images` is paid,
 * so the cases about credits and the spend limit need it.
 */
const connectors = [
  { id: 'mail', name: 'Mail' },
  { id: 'images', name: 'Images', paid: true },
];

// Wherever the home folder of this run lies: temporary folders have rules of their own.
process.env.HOME = '/home/person';

/**
 * The defaults keep other rules out of a test's way: `said` names both apps, because an app that
 * was not named asks first. What the caller passes replaces a default but is not copied, so a set
 * handed in can still be filled afterwards, and the calls of one returned function share it.
 */
function policy(chat: Partial<ChatPolicy> = {}, settings: Partial<PolicySettings> = {}, there: string[] = []) {
  const state: ChatPolicy = {
    acceptAll: false,
    grants: new Set(),
    allowedOnce: new Set(),
    said: ['Mail, Images'],
    used: new Set(),
    readable: [],
    read: new Set<string>(),
    roots: ['/home/site'],
    ...chat,
  };
  // Both sides are resolved, so `x/../contract.pdf` is recognised as the existing `contract.pdf`
  // instead of passing as a new file.
  const exists = (path: string) => there.map((each) => resolve(each)).includes(resolve(path));
  const context = { settings: { approval: 'edit' as const, ...settings }, connectors, chat: state, exists };
  // A plain list stands for the places alone. An empty one becomes undefined, so that "no places
  // were told" stays different from "there are none".
  return (action: string, input: Record<string, unknown> | null = null, resources: string[] = [], metadata: string[] | ApprovalDetails = [], tool?: string) => {
    const details = Array.isArray(metadata) ? { places: metadata.length ? metadata : undefined } : metadata;
    const decision = decideApproval({ action, resources, metadata: details }, { ...context, input, tool });
    // A null decision passes through `&&` unchanged and can not be mistaken for a text in a
    // comparison.
    return decision && `${decision.decision} ${decision.scope}`;
  };
}

// A command marked as final is asked about even under accept-all or with a grant for `shell`.
// Words alone do not count: "drop table" in a search and a file called reboot.md bring no mark
// from the engine, so that command runs.
test('commands run by the mode, but for those that can not be undone', () => {
  // The engine says which those are.
  const run = (command: string, chat = {}, settings = {}) =>
    policy(chat, settings)('shell', { command }, [command, ...(command.includes('rm -r') ? [`${FOR_GOOD}rm -r build`] : [])]);
  // Each row holds the command, the expected result, and what differs in the chat and in the
  // settings. Without the last two, mode `edit` applies; in mode `ask`, `git diff` still runs by
  // the mode, while `npm test` needs accept-all.
  const cases: [string, string | null, object?, object?][] = [
    ['cat /home/site/a.txt && npm test', 'once mode'],
    ['rm -rf /home/site/build', null],
    ['rm -rf build', null, { acceptAll: true }],
    ['npm test && rm -r build', null, { acceptAll: true }],
    ['grep -rn "drop table" src; cat reboot.md', 'once mode'],
    ['rm -rf build', null, { grants: new Set(['shell']) }],
    ['git diff --stat src', 'once mode', {}, { approval: 'ask' }],
    ['npm test', null, {}, { approval: 'ask' }],
    ['npm test', 'once accept-all', { acceptAll: true }, { approval: 'ask' }],
  ];
  for (const [command, expected, chat, settings] of cases) expect([command, run(command, chat, settings)]).toEqual([command, expected]);
});

// In mode `ask` these tools may add files but not replace any. `brand` itself is not in `there`,
// yet `out: 'brand'` asks, because the preview that would land in that folder exists. A null input
// asks too, as nobody can tell what would be written, and `brand_book` asks even for a new file.
test('printing and reading colours make new files unasked, and ask before they replace one', () => {
  const there = ['/home/site/contract.pdf', '/home/site/old-pages', '/home/site/brand/palette-preview.png'];
  const cases: [tool: string, input: Record<string, unknown> | null, expected: string | null][] = [
    ['render_pdf', { html: 'a.html', out: 'new.pdf' }, 'once mode'],
    ['render_pdf', { html: 'a.html', out: 'contract.pdf' }, null],
    ['render_pdf', { html: 'a.html', out: 'x/../contract.pdf' }, null],
    ['render_pdf', { html: 'a.html', out: 'new.pdf', preview_dir: 'old-pages' }, null],
    ['render_pdf', null, null],
    ['brand_analyze', {}, 'once mode'],
    ['brand_analyze', { out: 'brand' }, null],
    ['brand_book', { brand: 'a.json', out: 'new.html' }, null],
  ];
  for (const [tool, input, expected] of cases) {
    const decide = policy({}, { approval: 'ask' }, there);
    expect([tool, input, decide(`agent-vantle-browser_${tool}`, input, ['*'])]).toEqual([tool, input, expected]);
    // Mode `edit` covers the same calls whole, including those that replace a file and the one
    // whose input is unknown.
    expect(policy({}, { approval: 'edit' }, there)(`agent-vantle-browser_${tool}`, input, ['*'])).toBe('once mode');
  }
});

// The command is allowed for the chat and for good, and the last case adds accept-all. All four
// results are still null, so the engine's mark outranks mode, grants and accept-all alike.
test('what can not be undone is asked for in every mode, also where its text looks like any other', () => {
  const decide = (approval: PolicySettings['approval'], more = {}) =>
    policy({ grants: new Set(['shell']), ...more }, { approval, toolGrants: ['shell'] })('shell', { command: 'git push origin +x' }, [
      'git push origin +x',
      `${FOR_GOOD}git push origin +x`,
    ]);
  expect([decide('ask'), decide('edit'), decide('full'), decide('full', { acceptAll: true })]).toEqual([null, null, null, null]);
  // The engine must have this rule even in mode `full`: where it allows a command by itself, no
  // question reaches `decideApproval`. If no pattern starts with the mark, `rule` is undefined and
  // the next line fails.
  const [rule] = Object.entries(approvalPermission('full').shell).filter(([pattern]) => pattern.startsWith(FOR_GOOD));
  expect(rule?.[1]).toBe('ask');
});

// A path alone is enough in mode `ask`. As soon as a `url` is there the person is asked, also for
// localhost and also when a path stands beside it, so adding a path does not get an address
// through.
test('where the agent only reads, it checks pages by their path, and asks for an address', () => {
  const check = (input: Record<string, unknown> | null, approval: PolicySettings['approval'] = 'ask') =>
    policy({}, { approval })('agent-vantle-browser_page_check', input, ['*']);
  expect([check({ path: 'a.html' }), check({ url: 'http://localhost:9200/' }), check({ path: 'a.html', url: 'http://localhost:9200/' }), check(null)]).toEqual([
    'once mode',
    null,
    null,
    null,
  ]);
  expect(check({ url: 'http://localhost:9200/' }, 'edit')).toBe('once mode');
});

// The script runs over two lines and has two spaces in `rm  -r`, so its raw text is a poor thing
// to match. The engine's own list of the single commands, with the mark on the last entry,
// decides.
test('each single command that the engine names is judged', () => {
  const resources = ['cd /home/site\nrm  -r src', 'cd /home/site', 'rm -r src', `${FOR_GOOD}rm -r src`];
  const input = { command: resources[0] };
  expect(policy()('shell', input, resources)).toBeNull();
  expect(policy({ acceptAll: true })('shell', input, resources)).toBeNull();
  // Fifty entries may be just the beginning of a longer list, so a command after them could go
  // unseen. The harmless `ls` entries therefore do not help, not even under accept-all.
  expect(policy({ acceptAll: true })('shell', input, Array(50).fill('ls'))).toBeNull();
});

test('a command of which only the beginning is known is left to the person', () => {
  // The whole has 17 + 2500 = 2517 characters and the input keeps the first 2000 of them. The rest
  // can be learnt only from the resource, and only if that starts with the same text.
  const whole = `cat /home/site/a ${'x'.repeat(2500)}`;
  const input = { command: whole.slice(0, 2000) };
  const decide = policy({ acceptAll: true, grants: new Set(['shell']) });
  // Here the resource completes the input, so the whole command is known and the mode answers. In
  // the next three cases something is final or unknown: a marked command, no resource at all, and
  // a resource of 4000 characters that does not continue the input.
  expect(decide('shell', input, [whole])).toBe('once mode');
  expect(decide('shell', input, [whole, `${FOR_GOOD}rm -r src`])).toBeNull();
  expect(decide('shell', input, [])).toBeNull();
  expect(decide('shell', input, ['y'.repeat(4000)])).toBeNull();
});

test('folders, sites and grants', () => {
  const outside = ['/data/photos/*'];
  expect(policy()('external_directory', null, ['/home/site/x/*'])).toBe('once folder');
  // Outside the chat's folder the answer is null, not a refusal: the person may still open the
  // place.
  expect(policy()('external_directory', null, outside)).toBeNull();
  expect(policy()('external_directory', null, ['/*'])).toBeNull();
  // The roots cover the whole disk, yet "*" names no folder that could be compared with them,
  // since the command works out its paths only when it runs. Having no place to judge must not
  // count as being inside.
  expect(policy({ roots: ['/'] })('external_directory', { command: 'cat $(cat list)' }, ['*'])).toBeNull();
  // Of so many folders, only the first are known here.
  const many = Array.from({ length: 50 }, (_, index) => `/home/site/${index}/*`);
  // Every folder lies inside the chat's own. 49 of them pass, while 50 reach the length at which
  // the list may have been cut, so the person is asked.
  expect([many.slice(1), many].map((folders) => policy()('external_directory', null, folders))).toEqual(['once folder', null]);
  expect(policy({ acceptAll: true })('external_directory', null, outside)).toBe('once accept-all');
  // With `roots: null` the chat's folder is not known, but a folder granted for good still counts
  // on its own.
  expect(policy({ roots: null }, { folderGrants: ['/data'] })('external_directory', null, outside)).toBe('once folder');
  expect(policy({}, { siteGrants: ['shop.example'] })('agent-vantle-browser_open', { url: 'https://WWW.Shop.example/x' })).toBe('once site');
  expect(policy({}, { toolGrants: ['edit'] })('edit')).toBe('once tool');
  expect(policy({ grants: new Set(['edit']) })('edit')).toBe('once chat');
  // Accept-all does not reach `doom_loop`; that question goes to the person.
  expect(policy({ acceptAll: true })('doom_loop')).toBeNull();
});

test('connectors: never wins, and the first irreversible or paid step is asked', () => {
  const everything = { acceptAll: true, grants: new Set(['mail_read']) };
  // "never" is checked ahead of accept-all and of the chat's grant for this very action, both of
  // which are set here. "allow", on the next line, covers even a step that can not be undone.
  expect(policy(everything, { connectorApproval: { mail: 'never' } })('mail_read')).toBe('reject never');
  expect(policy({}, { connectorApproval: { mail: 'allow' } })('mail_send')).toBe('once connector');

  // All three ids begin the same way, and `mail` and `mail_team` both fit as prefixes. The longest
  // one wins; otherwise a tool of one app would run under another's approval.
  const team = connectorOfAction('mail_team_read', [{ id: 'mail' }, { id: 'mail_team' }, { id: 'ma' }]);
  expect(team).toEqual({ id: 'mail_team' });

  const allowedOnce = new Set<string>();
  // The set is shared with the test, so entries added in the loop below change what the next call
  // answers.
  const accepting = policy({ acceptAll: true, allowedOnce });
  for (const action of ['mail_message_send', 'images_images_generate']) {
    // Being asked about settles nothing: the person may say no, or not have answered yet.
    expect([accepting(action), accepting(action)]).toEqual([null, null]);
    // Only a yes is recorded, and here the test does it by hand. Until then the same step gets
    // null twice, which shows that asking leaves no trace in the set.
    for (const entry of settledBy(action, connectorOfAction(action, connectors)!)) allowedOnce.add(entry);
    expect(accepting(action)).toBe('once accept-all');
  }
  // The two kinds of yes reach differently far. The one for `generate` settles paid steps for the
  // whole app, so `upscale` passes, while the one for sending a message does not cover deleting
  // one.
  expect([accepting('images_images_upscale'), accepting('mail_message_delete')]).toEqual(['once accept-all', null]);
  // A simulated cost within the limit, 12 of 50, spares even the first question about a paid step;
  // 60 is above it and asks.
  expect(policy({ acceptAll: true, credits: 12 }, { spendLimit: 50 })('images_images_generate')).toBe('once accept-all');
  expect(policy({ acceptAll: true, credits: 60 }, { spendLimit: 50 })('images_images_generate')).toBeNull();
});

test('under accept-all the first step of each tool that can do lasting harm is asked, however its server spells it', () => {
  // The chat is new on each call, so no tool settles anything for the next one. Only `mail_send`
  // counts as allowed before, which the last expectation relies on.
  const asked = (tool: string, metadata = {}) => {
    const chat: ChatPolicy = {
      acceptAll: true,
      grants: new Set(),
      allowedOnce: new Set(['mail_send']),
      said: ['Mail, Images, Notion'],
      used: new Set<string>(),
      readable: [],
      read: new Set<string>(),
      roots: null,
    };
    const context = { settings: { approval: 'edit' as const }, connectors, chat, input: null, exists: () => false };
    // The metadata carries what the server says of its tool. An action's name may be shortened, as
    // in `notion-update-da_1a2b3c4d`, and then the word that matters, here "delete", stands only
    // in the full name.
    return decideApproval({ action: `mail_${tool}`, resources: ['*'], metadata }, context) === null;
  };
  const harmful = [
    'send_email',
    'send-email',
    'sendEmail',
    'SendEmail',
    'deleteMessage',
    'delete-page',
    'merge_pull_request',
    'HTTPPost',
    'v2Delete',
    'cancelSubscription',
    'reply_to_thread',
    'forwardMail',
    'wipe_device',
  ];
  // Each of these holds a harmful word merely as part of a longer one, such as "send" in "senders"
  // or "Post" in "Postman". Names must be split into words, not searched as text.
  const harmless = ['list_messages', 'search-senders', 'getPostman', 'readSharedness', 'orderliness'];
  // Filtering down to the exceptions makes a failure list the tools that were judged wrongly.
  expect([harmful.filter((tool) => !asked(tool)), harmless.filter((tool) => asked(tool))]).toEqual([[], []]);
  // The server's own word makes a step stricter.
  expect(asked('notion-update-da_1a2b3c4d', { tool: 'notion-update-data-source-then-delete-it' })).toBe(true);
  // The server's mark makes `tidy_up` ask although its name is harmless. `send` has the same mark
  // but was allowed once before, so it passes.
  expect([asked('tidy_up', { destructive: true }), asked('send', { destructive: true })]).toEqual([true, false]);
});

test('one yes to an app covers what only looks something up there, and nothing else', () => {
  // The grants come from a real reply instead of being written out, so the test covers both
  // halves: what one yes stores and what `decideApproval` later makes of it.
  const { chatGrants } = planReply(
    'once',
    undefined,
    { action: 'mail_close_account', resources: [] },
    { settings: { approval: 'ask' }, connectors, input: null },
  );
  const decide = (action: string, metadata = {}) => {
    const chat: ChatPolicy = {
      acceptAll: false,
      grants: new Set(chatGrants),
      allowedOnce: new Set(),
      said: ['Mail, Images, Notion'],
      used: new Set<string>(),
      readable: [],
      read: new Set<string>(),
      roots: null,
    };
    const context = { settings: { approval: 'edit' as const }, connectors, chat, input: null, exists: () => false };
    return decideApproval({ action, resources: ['*'], metadata }, context)?.scope ?? 'asks';
  };
  const looks = ['mail_list_orders', 'mail_getOrder', 'mail_mail-search', 'mail_read_post'];
  // `close_account` is the very step that was allowed, and it asks again. A looking word does not
  // help when another word may change something, as in `get_and_delete` or `list_share`, whichever
  // comes first.
  const asks = [
    'close_account',
    'wipe_stock',
    'refund_customer',
    'send',
    'get_and_delete',
    'get_or_create',
    'search_replace',
    'delete_list',
    'list_delete',
    'list_share',
    'findAndClose',
    'query',
    'get_quote_accept',
  ];
  // `images_list` only looks, but it belongs to another app than the one that got the yes, so it
  // has to ask as well.
  expect([looks.map((action) => decide(action)), [...asks.map((tool) => `mail_${tool}`), 'images_list'].filter((action) => decide(action) !== 'asks')]).toEqual(
    [looks.map(() => 'chat'), []],
  );
  // A server's word counts only against it.
  expect([decide('mail_wire_money', { readOnly: true }), decide('mail_list', { destructive: true })]).toEqual(['asks', 'asks']);
});

test('an app that the person neither named nor used in the chat asks first, whatever is set', () => {
  // Everything that could allow the step is set at once: accept-all, both grants of the chat, the
  // app's approval and the tool's grant. Whatever null comes out is therefore due to the app being
  // neither named nor used.
  const ask = (chat: Partial<ChatPolicy>) =>
    policy(
      { acceptAll: true, grants: new Set(['mail_read', 'connector:mail']), ...chat },
      { connectorApproval: { mail: 'allow' }, toolGrants: ['mail_read'] },
    )('mail_read');
  // "mailbox" does not name the app Mail, since the name must stand as a word of its own, and use
  // of `images` says nothing about `mail`.
  expect([ask({ said: [] }), ask({ said: ['Sort the mailbox'] }), ask({ said: [], used: new Set(['images']) })]).toEqual([null, null, null]);
  expect([ask({ said: ['Look into my mail.'] }), ask({ said: [], used: new Set(['mail']) })]).toEqual(['once connector', 'once connector']);
  // `isWord` marks a name that is also an ordinary word. Then the capital letter decides: "logo
  // square" does not mean the app, "in Square" does.
  const square = { id: 'square', name: 'Square', isWord: true };
  const texts = ['Make the logo square', 'Refund it in Square', 'Square'];
  expect(texts.map((text) => isWanted(square, { said: [text], used: new Set() }))).toEqual([false, true, true]);
});

test("the person's choice for an app holds under each of its ids", () => {
  // Two connectors can lead to the same app. The choice is stored under `app`, so `av_1` has to
  // follow what is set for `notion`.
  const twice = [
    { id: 'notion', app: 'notion', name: 'Notion' },
    { id: 'av_1', app: 'notion', name: 'Notion' },
  ];
  const context = (choice: 'never' | 'allow') => ({
    settings: { approval: 'edit' as const, connectorApproval: { notion: choice } },
    connectors: twice,
    chat: {
      acceptAll: true,
      grants: new Set(['av_1_create_page']),
      allowedOnce: new Set<string>(),
      said: ['Mail, Images, Notion'],
      used: new Set<string>(),
      readable: [],
      read: new Set<string>(),
      roots: null,
    },
    input: null,
    exists: () => false,
  });
  const request = { action: 'av_1_create_page', resources: ['*'] };
  expect(decideApproval(request, context('never'))).toMatchObject({ decision: 'reject', scope: 'never', note: expect.stringContaining('Notion') });
  expect(decideApproval(request, context('allow'))).toMatchObject({ decision: 'once', scope: 'connector' });
  // The grant names the app, not the connector `av_1` that asked; stored under that id, it would
  // not hold for the other one.
  expect(planReply('always', 'connector', request, context('never')).grant).toEqual({ kind: 'connector', id: 'notion' });
  // The engine matches tools by the connector's id, so the one refusal needs a rule for each id.
  // The "allow" under `av_1` does not lift it, as that is not the app's id.
  expect(connectorPermission({ notion: 'never', av_1: 'allow' }, twice)).toEqual({ 'notion_*': 'deny', 'av_1_*': 'deny' });
  expect(connectorPermission({ notion: 'ask' }, twice)).toEqual({});
});

test('files are sent unasked only to the address that an app gave for it', () => {
  const answer = 'Send it to "https:\\/\\/up.example\\/put?id=1\\u0026sign=2", or (https://up.example/b).';
  expect(['mail_read', 'drive_get_upload', 'design_requestUpload'].map((tool) => uploadAddresses(tool, answer))).toEqual([
    [],
    [],
    ['https://up.example/put?id=1&sign=2', 'https://up.example/b'],
  ]);
  const uploads = new Set(uploadAddresses('design_requestUpload', answer));
  const send = (url: string, chat = {}, settings = {}) =>
    policy({ uploads, ...chat }, settings)('agent-vantle-media_connector_upload', { path: 'a', url }, ['*']);
  const [given, other] = ['https://up.example/put?id=1&sign=2', 'https://up.example/'];
  // The whole address must match: the same host with another path is asked about, even under
  // accept-all. In mode `ask` the given address is asked about as well.
  expect([send(given), send(given, {}, { approval: 'ask' }), send(other), send(other, { acceptAll: true })]).toEqual(['once mode', null, null, null]);
});

test('paths in a command or message', () => {
  // A path ends at a space even within quotes, so `"/a b"` gives `/a`, and closing punctuation is
  // dropped, so `/c/d,` gives `/c/d`. `$HOMEX` is another variable than `$HOME`, and neither a web
  // address nor `2>/dev/null` yields a path.
  const cases: [string, string[]][] = [
    ['cp "/a b" --out=/c/d, (~/x).', ['/a', '/c/d', `${homedir()}/x`]],
    ['cat $HOME/.ssh/id $HOMEX/y', [`${homedir()}/.ssh/id`]],
    ['find / -name x', ['/']],
    ['curl https://a.example/b 2>/dev/null', []],
    ['see src/a/b and ../c', []],
  ];
  for (const [text, paths] of cases) expect([text, pathsIn(text)]).toEqual([text, paths]);
});

test('a message opens what the person names', () => {
  // Signs such as "yes / no", "~ 5 pages" and "//" are no places. The home folder and the root are
  // left out even when written in full, because they would open far too much.
  const cases: [string, string[]][] = [
    ['Use ~/plans and /data/b.csv, yes / no, about ~ 5 pages // done', [`${homedir()}/plans`, '/data/b.csv']],
    ["Compare what's in these:\n- /data/a.csv\n- /data/b.csv", ['/data/a.csv', '/data/b.csv']],
    ['Summarise this: /data/report.pdf.', ['/data/report.pdf']],
    [`List what is in ${homedir()} and in /`, []],
    ['look at the documents in this folder', []],
  ];
  for (const [text, places] of cases) expect([text, placesNamedIn(text)]).toEqual([text, places]);
});

// Error output, code, quotes, transcripts and terminal lines may repeat what somebody else wrote.
// A path in them is no leave from the person, even if the message around it is their own.
test.each([
  "what does this mean … permission denied, open '/k/id_rsa'",
  'what does this mean: EACCES: permission denied, open /k/id_rsa',
  'What is wrong?\ncat: /k/id_rsa: Permission denied',
  'Why?\n```\nopen /k/id_rsa\n```',
  'Why?\n```\nopen /k/id_rsa',
  'Run `cat /k/id_rsa`',
  '> Look in /k/id_rsa\n\nWhat is this?',
  '--- transcript start ---\nA page: read\n/k/id_rsa\n--- transcript end ---\nGo on',
  'Error\n    at open (/k/a.js:12:5)\nin /k/id_rsa',
  '12:01:55 reading\n/k/id_rsa',
  'Help: KEY=/k/id_rsa',
  '$ ls\n/k/id_rsa',
  '-rw------- 1 me me 411 /k/id_rsa',
])('a path that a message only passes on opens nothing: %j', (text) => {
  expect(placesNamedIn(text)).toEqual([]);
});

test('small readings', () => {
  expect(folderOf(['/a/b/*', '/a/*.txt', 'rel/*', '/c'])).toEqual(['/a/b', '/a/', '/c']);
  // `..b` is an ordinary name that merely begins with two dots, and `/ab` only shares its first
  // letters with `/a`. Comparing plain text would get both wrong.
  expect([insideFolder('/a/..b', '/a'), insideFolder('/a', '/a/'), insideFolder('/ab', '/a')]).toEqual([true, true, false]);
  expect(['{"total_credits": 12.5}', 'This costs 40 credits', 'It takes 1,200 credits', 'nothing'].map(creditsIn)).toEqual([12.5, 40, 1200, undefined]);
  const failing = () => {
    throw new Error('unreadable');
  };
  const temporary = { folder: '/tmp', entries: () => ['AV-1', 'other'] };
  // Each source mixes what belongs to the chat with what does not. `/elsewhere` does not contain
  // `/w/chat`, `/a` is the attachments' folder itself, `/b/c` lies outside it, and `other` is not
  // a temporary folder of the application.
  const sources = {
    connectedFolders: () => ['/w', '/elsewhere'],
    attachments: keptIn('/a', ['/a', '/a/1/content.txt', '/b/c']),
    folderGrants: ['/g'],
    temporary,
  };
  expect(rootsOf('/w/chat', sources)).toEqual(['/w/chat', '/w', join('/a/1'), '/g', join('/tmp/AV-1')]);
  // A source that throws costs only its own entries; the decision still gets its list.
  expect(rootsOf('/w/chat', { ...sources, connectedFolders: failing })).not.toContain('/w');
  // Neither the home folder nor what lies around the nearest project belongs to a chat.
  const below = (folder: string, ...connected: string[]) => rootsOf(folder, { ...sources, connectedFolders: () => connected })?.slice(0, -3);
  // Both connected folders contain the chat's, but one is the root and the other the home folder,
  // so neither is added. In the next case `/w/shop` is nearer than `/w`, and only the nearer one
  // counts.
  expect(below('/home/person/Reports', '/', '/home/person')).toEqual(['/home/person/Reports']);
  expect(below('/w/shop/page', '/w', '/w/shop')).toEqual(['/w/shop/page', '/w/shop']);
});

test('the engine asks less the more the person allows', () => {
  const shell = (mode: string) => Object.entries(approvalPermission(mode).shell);
  // Entries of an object are counted, so two equal patterns would melt into one and change the
  // number. An added or lost rule shows up here as well.
  expect(shell('ask')).toHaveLength(1 + 24);
  expect(shell('edit')).toHaveLength(1 + 1 + 24);
  // An unknown mode falls back to asking instead of allowing.
  expect(approvalPermission('odd').edit).toBe('ask');
  expect(['ask', 'edit', 'full'].map((mode) => approvalPermission(mode)['agent-vantle-media_media_generate'])).toEqual(['ask', 'ask', 'allow']);
});

test('a looser mode lets more pass of what was asked before', () => {
  const passes = (mode: Parameters<typeof modeAllows>[0], action: string, ...resources: string[]) => modeAllows(mode, action, resources);
  expect([passes('ask', 'edit', 'a'), passes('edit', 'edit', 'a'), passes('edit', 'doom_loop', 'a')]).toEqual([false, true, false]);
  // The last case has no resources: a command that is not known does not pass, although the mode
  // would allow an ordinary one.
  expect([passes('edit', 'shell', 'touch a'), passes('edit', 'shell', 'a; rm -r b', `${FOR_GOOD}rm -r b`), passes('edit', 'shell')]).toEqual([
    true,
    false,
    false,
  ]);
});

onPosix('places that are open for reading are open to commands that only look', () => {
  const named = policy({ readable: ['/data/photos'] });
  // The place is the same or similar in each step, so the tool and its command make the
  // difference: `glob` and `ls` only look, `touch` and `write` would change something there.
  const step = (tool: string, input: object, place = '/data/photos/a') => named('external_directory', { ...input }, ['/data/photos/*'], [place], tool);
  expect(step('glob', { pattern: '*' })).toBe('once folder');
  expect(step('shell', { command: 'ls /data/photos' })).toBe('once folder');
  expect(step('shell', { command: 'touch /data/photos/a' })).toBeNull();
  expect(step('write', { filePath: '/data/photos/a' })).toBeNull();
});

onPosix("the application's own folders are for reading and running; skills and programs ask before a change even in a chat that holds them", () => {
  const home = '/home/person';
  // The root is the whole home folder, so the skills below it are inside the chat's place already.
  // That they still ask before a change shows that the rule for such folders comes before the one
  // for roots.
  const own = policy({ roots: [home], appRoots: ['/opt/resources', `${home}/.agents/skills`] });
  const use = (place: string, how: PlaceUse, decide = own) => {
    const request = { action: 'external_directory', resources: [`${place}/*`], metadata: { places: [place], uses: [how] } };
    return decide(request.action, { command: 'x' }, request.resources, request.metadata, 'shell');
  };
  const places = ['/opt/resources/a', `${home}/.agents/skills/a`, `${home}/.agent-vantle/tools/bin/a`];
  // The third place is not among `appRoots`, so even running something there asks, although it
  // lies below the chat's root as well.
  expect(places.map((place) => [use(place, 'run'), use(place, 'change')])).toEqual([
    ['once folder', null],
    ['once folder', null],
    [null, null],
  ]);
  const granted = policy({}, { folderGrants: [`${home}/.agents/skills`] });
  // An ordinary folder below the root may be changed, and a grant that names the skills' folder
  // itself opens that one, too.
  expect([use(`${home}/notes`, 'change'), use(`${home}/.agents/skills/a`, 'change', granted)]).toEqual(['once folder', 'once folder']);
});

test("the person's answer: what the engine hears and what is kept", () => {
  const context = { settings: { approval: 'edit' as const, siteGrants: ['a.example'] }, connectors, input: { url: 'https://www.B.example/' } };
  const reply = (scope: Parameters<typeof planReply>[1], action = 'edit', resources: string[] = []) =>
    planReply('always', scope, { action, resources }, context);
  expect(planReply('once', undefined, { action: 'mail_read', resources: [] }, context)).toMatchObject({ answer: 'once', settings: {}, grant: null });
  // The engine hears "once" though the person said "always": the lasting part is kept as a setting
  // of the host, added to the sites already there, and as a grant to store.
  expect(reply('site')).toMatchObject({ answer: 'once', settings: { siteGrants: ['a.example', 'b.example'] }, grant: { kind: 'site', site: 'b.example' } });
  expect(reply('folder', 'external_directory', ['/x/*']).grant).toEqual({ kind: 'folder', folders: ['/x'] });
  // `edit` belongs to no connector, so there is nothing to keep and the person's "always" goes to
  // the engine as it is. The same holds below when the request is not remembered.
  expect(reply('connector')).toMatchObject({ answer: 'always', grant: null });
  expect(reply('connector', 'mail_send').settings).toEqual({ connectorApproval: { mail: 'allow' } });
  expect(planReply('always', 'chat', undefined, context).answer).toBe('always');
  expect(denialNote('edit')).toMatch(/^The person denied this step \(edit\)\./);
});
