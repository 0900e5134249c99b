/** What lies on the stand-in GitHub: one repository of a small boat-tour company. */

const user = (login: string) => ({ login, id: login.length, type: 'User' });
/**
 * The id is the length of the login, so this one is 10 and the next 11. Another login of either
 * length would share an id with one of them.
 */
const SAM = user('sam-rivera');
const NOOR = user('noor-haddad');

/**
 * Tokens are issued in this login's name, and `/user` answers with the same object.
 */
export const OWNER = SAM;

const REPOSITORY = {
  id: 1,
  name: 'tide-tables',
  full_name: 'sam-rivera/tide-tables',
  description: 'Tide tables for the pier',
  private: true,
  archived: false,
  language: 'JavaScript',
  default_branch: 'main',
  pushed_at: '2026-03-02T16:20:00Z',
  owner: SAM,
};

/**
 * Folders exist only through the slashes in these keys: 'data/2026.csv' is what makes a folder
 * `data`, so an empty folder cannot be expressed.
 */
const FILES: Record<string, string> = {
  'README.md': '# Tide tables\n\nPrints the tides for the pier, one page a month.\n\n    node print.js 2026-05\n',
  'print.js': "import { tides } from './tides.js';\n\nfor (const { time, height } of tides(process.argv[2])) console.log(time, height);\n",
  'tides.js': 'export function* tides(month) {\n  // High water comes about 50 minutes later each day.\n}\n',
  'data/2026.csv': 'date,high,low\n2026-05-01,10:40,16:55\n2026-05-02,11:30,17:45\n',
};

const PAGE = 'https://github.com/sam-rivera/tide-tables';
/**
 * `more` is spread last, so it replaces any default above it. The number also serves as the id and
 * forms the link.
 */
const issue = (number: number, title: string, body: string, more: object = {}) => ({
  id: number,
  number,
  title,
  body,
  state: 'open',
  user: NOOR,
  labels: [],
  assignees: [],
  milestone: null,
  comments: 0,
  created_at: '2026-02-20T09:00:00Z',
  updated_at: '2026-03-01T09:00:00Z',
  closed_at: null,
  html_url: `${PAGE}/issues/${number}`,
  repository_url: 'sam-rivera/tide-tables',
  ...more,
});

/**
 * Issues and the pull request share one run of numbers, so 5 is left to `PULL`. The `comments: 1`
 * of issue 7 is written by hand and has to agree with `COMMENTS`.
 */
const ISSUES = [
  issue(7, 'Low water is an hour off after the clocks change', 'On 29 March the table still shows winter time.', { labels: [{ name: 'bug' }], comments: 1 }),
  issue(6, 'Print two months on one page', 'The pier office has a frame for A3.', { labels: [{ name: 'wish' }] }),
  issue(4, 'Say which harbour the heights are measured from', 'Visitors ask.', { assignees: [SAM] }),
  issue(2, 'Dates in the American order', 'Should be day first.', { state: 'closed', closed_at: '2026-02-25T09:00:00Z' }),
];

const COMMENTS = [{ id: 1, user: SAM, body: 'tides.js adds 50 minutes to local time. It should count in UTC.', created_at: '2026-02-27T10:00:00Z', issue: 7 }];

/**
 * The link must follow the spread, or it would stay `/issues/5`. The three counts at the end
 * repeat by hand what `CHANGED` holds.
 */
const PULL = {
  ...issue(5, 'Read the tides from the harbour office', 'Replaces the rule of thumb by the official file.', { user: SAM }),
  html_url: `${PAGE}/pull/5`,
  draft: false,
  merged: false,
  merged_at: null,
  mergeable: true,
  head: { label: 'sam-rivera:official', ref: 'official' },
  base: { label: 'sam-rivera:main', ref: 'main' },
  changed_files: 1,
  additions: 2,
  deletions: 1,
};
const CHANGED = [
  {
    filename: 'tides.js',
    status: 'modified',
    additions: 2,
    deletions: 1,
    patch: '@@ -1,3 +1,4 @@\n-  // High water\n+  // From data/2026.csv\n+  yield* read(month);',
  },
];

const encoded = (text: string) => Buffer.from(text).toString('base64');
/**
 * The path must be a key of `FILES`; for another one, reading `length` would throw, so `contents`
 * checks first. The size equals the number of bytes because the texts are plain ASCII.
 */
const file = (path: string) => ({
  type: 'file',
  name: path.split('/').at(-1),
  path,
  sha: path,
  size: FILES[path]!.length,
  encoding: 'base64',
  content: encoded(FILES[path]!),
});

