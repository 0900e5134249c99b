/** The engine's agents: who exists, what each is told, which model it runs on and what it may do. */
import { type Effect, type PermissionRule, PROVIDER_ID, type WireAgent } from '@agent-vantle/contract/wire';
import { SHELL_ALLOW } from './shell-patterns';

/**
 * The type of a prompt name is derived from this list, so a name added here becomes a permitted
 * key of `PromptSet` at once.
 */
export const PROMPT_NAMES = ['build', 'plan', 'planner', 'reviewer', 'explore', 'orchestrator', 'scout', 'builder', 'verifier', 'finisher'] as const;
export type PromptName = (typeof PROMPT_NAMES)[number];
/** `rules` is a text added to some of the team's prompts. An agent without a prompt is not built. */
export type PromptSet = Partial<Record<PromptName | 'rules', string>>;

export interface TeamOptions {
  /** The chat's default model. */
  model?: string;
  /** Ids of the models the account can use. */
  models?: string[];
  /** What happens when a helper changes a document. */
  edits?: Extract<Effect, 'allow' | 'ask'>;
  /**
   * Puts the leading agent, the scout, the finisher and the verifier on `vantle-heavy` and adds
   * `verifier-visual`. The builder is untouched, as it names no model.
   */
  workRouting?: boolean;
  /** The tools there are, by their short names; all when left out. */
  has?(tool: string): boolean;
}
export interface AgentOptions extends TeamOptions {
  team?: boolean;
}
export type AgentMap = Record<string, WireAgent>;

/**
 * `satisfies` makes the compiler refuse a name that is not a prompt name, while `as const` keeps
 * the exact literals.
 */
export const TEAM_FILES = ['orchestrator', 'scout', 'builder', 'verifier', 'finisher'] as const satisfies PromptName[];
export const TEAM_STEPS = { scout: 12, builder: 40, verifier: 15, finisher: 8 };
/**
 * Read with the chat's model as key. A model without an entry, such as `vantle-pro`, has no tier
 * above it and the verifier then runs on that model itself.
 */
export const TIER_UP: Record<string, string> = { 'vantle-flash': 'vantle-pro' };
/**
 * One object stands behind both `WORK_ROUTES` and `VERIFIER_ROUTES`; to route the two differently,
 * give each an object of its own.
 */
const EVERY_ROUTE_HEAVY = { creative: 'vantle-heavy', text: 'vantle-heavy', heavy: 'vantle-heavy', default: 'vantle-heavy' };
export const WORK_ROUTES = EVERY_ROUTE_HEAVY;
export const VERIFIER_ROUTES = EVERY_ROUTE_HEAVY;
/**
 * The values are keys of `WORK_ROUTES`, and the keys are the only roles that `roleModel` accepts.
 */
export const ROLE_WORK = { scout: 'heavy', finisher: 'heavy' } as const;
/**
 * Goes into prompt and description text only. No code here matches file names against it, so the
 * choice of verifier is left to the model that reads it.
 */
export const VISUAL_FILES = '.png .jpg .jpeg .webp .gif .avif .svg .mp4 .mov .webm';

export const VERIFIER_PICK = `Choosing the verifier: pictures and video (${VISUAL_FILES}) go to verifier-visual; documents (.md .txt .doc .docx .pdf .srt .vtt), code, data and sites go to verifier. When a deliverable holds both kinds, have each part checked by its own verifier.`;

/**
 * Added to the prompts of the scout, plan, planner and reviewer agents, whose permissions deny the
 * shell, so the text and the rules say the same.
 */
const READ_ONLY_NOTE = '\n\nYou cannot run shell commands here. Inspect the project with the read, glob and grep tools only, and never call the shell tool.';

/**
 * First half of a tool's permission name: the server, an underscore, then the tool, as in
 * `agent-vantle-web_web_search`. A name changed here must also change where the servers are
 * registered, or the rules match nothing.
 */
