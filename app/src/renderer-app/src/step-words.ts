/** The wording of the thread: step labels, the relay's refusals, and the lines that the application writes into a chat's steps. */
import { ACCOUNT_SERVER, type NamedTool, RELAY_SENTENCES, type StepLine, toolName } from '@agent-vantle/contract';
import { describeStep, type StepDescription } from '@agent-vantle/ui/approval-words';
import type { ThreadRow, ToolRow } from '@agent-vantle/ui/rows';
import { fillPlaceholders } from '@agent-vantle/ui/strings';
import { APP_STEP } from '@agent-vantle/ui/thread-tables';
import { basename } from './format';
import { hostErrorText } from './host-errors';
import { isTranslated, language, msg, t } from './i18n';
import { RUN_LABELS, runKind } from './run-progress';
import { clock } from './voice/call-time';

const TOOL_LABELS = new Map(
  Object.entries({
    [APP_STEP]: msg('Agent Vantle'),
    shell: msg('Ran a command'),
    bash: msg('Ran a command'),
    read: msg('Read a file'),
    write: msg('Wrote a file'),
    edit: msg('Edited a file'),
    glob: msg('Found files'),
    grep: msg('Searched the project'),
    webfetch: msg('Opened a web page'),
    question: msg('A question for you'),
    skill: msg('Used a skill'),
    subagent: msg('Asked a helper agent'),
    execute: msg('Ran tool code'),
    document_read: msg('Read a document'),
    document_create: msg('Created a document'),
    document_edit: msg('Edited a document'),
    spreadsheet_create: msg('Created a spreadsheet'),
    spreadsheet_edit: msg('Edited a spreadsheet'),
    presentation_create: msg('Designed a presentation'),
    presentation_update: msg('Updated a presentation'),
    presentation_edit: msg('Edited a presentation'),
    archive_create: msg('Created a zip file'),
    archive_extract: msg('Extracted a zip file'),
    todo_update: msg('Updated the plan'),
    media_search: msg('Searched for images'),
    media_pick: msg('Picked an image'),
    media_generate: msg('Generated an image'),
    media_quota: msg('Checked the image allowance'),
  } satisfies Record<NamedTool, string> & Record<string, string>),
);

/** A catalog may hold the filled sentence as well: the name of a built-in tool says little in another language. */
function named(template: string, values: Record<string, string>): string {
  const sentence = fillPlaceholders(template, values);
  return isTranslated(sentence) ? t(sentence) : t(template, values);
}

/** What the agent wants to do or was allowed to. */
export function stepTitle({ title, template, params = {} }: StepDescription): string {
  if (!template || !isTranslated(template)) return title;
  return named(template, params);
}

/** What a step did or, while it runs or waits, does. */
export function toolLabel(tool: string, step?: Pick<ToolRow, 'status' | 'command' | 'refused'>): string {
  if (step?.refused) return step.refused === 'denied' ? t('Denied') : t('Skipped');
  if (step?.status === 'running') return stepLabel(tool, step.command) || t('Working');
  const label = TOOL_LABELS.get(tool);
  if (label) return t(label);
  return tool.startsWith('browser_') ? t('Used the browser') : named('Used {tool}', { tool: tool.replace(ACCOUNT_SERVER, '').replaceAll('_', ' ') });
}

const RUNNING: [RegExp, string][] = [
  [/^(?:read|view|cat)$/, msg('Reading files')],
  [/^(?:write|edit|patch|multiedit)$/, msg('Writing files')],
  [/^(?:glob|grep|list|ls)$/, msg('Searching files')],
  [/web|fetch|search/, msg('Reading the web')],
  [/^browser_/, msg('Using the browser')],
  [/^task$/, msg('Working on a subtask')],
  [/image|media_generate/, msg('Generating images')],
  [/video|render/, msg('Rendering video')],
];

/** What a step does while it runs; "" when only general words fit. */
export function stepLabel(tool: string, command = ''): string {
  const name = toolName(tool).toLowerCase();
  if (name === 'shell' || name === 'bash') return t(RUN_LABELS[runKind(name, command)].running);
  const label = RUNNING.find(([pattern]) => pattern.test(name))?.[1];
  return label ? t(label) : '';
}

const TOO_LARGE = RELAY_SENTENCES.tooLarge;
const KEEP_GOING = msg('Top up or upgrade to keep going. Your conversation is saved and continues where it stopped.');

