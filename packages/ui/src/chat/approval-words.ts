/** A step in plain words: what the agent wants to do, before the person allows it. */
import { type AppVerb, appVerb, toolName, type WrittenFile } from '@agent-vantle/contract';

/**
 * `site`, `folder`, `connector` and `tool` repeat parts of the sentence by themselves, so that a
 * caller need not take the title apart.
 */
export interface StepDescription {
  title: string;
  /** The same sentence with placeholders, for a caller that translates. The agent's own words have none. */
  template?: string;
  params?: Record<string, string>;
  /** What allowing it always would cover. */
  scope: string | null;
  /** No rule knew the step. */
  fallback: boolean;
  connector?: string;
  /** The name that the app has for the tool, which says more than the sentence. */
  tool?: string;
  site?: string;
  folder?: string;
}

interface StepOptions {
  connectors?: readonly { id: string; name: string }[];
  resources?: readonly string[];
  /** The file that the step writes. */
  file?: WrittenFile;
}

/**
 * A `Record` over the union: a new `how` does not compile until it has its sentence here. The same
 * holds for the verbs below.
 */
const WRITING: Record<WrittenFile['how'], string> = { create: 'Create {name}', change: 'Change {name}', replace: 'Replace {name}' };

const APP_STEPS: Record<AppVerb, string> = {
  create: 'Create with {name}',
  edit: 'Edit with {name}',
  delete: 'Delete something in {name}',
  send: 'Send something with {name}',
  publish: 'Publish something with {name}',
  pay: 'Pay with {name}',
  change: 'Change something in {name}',
  look: 'Look at {name}',
};

type Input = Record<string, unknown>;

const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value));
/**
 * Splits at both kinds of slash and takes the last part that is not empty: `src\a.ts` gives
 * `a.ts`, `out/` gives `out`, no value gives ''.
 */
const fileNameOf = (value: unknown) => textOf(value).split(/[\\/]/).findLast(Boolean) ?? '';
/**
 * A label that is empty or holds selector marks, such as `button[*]`, says nothing to a person;
 * the caller then uses a sentence without it.
 */
const looksLikePattern = (text: string) => text.trim() === '' || /[*?[\]{}]/.test(text);
/**
 * One pass with a function: braces or `$` inside a value stay as they are, and a placeholder
 * without a value remains visible.
 */
const fill = (template: string, params: Record<string, string>) => template.replace(/\{(\w+)\}/g, (whole, name) => params[name] ?? whole);

function urlHost(value: unknown): string {
  try {
    return new URL(textOf(value)).hostname.replace(/^www\./, '');
  } catch {
    // `URL` throws on text that is no full address. Callers take '' as "no site" and choose a more
    // general sentence.
    return '';
  }
}

function clipLabel(value: unknown, most = 40): string {
  const text = textOf(value).replace(/\s+/g, ' ').trim();
  // The ellipsis counts too: 60 characters with `most` 40 become 39 and the mark.
  return text.length > most ? `${text.slice(0, most - 1)}…` : text;
}

/**
 * Keeps the template and its values beside the filled title, so that a translated template can be
 * filled with the same values. The scope is taken as it is, without placeholders.
 */
function worded(scope: string | null, template: string, params: Record<string, string> = {}): StepDescription {
  return { title: fill(template, params), template, params, scope, fallback: false };
}

function browserWords(name: string, input: Input): StepDescription {
  // These stand among the browser's tools, and write files. The last two are asked about where they replace one.
  if (name === 'brand_book') return exactWords('write', { path: input.out }, [], [])!;
  if (name === 'render_pdf') return exactWords('edit', { path: input.out }, [], [])!;
  if (name === 'brand_analyze') return exactWords('edit', {}, [], [])!;
  const scope = 'using the browser';
  // Only names that lead somewhere look at the address. Without a readable one the step falls
  // through to the rules below, where `browser_navigate` ends at "Use the browser".
  const host = /navigate|open|goto|go_to|visit|tab_new/.test(name) ? urlHost(input.url) : '';
  if (host) {
    return { ...worded(scope, 'Open {site} in the browser', { site: host }), site: host };
  }
  if (/click|press|tap/.test(name)) {
    // The first of the four that is neither null nor undefined wins, even if it is empty.
    const label = clipLabel(input.element ?? input.text ?? input.name ?? input.label);
    return looksLikePattern(label) ? worded(scope, 'Click on the open page') : worded(scope, 'Click "{label}" on the open page', { label });
  }
  // The order of these tests matters, since they look for parts of a name: one with both `fill`
  // and `text` in it counts as typing, not as looking.
  if (/type|fill|input/.test(name)) return worded(scope, 'Type into the open page');
  if (/screenshot|snapshot|read|content|text/.test(name)) return worded(scope, 'Look at the open page');
  if (/download/.test(name)) return worded(scope, 'Download a file from the open page');
  return worded(scope, 'Use the browser');
}

function folderWords(resources: readonly string[]): StepDescription {
  const folder = resources
    .map((resource) =>
      textOf(resource)
        .replace(/[\\/]\*+$/, '')
        .replace(/\*.*$/s, ''),
    )
    .find(Boolean);
  if (!folder) return worded(null, 'Work with files outside the project folder');
  return { ...worded(null, 'Use files in {folder}, outside the project folder', { folder }), folder };
}

/**
 * Returns undefined for a tool it does not know, and also for a document tool without a file name,
 * so that `describeStep` can fall back to the general sentence.
 */