const SERVERS = {
  web: 'agent-vantle-web',
  documents: 'agent-vantle-documents',
  github: 'agent-vantle-github',
  browser: 'agent-vantle-browser',
  tasks: 'agent-vantle-tasks',
};

const MANAGERS = ['npm', 'pnpm', 'yarn', 'bun'];
/**
 * Each script gives `npm run lint*` and `npm run --silent lint*` per manager, plus the short `pnpm
 * lint*` for all but npm, which runs only a few scripts, such as `test`, without `run`. That is 4
 * × 2 + 3 = 11 patterns for each script.
 */
const SCRIPTS = ['test', 'build', 'lint', 'typecheck', 'type-check', 'check-types', 'tsc'];

/** Commands that check work without changing it. */
export const VERIFY_SHELL = [
  ...MANAGERS.map((manager) => `${manager} test*`),
  ...SCRIPTS.flatMap((script) =>
    MANAGERS.flatMap((manager) => [`${manager} run ${script}*`, `${manager} run --silent ${script}*`, ...(manager === 'npm' ? [] : [`${manager} ${script}*`])]),
  ),
  'npx tsc*',
  'npx eslint*',
  'npx vitest*',
  'npx jest*',
  'tsc*',
  'eslint*',
  'node --test*',
  'pytest*',
  'python -m pytest*',
  'python3 -m pytest*',
  'cargo test*',
  'cargo build*',
  'go test*',
  'go build*',
  'go vet*',
  'ffprobe *',
  'file *',
  'du *',
  'stat *',
  'identify *',
  'mediainfo *',
  'pdfinfo *',
  'unzip -l *',
  ...SHELL_ALLOW,
];

/** Redirections, pipes, chains and substitutions would let an allowed command do anything. */
export const VERIFY_SHELL_DENY = ['*>*', 'tee*', '* tee *', '*|*', '*;*', '*&&*', '*||*', '*$(*', '*`*'];

/**
 * Without a resource the rule covers the whole action. The order of rules in a list carries
 * meaning: a later match overrides an earlier one, so the broad rule goes first and its exceptions
 * after it.
 */
export const rule = (effect: Effect, action: string, resource = '*'): PermissionRule => ({ action, resource, effect });

/**
 * Only names what is denied; it takes no decision on reading or other actions. To shut out
 * everything not listed, use `only`, which starts from a deny of `*`.
 */
const READ_ONLY = ['edit', 'shell', 'webfetch', 'todo_update'].map((action) => rule('deny', action));

/** A helper may read the project and whatever `own` opens, nothing else. */
const only = (...own: PermissionRule[]): PermissionRule[] => [
  rule('deny', '*'),
  rule('allow', 'read'),
  rule('ask', 'read', '*.env'),
  rule('ask', 'read', '*.env.*'),
  rule('allow', 'read', '*.env.example'),
  rule('allow', 'glob'),
  rule('allow', 'grep'),
  rule('allow', 'list'),
  ...own,
  rule('ask', 'external_directory'),
  rule('ask', 'doom_loop'),
  rule('deny', 'subagent'),
];

/** "{tool: text}" in a prompt is for agents that have the tool: nobody is sent to what is not there. */
const fitted = (prompts: PromptSet, has: (tool: string) => boolean = () => true): PromptSet =>
  Object.fromEntries(
    Object.entries(prompts).map(([name, text]) => [name, text?.replace(/\{(\w+): ([^{}]*)\}/g, (_, tool: string, given: string) => (has(tool) ? given : ''))]),
  );

const onModel = (model: string) => ({ providerID: PROVIDER_ID, model });
/**
 * Drops missing and empty texts before joining, so an absent `rules` prompt leaves no stray blank
 * lines.
 */
const paragraphs = (...texts: (string | undefined)[]) => texts.filter(Boolean).join('\n\n');

/**
 * Builds the helpers of team mode from the raw prompts and fits them to the available tools
 * itself, so it also works when called without `compileAgents`. A helper whose prompt is missing
 * is left out.
 */
