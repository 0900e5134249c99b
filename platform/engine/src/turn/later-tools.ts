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

/**
 * The tools that a request describes. A group comes as soon as one of its tools is named in the chat, by a skill for instance,
 * and stays: a list that shrinks would void the model's cache. The model can also ask for a group.
 */
export function describedTools(tools: readonly Tool[], groups: Groups, messages: readonly StoredMessage[]): Tool[] {
  const texts = told(messages);
  const waiting = Object.entries(groups).flatMap(([group, { about, tools: names }]) => {
    const members = tools.filter(({ name }) => names.some((each) => isOne(name, each)));
    const isOpen = names.some((name) => texts.some((text) => text.includes(name)));
    return members.length && !isOpen ? [{ group, about, members, names: names.filter((name) => members.some((tool) => isOne(tool.name, name))) }] : [];
  });
  if (!waiting.length) return [...tools];
  const kept = new Set(waiting.flatMap(({ members }) => members));
  return [...tools.filter((tool) => !kept.has(tool)), moreTools(waiting)];
}

function moreTools(waiting: { group: string; about: string; names: string[] }[]): Tool {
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