/** A folder's entries, a file, or undefined. */
function contents(path: string): unknown {
  // `hasOwn` keeps inherited names such as 'constructor' from passing as files.
  if (Object.hasOwn(FILES, path)) return file(path);
  // An empty path is the root and takes in everything. The added slash keeps 'dat' from matching
  // 'data/2026.csv'.
  const inside = Object.keys(FILES).filter((name) => !path || name.startsWith(`${path}/`));
  // Cuts the folder off and keeps the next segment: from the root 'data/2026.csv' gives 'data',
  // from `data` it gives '2026.csv'. The set makes several files below one subfolder count as a
  // single entry.
  const names = new Set(inside.map((name) => name.slice(path ? path.length + 1 : 0).split('/')[0]!));
  const entries = [...names].map((name) => {
    const full = path ? `${path}/${name}` : name;
    return Object.hasOwn(FILES, full) ? file(full) : { type: 'dir', name, path: full, sha: full, size: 0 };
  });
  // No entries means no such folder, and `undefined` becomes a 404 in `api`.
  return entries.length ? entries : undefined;
}

/**
 * Without a state only open rows pass, so issue 2 appears just for 'closed' or 'all'.
 */
const withState = <T extends { state: string }>(rows: T[], state: string | null): T[] =>
  rows.filter((row) => state === 'all' || row.state === (state ?? 'open'));

function search(what: string, query: string): unknown {
  // Anything with a colon is a qualifier and is not searched for as text. A query without plain
  // words leaves an empty list, which every row satisfies.
  const words = query.split(/\s+/).filter((word) => word && !word.includes(':'));
  const has = (text: string) => words.every((word) => text.toLowerCase().includes(word.toLowerCase()));
  // Without an `is:` both kinds are wanted: 'harbour' finds issue 4 and pull request 5, while
  // 'harbour is:issue' finds issue 4 alone.
  const wanted = (kind: string) => !/\bis:/.test(query) || new RegExp(`\\bis:${kind}\\b`).test(query);
  // The lists are functions so that only the one asked for is worked out.
  const items = {
    repositories: () => [REPOSITORY].filter((row) => has(`${row.full_name} ${row.description}`)),
    code: () => Object.entries(FILES).flatMap(([path, text]) => (has(`${path} ${text}`) ? [{ path, name: path, repository: REPOSITORY }] : [])),
    issues: () => [...(wanted('issue') ? ISSUES : []), ...(wanted('pull-request') ? [PULL] : [])].filter((row) => has(`${row.title} ${row.body}`)),
  }[what as 'issues']?.();
  return items && { total_count: items.length, incomplete_results: false, items };
}

/** The API's answer to a GET, or undefined for what isn't there. */
export function readApi(path: string, query: URLSearchParams): unknown {
  if (path === '/user') return SAM;
  if (path === '/user/repos') return [REPOSITORY];
  if (path.startsWith('/search/')) return search(path.slice('/search/'.length), query.get('q') ?? '');
  // The group is undefined for the repository itself, and a longer name such as 'tide-tables-old'
  // does not match.
  const inside = /^\/repos\/sam-rivera\/tide-tables(?:\/(.*))?$/.exec(path);
  if (!inside) return undefined;
  // 'issues/7/comments' gives 'issues', '7' and 'comments'.
  const [what = '', id, part] = (inside[1] ?? '').split('/');
  if (!what) return REPOSITORY;
  // Takes the whole rest and not `id`, since a file's path may hold slashes itself. A bare
  // 'contents' leaves the empty path, which is the root.
  if (what === 'contents') return contents(inside[1]!.slice('contents/'.length).replace(/\/$/, ''));
  if (what === 'issues' && !id) {
    const labels = query.get('labels')?.split(',') ?? [];
    // As on GitHub, the list of issues includes pull requests, told apart by their `pull_request`
    // field.
    const rows = withState([...ISSUES, { ...PULL, pull_request: {} }], query.get('state'));
    // A row needs all the labels asked for: 'bug' gives issue 7, 'bug,wish' gives nothing.
    return rows.filter((row) => labels.every((label) => (row.labels as { name: string }[]).some(({ name }) => name === label)));
  }
  // Comments of an unknown issue are an empty list, whereas an unknown issue itself is undefined
  // and so a 404.
  if (what === 'issues') return part === 'comments' ? COMMENTS.filter((row) => row.issue === Number(id)) : ISSUES.find((row) => row.number === Number(id));
  if (what !== 'pulls') return undefined;
  if (!id) return withState([PULL], query.get('state'));
  if (Number(id) !== PULL.number) return undefined;
  return part === 'files' ? CHANGED : part === 'reviews' ? [] : PULL;
}
