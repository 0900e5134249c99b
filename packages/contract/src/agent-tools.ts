/**
 * Every tool of the built-in servers: one row each, with its permission. The programs of the servers, the words and the icons
 * of steps are tables over these names, so a tool that is missing in one of them fails the type check.
 */

/**
 * `allow`: never asks. `write`: asks as changes of files do in the chosen approval mode. `make`: asks like that where a file
 * would be replaced, and makes new ones unasked. `visit`: asks like that for an address, not for a file. `look`: asks for what lies
 * outside the chat's places. `send`: asks as changes do for an address that a connected app gave, and always for any other.
 * `spend`: asks unless everything is allowed.
 */
export type ToolPermission = 'allow' | 'write' | 'make' | 'visit' | 'look' | 'send' | 'spend';

export const SERVER_TOOLS = {
  tasks: {
    todo_update: 'allow',
    deliverables: 'allow',
    show_images: 'look',
    skill_propose: 'allow',
    skill_import: 'look',
    text_check: 'allow',
    evidence_record: 'allow',
  },
  web: { web_search: 'allow', web_fetch: 'allow' },
  documents: {
    document_read: 'allow',
    document_create: 'write',
    document_edit: 'write',
    spreadsheet_create: 'write',
    spreadsheet_edit: 'write',
    presentation_create: 'write',
    presentation_update: 'write',
    presentation_edit: 'write',
    archive_create: 'write',
    archive_extract: 'write',
  },
  media: {
    media_search: 'allow',
    media_pick: 'allow',
    media_quota: 'allow',
    media_generate: 'spend',
    compose_image: 'write',
    connector_upload: 'send',
  },
  github: {
    github_repositories: 'allow',
    github_read: 'allow',
    github_issues: 'allow',
    github_issue: 'allow',
    github_pull_requests: 'allow',
    github_pull_request: 'allow',
    github_search: 'allow',
  },
  browser: {
    page_check: 'visit',
    render_pdf: 'make',
    brand_analyze: 'make',
    brand_book: 'write',
    // In the person's own browser the application itself asks: for each new site, and before what can't be undone.
    browser_tabs: 'allow',
    browser_open: 'allow',
    browser_read: 'allow',
    browser_click: 'allow',
    browser_type: 'allow',
    browser_choose: 'allow',
    browser_scroll: 'allow',
    browser_wait: 'allow',
    browser_picture: 'allow',
    browser_back: 'allow',
    browser_download: 'allow',
    browser_rule: 'allow',
  },
} as const satisfies Record<string, Record<string, ToolPermission>>;

export type ToolServer = keyof typeof SERVER_TOOLS;
export type BuiltinTool = ToolOf<ToolServer>;

export type ToolOf<S extends ToolServer> = { [K in S]: keyof (typeof SERVER_TOOLS)[K] & string }[S];
export const toolsOf = <S extends ToolServer>(server: S) => Object.keys(SERVER_TOOLS[server]) as ToolOf<S>[];

/** Under this name the result of a call says which of the person's files it has written or deleted. */
export const WRITTEN_FILES = 'agent-vantle/written';
/** Under this name a call and its result tell each other what the chat has seen: versions of files by their whole paths. */
export const SEEN_FILES = 'agent-vantle/seen';

/**
 * What special work needs: the agent is told of these groups in a line each, and gets the tools themselves once a skill, a note
 * or the agent names one.
 */
export const LATER_TOOLS: Record<string, { about: string; tools: readonly BuiltinTool[] }> = {
  documents: {
    about: 'make and edit Word, PDF, Excel and CSV files; zip and unzip',
    tools: ['document_create', 'document_edit', 'spreadsheet_create', 'spreadsheet_edit', 'archive_create', 'archive_extract'],
  },
  presentations: { about: 'make and change slide decks (PowerPoint)', tools: ['presentation_create', 'presentation_update', 'presentation_edit'] },
  design: {
    about: 'look at and test a web page you made, print HTML as a designed PDF, brand colours and guidelines',
    tools: ['page_check', 'render_pdf', 'brand_analyze', 'brand_book'],
  },
  pictures: {
    about: 'find photos, generate pictures, crop and combine them with text, show the person their pictures to choose from',
    tools: ['media_search', 'media_pick', 'media_generate', 'media_quota', 'compose_image', 'show_images'],
  },
  browser: {
    about: "use websites in the person's own browser, where they are signed in",
    tools: toolsOf('browser').filter((tool) => tool.startsWith('browser_')),
  },
  texts: { about: 'measure posts, captions and scripts against their limits; record the evidence of research', tools: ['text_check', 'evidence_record'] },
  skills: { about: 'save a way of working as a skill, or bring in a skill', tools: ['skill_propose', 'skill_import'] },
  github: { about: "read the repositories, issues and pull requests of the person's GitHub account", tools: toolsOf('github') },
  uploads: { about: "send a file to the upload address that a connected app's tool gave", tools: ['connector_upload'] },
};

/** Their steps are told in general words ("Used the browser"). */
type PlainTool =
  | ToolOf<'browser' | 'github' | 'web'>
  | 'deliverables'
  | 'show_images'
  | 'skill_propose'
  | 'skill_import'
  | 'text_check'
  | 'evidence_record'
  | 'compose_image'
  | 'connector_upload';
/** Their steps have words and an icon of their own. */
export type NamedTool = Exclude<BuiltinTool, PlainTool>;

/** A built-in tool as the engine names it: `agent-vantle-tasks_todo_update`. */
export const engineToolNames = (server: ToolServer): [name: string, permission: ToolPermission][] =>
  (Object.entries(SERVER_TOOLS[server]) as [string, ToolPermission][]).map(([tool, permission]) => [`agent-vantle-${server}_${tool}`, permission]);
