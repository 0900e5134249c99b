/**
 * The model that answers when none is connected. It says so, and carries out a few plain file tasks with the
 * tools it is offered, one step an answer, so that the whole program can be tried without a network.
 */
import { type ChatMessage, type ChatRequest, contentText, HIDDEN, personsRequest, type ToolSpec } from './chat-request';
import type { Turn } from './script';

interface Task {
  about: string;
  /** Tools that can do it, best first, with the input for each. */
  tools: [name: string, input: Record<string, string>][];
}

const INTRO = `I'm only the built-in demonstration: no language model is connected yet, so I can't work on your request. To see how Agent Vantle works, ask for one of these:

- "write hello.txt with Hello there"
- "list the files" or "read hello.txt"
- "replace Hello with Goodbye in hello.txt"
- "search for Hello"
- "run \`npm test\`"

For real work, close Agent Vantle and start it again with a model of your own. The README says how; the settings are \`AV_SERVICE_MODEL_URL\`, \`AV_SERVICE_MODEL_KEY\` and \`AV_SERVICE_MODEL\`.`;

/**
 * Words that may open a new clause. Within a line, the splitter cuts just where one of these
 * follows, so "write a.txt with salt and pepper" stays one task, while "... and list the files"
 * starts a second. A new verb in `TASKS` belongs here too.
 */
const VERBS = 'write|create|make|save|list|show|read|open|print|run|execute|replace|change|search|find';

/**
 * The first pattern that fits wins, so the order counts: "show the files" would also fit the read
 * pattern, as a file called "files", and has to meet the list pattern first.
 */
const TASKS: [RegExp, (match: string[]) => Task][] = [
  [
    /^(?:write|create|make|save)\s+(?:an? |the )?(?:new )?(?:text )?(?:file )?(?:called |named )?(\S+)\s+(?:with|containing|saying|that says)(?: the (?:text|content|words))?:?\s+([\s\S]+)$/i,
    ([, path, content]) => ({ about: `Write ${path}`, tools: [['write', { path: path!, content: content! }]] }),
  ],
  [
    /^(?:list|show)(?: me)?(?: all)?(?: the| my)? (?:files|folder)(?: (?:here|in (?:this|the) folder))?$/i,
    () => ({
      about: 'List the files',
      tools: [
        ['list', { path: '.' }],
        ['glob', { pattern: '*' }],
        ['shell', { command: 'ls' }],
      ],
    }),
  ],
  [
    /^(?:run|execute)(?: the)?(?: command)?:?\s+([\s\S]+)$/i,
    ([, command]) => ({
      about: `Run ${command}`,
      tools: [
        ['shell', { command: command! }],
        ['bash', { command: command! }],
      ],
    }),
  ],
  [
    /^(?:replace|change)\s+(.+?)\s+(?:with|to|by)\s+(.+?)\s+in\s+(?:the file )?(\S+)$/i,
    ([, oldString, newString, path]) => ({ about: `Edit ${path}`, tools: [['edit', { path: path!, oldString: oldString!, newString: newString! }]] }),
  ],
  [/^(?:search|find)(?: the files)?(?: for)?\s+(.+)$/i, ([, pattern]) => ({ about: `Search for ${pattern}`, tools: [['grep', { pattern: pattern! }]] })],
  [/^(?:read|open|show|print)(?: me)?(?: the)?(?: file)?\s+(\S+)$/i, ([, path]) => ({ about: `Read ${path}`, tools: [['read', { path: path! }]] })],
];

/** Splits "write a.txt with x, then read it" into its tasks; quoted text stays whole. */
export function readTasks(request: string): { tasks: Task[]; unknown: string[] } {
  const quotes: string[] = [];
  // Quoted text is swapped for its number between two control characters, so that a "then read"
  // inside quotes can't split a clause. `slice(0, 4)` keeps the search to the four groups; the
  // offset and the whole request come after them.
  const masked = request.replace(/```\w*\n?([\s\S]*?)```|`([^`]+)`|"([^"]+)"|“([^”]+)”/g, (_all, ...groups) => {
    quotes.push(groups.slice(0, 4).find((group) => typeof group === 'string') ?? '');
    return `\u0001${quotes.length - 1}\u0001`;
  });
  const restore = (text: string) => text.replace(/\u0001(\d+)\u0001/g, (_all, index) => quotes[Number(index)]!);
  const clauses = masked
    // A quoted command ends where its quotes do.
    .replace(/\b((?:run|execute)(?: the)?(?: command)?:?\s+\u0001\d+\u0001)[.,;]?\s+/gi, '$1\n')
    .split(new RegExp(`\\s*(?:\\n+|[,;.]?\\s+(?:and then|then|and)\\s+(?=(?:${VERBS})\\b)|[,;.]\\s+(?=(?:${VERBS})\\b))`, 'i'))
    .map((clause) =>
      clause
        .trim()
        .replace(/^(?:[-*]|\d+\.)\s+|^(?:please|can you|could you|now)\s+/gi, '')
        .replace(/[.?!]$/, ''),
    )
    .filter(Boolean);
  const tasks: Task[] = [];
  const unknown: string[] = [];
  let file = 'it';
  for (const spoken of clauses) {
    // "it" at the end of a clause means the file last named: after "write a.txt with x", "read it"
    // becomes "read a.txt". Until a file is named, it stays "it".
    const clause = spoken.replace(/\bit$/i, () => file);
    const form = TASKS.find(([pattern]) => pattern.test(clause));
    if (!form) {
      unknown.push(restore(clause));
      continue;
    }
    // Quotes come back after the match, not before. A marker has no spaces, so `read "my
    // notes.txt"` still fits the single word that the pattern wants as a path.
    const task = form[1](form[0].exec(clause)!.map((part) => (part === undefined ? part : restore(part)) as string));
    file = task.tools[0]?.[1].path ?? file;
    tasks.push(task);
  }
  return { tasks, unknown };
}

