/** Tools for special work. Their descriptions cost every request, so the model gets them once such work comes up. */
import type { EngineConfig } from '@agent-vantle/contract/wire';
import { resultText } from '../model/messages';
import type { StoredMessage } from '../store/records';
import { type Tool, ToolError } from '../tool';
import { schema } from '../tools/input';

type Groups = NonNullable<EngineConfig['later_tools']>;

const isOne = (tool: string, name: string) => tool === name || (tool.startsWith('agent-vantle-') && tool.endsWith(`_${name}`));

/** What the agent was told: the person's messages with their notes, and the results of tools, skills among them. */
const told = (messages: readonly StoredMessage[]): string[] =>
  messages.flatMap((message) => {
    if (message.type === 'user') return message.text;
    if (message.type !== 'assistant') return [];
    // A wrong name is answered with all that there are.
    return message.content.flatMap((part) => (part.type === 'tool' ? [part.name, part.state.status === 'completed' ? resultText(part) : ''] : []));
  });

interface Group {
  group: string;
  about: string;
  members: Tool[];
  names: string[];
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
  const texts = told(messages);
  const groups = Object.entries(configured).map(([group, { about, tools: names }]): Group => {
    const members = tools.filter(({ name }) => names.some((each) => isOne(name, each)));
    return { group, about, members, names: names.filter((name) => members.some((tool) => isOne(tool.name, name))) };
  });
  const isOpen = ({ names }: Group) => names.some((name) => texts.some((text) => text.includes(name)));
  const waiting = [...groups, ...serverGroups(tools)].filter((group) => group.members.length && !isOpen(group));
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
