/** What GitHub answers, as text that an agent reads: the facts a person would look for, without the hundreds of fields around them. */
import type { RestEndpointMethodTypes } from '@octokit/rest';

/**
 * Pure functions that turn GitHub's answers into short text. Lists get one line for each entry;
 * single issues, pull requests, comments and changed files get a heading with the text below. They
 * share a few helpers: dates are cut to the day, long texts are clipped with a note of what is
 * left, and facts that are absent drop out of the comma-separated lists.
 */
type Issue = RestEndpointMethodTypes['issues']['get']['response']['data'];
type Comment = RestEndpointMethodTypes['issues']['listComments']['response']['data'][number];
type PullRequest = RestEndpointMethodTypes['pulls']['get']['response']['data'];
type ChangedFile = RestEndpointMethodTypes['pulls']['listFiles']['response']['data'][number];
/**
 * Asks only for what repositoryLine prints, so that entries from the account's list and from a
 * search both fit.
 */
type Repository = Pick<Issue, never> & {
  full_name: string;
  description?: string | null;
  private: boolean;
  archived?: boolean;
  language?: string | null;
  default_branch?: string;
  pushed_at?: string | Date | null;
};

const LONGEST_TEXT = 8000;
const LONGEST_PATCH = 4000;

/**
 * The day is the one in UTC: 2024-05-01T23:30:00-02:00 becomes 2024-05-02. No time gives an empty
 * string.
 */
export const day = (time: string | Date | null | undefined): string => (time ? new Date(time).toISOString().slice(0, 10) : '');

/**
 * Line ends are unified and the text trimmed before it is measured. A text of 8,250 characters
 * gives the first 8,000 and "(250 more characters)"; the note itself comes on top of the limit.
 * Null gives an empty string.
 */
export function clipped(text: string | null | undefined, limit = LONGEST_TEXT): string {
  const words = (text ?? '').replaceAll('\r\n', '\n').trim();
  return words.length > limit ? `${words.slice(0, limit)}\n(${words.length - limit} more characters)` : words;
}

/**
 * Lets callers write `condition && text`: whatever is false, null or empty leaves no stray comma.
 */
const joined = (...parts: (string | false | null | undefined)[]) => parts.filter(Boolean).join(', ');

export const repositoryLine = (repository: Repository): string =>
  `- ${repository.full_name} (${joined(
    repository.private ? 'private' : 'public',
    repository.archived && 'archived',
    repository.language,
    repository.default_branch && `default branch ${repository.default_branch}`,
    repository.pushed_at && `last push ${day(repository.pushed_at)}`,
  )})${repository.description ? `: ${repository.description}` : ''}`;

/**
 * The fields that issues and pull requests have in common in lists, so issueLine serves both; the
 * optional ones may be absent from either.
 */
type Listed = Pick<Issue, 'number' | 'title' | 'state' | 'user' | 'created_at' | 'updated_at'> & {
  labels?: Issue['labels'];
  comments?: number;
  draft?: boolean;
};

/**
 * GitHub gives a label as a bare string or as an object whose name may be missing; nameless ones
 * are dropped.
 */
const labelsOf = ({ labels = [] }: Pick<Listed, 'labels'>) => labels.map((label) => (typeof label === 'string' ? label : label.name)).filter(Boolean);

/**
 * "draft" takes the place of the state. Boolean() turns a count of 0 into false, which joined
 * accepts and leaves out.
 */
export const issueLine = (issue: Listed): string =>
  `- #${issue.number} ${issue.title} (${joined(
    issue.draft ? 'draft' : issue.state,
    issue.user && `by ${issue.user.login}`,
    `opened ${day(issue.created_at)}`,
    `changed ${day(issue.updated_at)}`,
    Boolean(issue.comments) && `${issue.comments} ${issue.comments === 1 ? 'comment' : 'comments'}`,
    labelsOf(issue).length > 0 && `labels: ${labelsOf(issue).join(', ')}`,
  )})`;

/**
 * clipped returns an empty string for a missing body and for one of blanks alone, so both end as
 * "(no description)".
 */
export const issueText = (issue: Issue): string =>
  [
    `#${issue.number} ${issue.title}`,
    issue.html_url,
    joined(
      issue.state,
      issue.user && `by ${issue.user.login}`,
      `opened ${day(issue.created_at)}`,
      issue.closed_at && `closed ${day(issue.closed_at)}`,
      labelsOf(issue).length > 0 && `labels: ${labelsOf(issue).join(', ')}`,
      Boolean(issue.assignees?.length) && `assigned to ${issue.assignees?.map(({ login }) => login).join(', ')}`,
      issue.milestone && `milestone ${issue.milestone.title}`,
    ),
    '',
    clipped(issue.body) || '(no description)',
  ].join('\n');

export const commentText = ({ user, created_at, body }: Pick<Comment, 'user' | 'created_at' | 'body'>): string =>
  `--- ${user?.login ?? 'somebody'}, ${day(created_at)}\n${clipped(body)}`;

/**
 * Merged is tested first, because GitHub gives the state of a merged pull request as plain
 * "closed". Conflicts are named only for an explicit false: null means that GitHub has not worked
 * it out yet.
 */
export const pullRequestText = (pull: PullRequest): string =>
  [
    `#${pull.number} ${pull.title}`,
    pull.html_url,
    joined(
      pull.merged ? `merged ${day(pull.merged_at)}` : pull.draft ? 'draft' : pull.state,
      pull.user && `by ${pull.user.login}`,
      `opened ${day(pull.created_at)}`,
      `from ${pull.head.label} into ${pull.base.ref}`,
      `${pull.changed_files} files, +${pull.additions} -${pull.deletions}`,
      pull.mergeable === false && 'conflicts with its base',
    ),
    '',
    clipped(pull.body) || '(no description)',
  ].join('\n');

/**
 * GitHub sends no patch for binary files, among others, so a missing one is said in words.
 */
export const changedFileText = ({ filename, status, additions, deletions, patch }: ChangedFile): string =>
  `--- ${filename} (${status}, +${additions} -${deletions})\n${patch ? clipped(patch, LONGEST_PATCH) : '(no text to compare)'}`;
