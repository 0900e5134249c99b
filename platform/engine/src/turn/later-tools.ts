/** Tools for special work. Their descriptions cost every request, so the model gets them once such work comes up. */
import { createHash } from 'node:crypto';
import type { EngineConfig } from '@agent-vantle/contract/wire';
import { resultText } from '../model/messages';
import type { StoredMessage } from '../store/records';
import { type Tool, ToolError } from '../tool';
import { schema } from '../tools/input';

type Groups = NonNullable<EngineConfig['later_tools']>;

const isOne = (tool: string, name: string) => tool === name || (tool.startsWith('agent-vantle-') && tool.endsWith(`_${name}`));

interface Told {
  /** Stays the same object for as long as the text does. */
  source: object;
  text(): string;
}

/** What the agent was told: the person's messages with their notes, and the results of tools, skills among them. */
const told = (messages: readonly StoredMessage[]): Told[] =>
  messages.flatMap((message): Told | Told[] => {
    if (message.type === 'user') return { source: message, text: () => message.text };
    if (message.type !== 'assistant') return [];
    return message.content.flatMap((part): Told | Told[] => {
      if (part.type !== 'tool') return [];
      // A wrong name is answered with all that there are.
      return { source: part.state, text: () => (part.state.status === 'completed' ? `${part.name}\n${resultText(part)}` : part.name) };
    });
  });

interface Group {
  group: string;
  about: string;
  members: Tool[];
  names: string[];
}

/** Results run to megabytes, and every step of the model asks: a text is searched once for the same names. */
const searches = new WeakMap<object, { key: string; found: string[] }>();

/** What all of them begin with, such as a server's name: a text without it is not searched for each. */
const startOf = (names: readonly string[]): string =>
  names.reduce((start, name) => {
    let length = 0;
    while (length < start.length && start[length] === name[length]) length++;
    return start.slice(0, length);
  });

/** The groups of which a tool is named in the chat. */
function namedGroups(messages: readonly StoredMessage[], groups: readonly Group[]): Set<string> {
  const key = createHash('sha256')
    .update(JSON.stringify(groups.map(({ group, names }) => [group, names])))
    .digest('base64');
  const named = new Set<string>();
  for (const { source, text } of told(messages)) {
    let search = searches.get(source);
    if (search?.key !== key) {
      const words = text();
      const isNamed = ({ names }: Group) => words.includes(startOf(names)) && names.some((name) => words.includes(name));
      search = { key, found: groups.filter(isNamed).map(({ group }) => group) };
      searches.set(source, search);
    }
    for (const group of search.found) named.add(group);
  }
  return named;
}

const LISTED = 8;

/** The person's own tool servers are a group each, told of by the names of their tools. */
function serverGroups(tools: readonly Tool[]): Group[] {
  const own = new Set(tools.flatMap(({ server }) => (!server || server.startsWith('agent-vantle-') ? [] : server)));
  return [...own].map((group) => {
    const members = tools.filter(({ server }) => server === group);
    const listed = members.slice(0, LISTED).map(({ name }) => name.slice(group.length + 1));
    const about = `use the person's connected "${group}" (${listed.join(', ')}${members.length > LISTED ? ', ...' : ''})`;
    return { group, about, members, names: members.map(({ name }) => name) };
  });
}

/**
 * The tools that a request describes. A group comes as soon as one of its tools is named in the chat, by a skill for instance,
 * and stays: a list that shrinks would void the model's cache. The model can also ask for a group.
 */
export function describedTools(tools: readonly Tool[], configured: Groups, messages: readonly StoredMessage[]): Tool[] {
  const groups = Object.entries(configured).map(([group, { about, tools: names }]): Group => {
    const members = tools.filter(({ name }) => names.some((each) => isOne(name, each)));
    return { group, about, members, names: names.filter((name) => members.some((tool) => isOne(tool.name, name))) };
  });
  const known = [...groups, ...serverGroups(tools)].filter(({ members }) => members.length);
  const named = namedGroups(messages, known);
  const waiting = known.filter(({ group }) => !named.has(group));
  if (!waiting.length) return [...tools];
  const kept = new Set(waiting.flatMap(({ members }) => members));
  return [...tools.filter((tool) => !kept.has(tool)), moreTools(waiting)];
}

function moreTools(waiting: readonly Group[]): Tool {
  const ids = waiting.map(({ group }) => group);
  return {
    name: 'more_tools',
    otherNames: { groups: ['group', 'name', 'names', 'tools'] },
    action: 'more_tools',
    description: `You have more tools than these. This brings a group of them, ready to call in your next step. Use it before you work around a missing tool or say that something can't be done.
${waiting.map(({ group, about }) => `- ${group}: ${about}`).join('\n')}`,
    parameters: schema({ groups: { type: 'array', items: { type: 'string', enum: ids } } }, ['groups']),
    async run({ groups }) {
      const wanted = [groups].flat().map(String);
      const found = waiting.filter(({ group, names }) => wanted.some((each) => each === group || names.some((name) => each.endsWith(name))));
      if (!found.length) throw new ToolError(`There is no such group. There are: ${ids.join(', ')}.`, 'not_found');
      return { content: [{ type: 'text', text: `You have these tools from now on: ${found.flatMap(({ names }) => names).join(', ')}.` }] };
    },
  };
}