export function teamAgents(given: PromptSet, smallModel: string, options: TeamOptions = {}): AgentMap {
  const prompts = fitted(given, options.has);
  const { model = smallModel, models = [], edits = 'ask', workRouting = false } = options;
  // With work routing, a scout looks up `heavy` in `WORK_ROUTES` and gets `vantle-heavy`; without
  // it, scout and finisher use the small model.
  const roleModel = (role: keyof typeof ROLE_WORK) => onModel(workRouting ? WORK_ROUTES[ROLE_WORK[role]] : smallModel);
  const above = TIER_UP[model];
  // Work routing wins over the tiers. Otherwise a chat on `vantle-flash` is checked by
  // `vantle-pro` if `models` lists it, and by `vantle-flash` if not. The fallback is the chat's
  // model, not the small one.
  const verifierModel = workRouting ? VERIFIER_ROUTES.heavy : above && models.includes(above) ? above : model;

  // Each `system` starts with the role's own prompt and `&&`, so it stays falsy when that prompt
  // is missing, even if `build` or `rules` has text; the filter below relies on this. Rule order
  // matters too: the verifier's shell denials follow its allowances so that `npm test > log` is
  // refused, and the finisher's allowed `document_read` follows the wider `documents_*` rule so
  // that reading needs no approval.
  const team: AgentMap = {
    scout: {
      system: prompts.scout && prompts.scout + READ_ONLY_NOTE,
      mode: 'subagent',
      model: roleModel('scout'),
      steps: TEAM_STEPS.scout,
      description:
        'Read-only research in a fresh context: the project, its documents and the web. Returns conclusions with file paths, line numbers and URLs, never pasted pages. For several independent questions start several scouts in the same step, one question each.',
      permissions: only(
        rule('allow', `${SERVERS.web}_web_search`),
        rule('allow', `${SERVERS.web}_web_fetch`),
        rule('allow', `${SERVERS.documents}_document_read`),
        rule('allow', `${SERVERS.github}_*`),
      ),
    },
    builder: {
      system: prompts.builder && paragraphs(prompts.build, prompts.rules, prompts.builder),
      mode: 'subagent',
      steps: TEAM_STEPS.builder,
      description:
        'Builds the deliverable (files, code, a site, a document) from a complete brief, under the approval rules of this chat. It has no chat history: give it the goal, the facts found, the files to change and, when several builders run at once, a line "Output scope: <paths>". Returns JSON with the files it made.',
      permissions: [rule('deny', 'subagent')],
    },
    verifier: {
      system: prompts.verifier,
      mode: 'subagent',
      model: onModel(verifierModel),
      steps: TEAM_STEPS.verifier,
      description:
        "Checks finished work against the original request and nothing else: runs the project's tests, builds and linters, opens and renders files. Never fixes anything. Returns a JSON verdict with its checks and the fixes needed.",
      permissions: only(
        ...VERIFY_SHELL.map((pattern) => rule('allow', 'shell', pattern)),
        ...VERIFY_SHELL_DENY.map((pattern) => rule('deny', 'shell', pattern)),
        rule(edits, `${SERVERS.browser}_page_check`),
        rule(edits, `${SERVERS.browser}_render_pdf`),
        rule('allow', `${SERVERS.documents}_document_read`),
      ),
    },
    finisher: {
      system: prompts.finisher && paragraphs(prompts.finisher, prompts.rules),
      mode: 'subagent',
      model: roleModel('finisher'),
      steps: TEAM_STEPS.finisher,
      description:
        'Packages verified work: calls deliverables with only the files the person asked for and drafts the closing message. Start it last, after the verifier passed.',
      permissions: only(
        rule('allow', `${SERVERS.tasks}_deliverables`),
        rule(edits, `${SERVERS.documents}_*`),
        rule('allow', `${SERVERS.documents}_document_read`),
        rule(edits, `${SERVERS.browser}_render_pdf`),
      ),
    },
  };
  // Removes the helpers without a prompt. This must come before the visual verifier is made, which
  // is a copy of the verifier and exists only when that one does.
  const present = Object.fromEntries(Object.entries(team).filter(([, agent]) => agent.system));
  if (workRouting && present.verifier) {
    // Takes prompt, steps and permissions from the verifier and replaces only model and
    // description, so a change to the verifier's rules reaches both.
    present['verifier-visual'] = {
      ...present.verifier,
      model: onModel(VERIFIER_ROUTES.creative),
      description: `The verifier for pictures and video (${VISUAL_FILES}), on another provider than the one that made them, with the same checks and verdict. Documents, code and data go to verifier.`,
    };
  }
  // `explore` is given as disabled, not left out, so the map states explicitly that it is off in a
  // team.
  return { explore: { disabled: true }, ...present };
}