function exactWords(name: string, input: Input, save: readonly string[], resources: readonly string[]): StepDescription | undefined {
  const file = fileNameOf(input.filePath ?? input.path);
  switch (name) {
    case 'read':
    case 'view':
    case 'cat':
      if (file) return worded('reading files in this project', 'Read {name}', { name: file });
      // "Read a file" is what a finished step did.
      return { ...worded('reading files in this project', 'Look at a file'), title: 'Read a file' };
    case 'glob':
    case 'grep':
    case 'list':
    case 'ls':
      return worded('searching the project files', 'Search the project files');
    case 'write':
      // Without a file the template has no placeholder, so the empty `name` shows nowhere.
      return worded('changing files in this project', file ? 'Create {name}' : 'Create a file', { name: file });
    case 'edit':
    case 'patch':
    case 'multiedit':
      return worded('changing files in this project', file ? 'Change {name}' : 'Change a file', { name: file });
    case 'bash':
    case 'shell': {
      const description = clipLabel(input.description, 80);
      // Only a pattern of one word and a star names a command: `make *` gives `make`, while `git
      // push *` and `*` give nothing and are passed over.
      const command = save.map((pattern) => pattern.match(/^([\w.-]+)\s+\*$/)?.[1]).find(Boolean);
      const scope = command ? `running ${command} commands` : null;
      if (!description) return worded(scope, 'Run a command in the project folder');
      // No template here: these are the agent's words, with only the first letter raised.
      return { title: description.charAt(0).toUpperCase() + description.slice(1), scope, fallback: false };
    }
    case 'webfetch':
    case 'web_fetch':
    case 'fetch': {
      const host = urlHost(input.url);
      return worded('reading web pages', host ? 'Read {name}' : 'Read a web page', { name: host });
    }
    case 'show_images':
      return folderWords([textOf(input.folder)]);
    case 'skill_import':
      return folderWords([textOf(input.from)]);
    case 'external_directory':
      return folderWords(resources);
    case 'doom_loop':
      return worded(null, 'Repeat the same step again');
  }
  // Stands before the document rule, whose pattern knows no `extract`.
  if (name === 'archive_extract' && file) {
    const template = input.overwrite === true ? 'Unpack {name} and replace files that are there already' : 'Unpack {name}';
    return worded('changing files in this project', template, { name: file });
  }
  if (name === 'connector_upload' && file) return worded(null, 'Send {name} to {site}', { name: file, site: urlHost(input.url) });
  // Who allows a document sees which one.
  const change = file && /^(?:document|spreadsheet|presentation|archive)_(create|edit|update)$/.exec(name)?.[1];
  // `edit` and `update` share one sentence. An empty file name makes `change` empty as well, so
  // `presentation_create` with only an outline goes on to undefined.
  if (change) return worded('changing files in this project', change === 'create' ? 'Create {name}' : 'Change {name}', { name: file });
  return undefined;
}

/** Whose tool it is: of `mail` and `mail_team` the longer. The engine may spell the id's hyphens as underscores. */
export function connectorFor<C extends { id: string }>(tool: string, connectors: readonly C[]): C | undefined {
  // The underscore after the id belongs to the test: without it `mail` would also claim the tools
  // of `mailer`.
  const fitting = connectors.filter(({ id }) => tool.startsWith(`${id}_`) || tool.startsWith(`${id.replaceAll('-', '_')}_`));
  // Of two ids equally long the earlier stays; with none fitting the result is undefined.
  return fitting.reduce<C | undefined>((longest, each) => (longest && longest.id.length >= each.id.length ? longest : each), undefined);
}

/**
 * Goes from the surest knowledge to the least: the file to be written, the connected app, the
 * browser, the known tools, and last a sentence made from the tool's name. Apps come before the
 * built-in names, so that an app's own tool is not described as work on project files.
 */
export function describeStep(
  tool: string,
  input: Input = {},
  save: readonly string[] = [],
  { connectors = [], resources = [], file }: StepOptions = {},
): StepDescription {
  if (file) return worded('changing files in this project', WRITING[file.how], { name: fileNameOf(file.path) });
  const connector = connectorFor(tool, connectors);
  if (connector) {
    const { name } = connector;
    // Right for both spellings of the id, as a hyphen and an underscore are equally long:
    // `my_notes_list_pages` loses 8 + 1 characters and leaves `list_pages`.
    const own = tool.slice(connector.id.length + 1);
    const verb = appVerb(own, connector);
    // Where no verb is found, the app's own name for the tool is shown unchanged, as in
    // "Warehouse: wipe_stock".
    const words = verb ? worded(name, APP_STEPS[verb], { name }) : { title: `${name}: ${own}`, scope: name, fallback: false };
    return { ...words, connector: name, tool: own };
  }
  const name = toolName(tool).toLowerCase();
  // The full `tool` is tested as well, because a short name such as `render_pdf` no longer tells
  // that it stands among the browser's tools.
  if (name.startsWith('browser_') || name === 'navigate' || name === 'open_url' || tool.startsWith('agent-vantle-browser_')) return browserWords(name, input);
  const known = exactWords(name, input, save, resources);
  // `some-new_tool` reads "some new tool", and an empty name "this tool". `fallback` is set after
  // the spread, or the false from `worded` would stay.
  return known ?? { ...worded(null, 'Allow {tool} for this step', { tool: name.replace(/[_-]+/g, ' ').trim() || 'this tool' }), fallback: true };
}