/**
 * Spellings under which tools may take the same input. `call` uses the first one that the tool
 * lists among its properties, and otherwise the task's own key, as for `content`.
 */
const ARGUMENT_NAMES: Record<string, string[]> = {
  path: ['filePath', 'path', 'file_path'],
  oldString: ['oldString', 'old_string'],
  newString: ['newString', 'new_string'],
};

/**
 * Uses the first of the task's tools that is on offer, or gives null when none is. If `shell` is
 * the only one offered, "list the files" becomes a call with the command `ls`.
 */
function call(task: Task, offered: ToolSpec[]): Turn | null {
  for (const [name, input] of task.tools) {
    const tool = offered.find((candidate) => candidate.name === name);
    if (!tool) continue;
    const named = Object.entries(input).map(([key, value]) => [ARGUMENT_NAMES[key]?.find((option) => tool.properties.includes(option)) ?? key, value]);
    if (tool.properties.includes('description')) named.push(['description', task.about]);
    return [{ do: 'call', tool: name, input: JSON.stringify(Object.fromEntries(named)) }];
  }
  return null;
}

function quote(output: string): string {
  const text = output.trim();
  if (!text) return 'no output';
  const shown = text.length > 1500 ? `${text.slice(0, 1500)}\n…` : text;
  return `\n\n\`\`\`\n${shown.replaceAll('```', "'''")}\n\`\`\`\n`;
}

/**
 * A task lacks a result when its turn never came: `demoTurn` stops at the first task that no
 * offered tool can do, so that one and those after it are reported as not possible.
 */
function outcome({ about, tools }: Task, result: string | undefined): string {
  if (result === undefined) return `${about}: that can't be done here.`;
  const isSaved = /^(?:Wrote|Replaced|Changed) /.test(result);
  return isSaved ? `${tools[0]?.[1].path} is saved.` : `${about}: ${quote(result)}`;
}

function report(tasks: Task[], results: string[], unknown: string[]): string {
  const skipped = unknown.map((text) => `"${text}" is more than this demonstration understands.`);
  return [...tasks.map((task, index) => outcome(task, results[index])), ...skipped].join('\n\n');
}

/** The results of this request's tool calls, in order. */
function resultsSince(messages: ChatMessage[], index: number): string[] {
  // The count of these answers is the only record of progress. The first belongs to the first
  // task, and so on, which holds because an answer makes one call at most.
  return messages.slice(index + 1).flatMap((message) => (message.role === 'tool' ? [contentText(message.content)] : []));
}

/** Without a model nothing is condensed: the person's own words stand in for a summary. */
function digest(conversation: string): string {
  // With the `m` flag, `$` fits at every line end, so the lookahead after it demands the true end
  // of the text. A section thus runs on over its lines until a blank line followed by `[`.
  const asked = [...conversation.split('\n</conversation>')[0]!.matchAll(/^\[Person\]\n([\s\S]*?)(?=\n\n\[|$(?![\s\S]))/gm)].map(
    ([, text]) => `- ${text!.replace(HIDDEN, '').trim().slice(0, 300)}`,
  );
  return `No language model is connected, so this is only what the person asked:\n${asked.slice(-30).join('\n') || '- nothing yet'}`;
}

/** A note of the application's own, such as that a page was never looked at: the page is checked, and that is that. */
function afterNote({ messages, tools }: ChatRequest, asked: number): Turn | null {
  const note = messages.findLastIndex(({ role, content }) => role === 'user' && /<harness_note>/.test(contentText(content)));
  if (note <= asked) return null;
  const pages = [...new Set(contentText(messages[note]!.content).match(/[^\s"'`<>]+\.html?\b/gi))];
  const checker = tools.find(({ name }) => name.endsWith('page_check'));
  // The number of tool answers since the note picks the page: with a.html and b.html named, none
  // gives a.html, one gives b.html, and two give nothing, so the closing words follow.
  const next = checker && pages[resultsSince(messages, note).length];
  if (next) return [{ do: 'call', tool: checker.name, input: JSON.stringify({ path: next }) }];
  // What it has done is there.
  const isQuestion = contentText(messages[note]!.content).includes('STANDS');
  return [{ do: 'say', text: isQuestion ? 'STANDS' : 'That is all this demonstration can do.' }];
}

/**
 * Keeps no state between calls: the place in the work is read from the conversation each time.
 * "write hello.txt with Hi, then read it" gives the write call while there is no tool answer, the
 * read call after one and the report after two. Titles and summaries are dealt with first, so
 * their text is not carried out as tasks.
 */
export function demoTurn(request: ChatRequest, purpose: string | null): Turn {
  const { text, index } = personsRequest(request.messages);
  if (purpose === 'session-title') return [{ do: 'say', text: text.split(/\s+/).slice(0, 6).join(' ') }];
  if (purpose === 'summary') return [{ do: 'say', text: digest(text) }];

  const reply = afterNote(request, index);
  if (reply) return reply;
  const { tasks, unknown } = readTasks(text);
  if (tasks.length === 0)
    return [
      { do: 'pace', ms: 12 },
      { do: 'say', text: INTRO },
    ];
  const results = resultsSince(request.messages, index);
  const next = tasks[results.length];
  const step = next && call(next, request.tools);
  if (step) return [{ do: 'pace', ms: 12 }, { do: 'say', text: `I'll ${next.about[0]!.toLowerCase()}${next.about.slice(1)}.` }, ...step];
  return [
    { do: 'pace', ms: 12 },
    { do: 'say', text: report(tasks, results, unknown) },
  ];
}