/**
 * Builds the whole agent map. Title and summary are always there, and the other working agents
 * depend on their prompts; `team` then decides between the team's helpers and the reviewer and
 * explore pair. Nothing is thrown for a missing prompt: that agent is simply absent.
 */
export function compileAgents(given: PromptSet, smallModel: string, options: AgentOptions = {}): AgentMap {
  const prompts = fitted(given, options.has);
  const { team = false, workRouting = false } = options;
  const agents: AgentMap = { title: { model: onModel(smallModel) }, summary: { model: onModel(smallModel) } };

  if (prompts.build) {
    // Team mode changes the lead only if there is an orchestrator prompt. Without one, `build`
    // keeps its plain prompt and sets no model, even with work routing on, while the helpers are
    // still added below.
    const leads = team && prompts.orchestrator;
    // The advice on choosing a verifier is added under the same conditions that create
    // `verifier-visual`, so the lead is not told of an agent that does not exist. When `leads` or
    // `workRouting` is falsy, the spread adds no `model` key.
    agents.build = {
      system: leads ? paragraphs(prompts.build, prompts.orchestrator, workRouting && prompts.verifier ? VERIFIER_PICK : undefined) : prompts.build,
      mode: 'primary',
      ...(leads && workRouting && { model: onModel(WORK_ROUTES.heavy) }),
    };
  }
  // All edits are denied first and the task's `plan.md` is allowed after that. In the reverse
  // order the general deny would match last and the plan could not be written.
  if (prompts.plan) {
    agents.plan = {
      system: prompts.plan + READ_ONLY_NOTE,
      mode: 'primary',
      description: 'Read-only agent for exploring the project and planning work before it is carried out.',
      permissions: [rule('deny', 'edit'), rule('allow', 'edit', '*.agentvantle/tasks/*/plan.md'), rule('deny', 'shell')],
    };
  }
  if (prompts.planner) {
    agents.planner = {
      system: prompts.planner + READ_ONLY_NOTE,
      mode: 'subagent',
      description: 'Writes the plan.md of a multi-step task: objective, constraints, steps, done_when and must_not. Read-only.',
      permissions: READ_ONLY,
    };
  }
  // Passes on the unfitted `given`, since `teamAgents` fits the prompts by the same `has`. Its
  // entries are merged over those already made, and its disabled `explore` takes the place of the
  // one built in the other branch.
  if (team) Object.assign(agents, teamAgents(given, smallModel, options));
  else {
    if (prompts.reviewer) {
      agents.reviewer = {
        system: prompts.reviewer + READ_ONLY_NOTE,
        mode: 'subagent',
        description: 'Reviews a finished risky change before it is reported done. Reports only findings it is more than 80% sure of. Read-only.',
        permissions: READ_ONLY,
      };
    }
    if (prompts.explore) {
      agents.explore = {
        system: prompts.explore,
        description:
          'Fast read-only search of the project: files by pattern, code by keyword, or how something works. Say how thorough it should be: quick, medium or very thorough.',
      };
    }
  }
  // Set last and in both modes, so no earlier step can leave `general` switched on.
  agents.general = { disabled: true };
  return agents;
}