const GATEWAY_ERRORS = new Map<string, string>([
  [RELAY_SENTENCES.tooLarge, TOO_LARGE],
  [RELAY_SENTENCES.contextLength, TOO_LARGE],
  [RELAY_SENTENCES.incomplete, RELAY_SENTENCES.incomplete],
  [RELAY_SENTENCES.allowance, KEEP_GOING],
  [RELAY_SENTENCES.trial, KEEP_GOING],
  [RELAY_SENTENCES.boost, KEEP_GOING],
  [RELAY_SENTENCES.model, msg('Switch to Automatic, or upgrade to use this model.')],
  [RELAY_SENTENCES.premium, msg('This task needs a premium model. Approve premium use in your account, then send your message again.')],
  [RELAY_SENTENCES.suspended, RELAY_SENTENCES.suspended],
  [RELAY_SENTENCES.signIn, msg('Your sign-in has expired. Sign in to keep working.')],
  [RELAY_SENTENCES.busy, msg('Agent Vantle is busy right now. Wait a moment, then send your message again.')],
  [RELAY_SENTENCES.temporary, msg('Agent Vantle had a temporary problem. Send your message again in a moment.')],
  [RELAY_SENTENCES.refused, msg('Agent Vantle could not accept this request. Send it again, or start a new chat if it keeps happening.')],
]);

/** The relay's fixed refusals in the window's words; anything else as it came. */
export function gatewayErrorText(message: string): string {
  const sentence = GATEWAY_ERRORS.get(message.trim());
  return sentence ? t(sentence) : hostErrorText(message);
}

export function withUpdate(text: string, newerVersion: string): string {
  if (!newerVersion) return text;
  const hint = t('Agent Vantle {v} fixes most problems: click Update now at the top of the window, or restart the app to install it.', { v: newerVersion });
  return `${text} ${hint}`;
}

const SCOPE_WORDS = new Map(
  Object.entries({
    once: msg('once'),
    chat: msg('for this chat'),
    tool: msg('every time'),
    connector: msg('for everything from this app'),
    folder: msg('for this folder, remembered'),
    site: msg('for this site, remembered'),
    'accept-all': msg('by Accept all'),
    never: msg('because Never allow is set'),
    always: msg('always'),
    // Decided by the rules alone: "automatically" says it.
    mode: '',
    outside: '',
  }),
);

const CONNECTED = msg('{name} connected: its tools are available');
const CONNECTION_WORDS = new Map(
  Object.entries({
    connected: CONNECTED,
    reconnected: msg('{name} is back: its tools are available again'),
    disconnected: msg('{name} stopped working: reconnecting in the background'),
    failed: msg('{name} could not start: retrying in the background'),
    removed: msg('{name} was disconnected'),
    expired: msg('{name} sign-in expired: reconnect it to use its tools'),
  }),
);

type Connectors = readonly { id: string; name: string }[];
type Line<K extends StepLine['kind']> = Extract<StepLine, { kind: K }>;

const clockTime = (at: number) => new Date(at).toLocaleTimeString(language(), { hour: '2-digit', minute: '2-digit' });

function connectorsText({ loaded, empty, failed }: Line<'connectors'>): string {
  const working = [
    ...loaded.map(({ name, tools }) => (tools === null ? name : t('{name} ({n} tools)', { name, n: tools }))),
    ...empty.map(({ name }) => t('{name} (no tools available)', { name })),
  ];
  const broken = failed.map(({ name, reason }) => `${name} (${hostErrorText(reason)})`);
  if (working.length + broken.length === 0) return t('No connected apps in this chat.');
  return [
    working.length > 0 ? t('Connectors loaded: {list}.', { list: working.join(t(', ')) }) : '',
    broken.length > 0 ? t('Not working: {list}.', { list: broken.join(t(', ')) }) : '',
  ]
    .filter(Boolean)
    .join(' ');
}

function approvalText({ action, input, resources, decision, scope, mode, automatic }: Line<'approval'>, connectors: Connectors): string[] {
  const words = describeStep(action, input ?? {}, [], { connectors, resources });
  const verdict = [decision === 'denied' ? t('Denied') : t('Allowed'), t(SCOPE_WORDS.get(scope) ?? scope), automatic ? t('automatically') : ''];
  return [
    words.template && words.tool ? `${stepTitle(words)} (${words.tool})` : stepTitle(words),
    verdict.filter(Boolean).join(' '),
    mode === 'accept-all' ? t('Accept all') : '',
  ];
}

const FILM_FAULTS = new Map(
  Object.entries({
    unplayable: msg("it can't be played to the end"),
    black: msg('black picture'),
    still: msg('nothing moves'),
    bars: msg('black bars'),
    empty: msg('empty pictures'),
    small: msg('too small a picture'),
    jerky: msg('jerky movement'),
    mute: msg('no sound'),
    silence: msg('no sound'),
    level: msg('too loud or too quiet'),
    distorted: msg('distorted sound'),
    'cut-off': msg('speech cut off at the end'),
    unreadable: msg('text that is gone before it can be read'),
    captions: msg('captions out of step'),
  }),
);

