/**
 * Every tool of the built-in servers: one row each. The server's program, its permission, what the agent is told of it and the
 * words and icons of its steps are tables over these names, so a tool without one of them fails the type check.
 */

/**
 * `allow`: never asks. `write`: asks as changes of files do in the chosen approval mode. `spend`: asks unless everything is
 * allowed. `ask`: always asks, unless the person allowed it for good.
 */
export type ToolPermission = 'allow' | 'write' | 'spend' | 'ask';

export const SERVER_TOOLS = {
  tasks: {
    todo_update: 'allow',
    deliverables: 'allow',
    show_images: 'allow',
    skill_propose: 'allow',
    skill_import: 'allow',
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
    connector_upload: 'write',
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
    page_check: 'allow',
    render_pdf: 'allow',
    brand_analyze: 'allow',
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
export type BuiltinTool = { [S in ToolServer]: keyof (typeof SERVER_TOOLS)[S] }[ToolServer];

/** A built-in tool as the engine names it: `agent-vantle-tasks_todo_update`. */
export const engineToolNames = (server: ToolServer): [name: string, permission: ToolPermission][] =>
  (Object.entries(SERVER_TOOLS[server]) as [string, ToolPermission][]).map(([tool, permission]) => [`agent-vantle-${server}_${tool}`, permission]);
