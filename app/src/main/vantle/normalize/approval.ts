/** The agent's requests for leave. */
import type { Approval, NativeText } from '@agent-vantle/contract';
import { withoutStore } from '../../../documents/edited-copy';
import { count, type Fields, fields, ID, list, PATH, str } from './values';

const APPROVAL_TITLES: Record<string, NativeText> = {
  shell: 'Run a command',
  bash: 'Run a command',
  edit: 'Edit files',
  write: 'Write a file',
  webfetch: 'Open a web page',
  external_directory: 'Use a folder outside the project',
  read: 'Read a file',
  question: 'Ask you a question',
  skill: 'Use a skill',
  subagent: 'Start a helper agent',
  doom_loop: 'Keep repeating a step',
};

const LONGEST_INPUT = 100_000;

const nameText = (name: string) => (/^[\w.-]+$/.test(name) ? name : JSON.stringify(name));

/** In quotes, as the text of one value could read like another. */
function valueText(value: unknown): string {
  if (!value || typeof value !== 'object' || Array.isArray(value)) return JSON.stringify(value);
  const { op, find, replace, ...rest } = value as Fields;
  const isChange = op === 'replaceText' && typeof find === 'string' && typeof replace === 'string';
  const change = isChange ? [`${JSON.stringify(find)} → ${JSON.stringify(replace)}`] : [];
  return [...change, ...Object.entries(isChange ? rest : value).map(([name, part]) => `${nameText(name)}: ${JSON.stringify(part)}`)].join(', ');
}

const bounded = (whole: string) => (whole.length > LONGEST_INPUT ? `${whole.slice(0, LONGEST_INPUT)}\n… +${whole.length - LONGEST_INPUT}` : whole);

/** One value a line. A longer text or list is set in, so that no line of it reads like another value. */
function inputText(input: Fields): string {
  const whole = Object.entries(input)
    .map(([key, value]) => {
      const name = nameText(key);
      if (Array.isArray(value) && value.length > 0) return [`${name}:`, ...value.map((item) => `  ${valueText(item)}`)].join('\n');
      if (typeof value !== 'string') return `${name}: ${JSON.stringify(value)}`;
      return /[\n\r]/.test(value) ? `${name}:\n${value.replace(/^/gm, '  ')}` : `${name}: ${value}`;
    })
    .join('\n');
  return bounded(whole);
}

export function approvalFrom(request: unknown): Approval {
  const record = fields(request);
  const action = str(record.action, 100);
  const files = list(fields(record.metadata).files, 50).map(fields);
  const toolCallId = str(record.toolCallID, ID);
  const tool = str(fields(record.metadata).tool, 200);
  const given = fields(fields(record.metadata).input);
  // Other tools may do more with a path than open it: theirs is shown whole.
  const isDocument = action.startsWith('agent-vantle-documents_') && typeof given.path === 'string';
  const input = inputText(isDocument ? { ...given, path: withoutStore(given.path as string) } : given);
  const { command } = fields(record.metadata);
  const places = list(fields(record.metadata).places).map((place) => str(place, PATH));
  const uses = list(fields(record.metadata).uses).map((use) => (use === 'read' || use === 'run' ? use : 'change'));
  return {
    requestId: str(record.id, ID),
    sessionId: str(record.sessionID, ID),
    action,
    resources: list(record.resources, 50).map((resource) => str(resource, 4000)),
    save: list(record.save, 20).map((pattern) => str(pattern, 400)),
    title: Object.hasOwn(APPROVAL_TITLES, action) ? (APPROVAL_TITLES[action] as string) : 'Allow this step',
    metadata: {
      ...(files.length && {
        files: files.map((file) => ({
          path: str(file.path, PATH),
          status: str(file.status, 20),
          additions: count(file.additions),
          deletions: count(file.deletions),
          patch: bounded(str(file.patch)),
        })),
      }),
      // A part of them would speak for folders that the others lie in.
      ...(places.length > 0 && places.length <= 50 && { places, ...(uses.length === places.length && { uses }) }),
      ...(typeof command === 'string' && command && { command: bounded(command) }),
      ...(tool && { tool }),
      ...(input && { input }),
      ...(fields(record.metadata).destructive === true && { destructive: true as const }),
    },
    ...(toolCallId && { toolCallId }),
  };
}