function filmText({ file, faults, more }: Line<'film'>): string {
  const places = new Map<string, string[]>();
  for (const [fault, ...range] of faults) {
    const words = t(FILM_FAULTS.get(fault) ?? fault);
    places.set(words, [...(places.get(words) ?? []), range.map((second) => clock(second!)).join('–')]);
  }
  const found = [...places].map(([words, ranges]) => (ranges.some(Boolean) ? `${words} (${ranges.filter(Boolean).join(t(', '))})` : words));
  if (more > 0) found.push(t('remarks in {report}: {n}', { report: 'QA-HARNESS.md', n: more }));
  return t('Agent Vantle checked {file} and found: {list}.', { file: basename(file), list: found.join(t(', ')) });
}

export function stepLineText(line: Exclude<StepLine, { kind: 'voice' | 'film' }>, connectors: Connectors = []): string {
  const parts = (): string[] => {
    switch (line.kind) {
      case 'connectors':
        return [connectorsText(line)];
      case 'requirements':
        return [hostErrorText(line.text)];
      case 'answered': {
        const answer = line.answers.map((words) => words.join(', ')).join('; ');
        return [t('Answered automatically: {answer}', { answer }), line.reason === 'accept-all' ? t('Accept all') : t('no answer in 10 minutes')];
      }
      case 'approval':
        return approvalText(line, connectors);
      case 'connection':
        return [t(CONNECTION_WORDS.get(line.state) ?? CONNECTED, { name: line.name }) + (line.reason ? ` (${hostErrorText(line.reason)})` : '')];
    }
  };
  return [...parts(), line.kind === 'connectors' ? '' : clockTime(line.at)].filter(Boolean).join(' · ');
}

function rowsOfLine(line: StepLine, index: number, connectors: Connectors): ThreadRow[] {
  const { at } = line;
  if (line.kind === 'voice') {
    return line.lines.map(({ role, text }, number) => {
      const id = `voice:${at}:${number}`;
      return role === 'user' ? { kind: 'user', id, text, images: [], at } : { kind: 'assistant', id, text, streaming: false, at };
    });
  }
  if (line.kind === 'film') return [{ kind: 'system', id: `film:${at}`, message: filmText(line), stays: true }];
  const bad = (line.kind === 'approval' && line.decision === 'denied') || (line.kind === 'requirements' && !line.ok);
  const row: ToolRow = {
    kind: 'tool',
    id: `app-step:${index}:${at}`,
    name: APP_STEP,
    status: bad ? 'error' : 'ok',
    summary: stepLineText(line, connectors),
    files: [],
    startedAt: at,
    endedAt: at,
  };
  return [row];
}

interface PlacedLine {
  at: number;
  rows: ThreadRow[];
  /** Noted just before the message that it belongs to. */
  opens: boolean;
}

const timeOf = (row: ThreadRow, { opens }: PlacedLine) => {
  if (row.kind === 'tool') return row.startedAt;
  return row.kind === 'assistant' || (row.kind === 'user' && !opens) ? row.at : undefined;
};

const madeOf = new WeakMap<readonly StepLine[], { language: string; rows: PlacedLine[] }>();

/** The same rows for the same lines, so that their views are not drawn again while an answer streams. */
function rowsOfLines(lines: readonly StepLine[], connectors: Connectors): PlacedLine[] {
  const known = madeOf.get(lines);
  if (known?.language === language()) return known.rows;
  const rows = lines
    .map((line, index) => ({ at: line.at, rows: rowsOfLine(line, index, connectors), opens: line.kind === 'connectors' }))
    .sort((a, b) => a.at - b.at);
  madeOf.set(lines, { language: language(), rows });
  return rows;
}

/** The rows with the application's own lines placed among them by time. */
export function withStepLines<Row extends ThreadRow>(rows: Row[], lines: readonly StepLine[] | undefined, connectors: Connectors = []): (Row | ThreadRow)[] {
  if (!lines || lines.length === 0) return rows;
  const waiting = rowsOfLines(lines, connectors);
  const placed: (Row | ThreadRow)[] = [];
  let next = 0;
  for (const row of rows) {
    while (next < waiting.length && (timeOf(row, waiting[next]!) ?? 0) > waiting[next]!.at) placed.push(...waiting[next++]!.rows);
    placed.push(row);
  }
  // A turn's end stays its last word: a step is noted when it was allowed, which may be long after it began.
  const end = placed.findLastIndex((row) => row.kind !== 'system' && row.kind !== 'error') + 1;
  return [...placed.slice(0, end), ...waiting.slice(next).flatMap((line) => line.rows), ...placed.slice(end)];
}
