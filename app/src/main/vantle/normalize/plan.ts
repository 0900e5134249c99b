/** The chat's plan: read from the plan tool's calls, one after the other. */
import type { Message, Todo, TodoStatus, ToolPart } from '@agent-vantle/contract';
import { fields, list, str } from './values';

/** The plan tool, bare or with its tool server's prefix. */
export const TODO_TOOL = /(?:^|_)todo_update$/;
const TODO_STATUSES: readonly TodoStatus[] = ['pending', 'in_progress', 'completed', 'cancelled'];

export function normaliseTodos(input: unknown): Todo[] {
  return list(fields(input).todos, 50)
    .map(fields)
    .map((item, index) => ({
      id: str(item.id, 40) || String(index + 1),
      content: str(item.content, 500).trim(),
      status: TODO_STATUSES.find((status) => status === item.status) ?? 'pending',
    }))
    .filter((item) => item.content);
}

const stepKey = (item: Todo) => item.content.toLowerCase().replace(/\s+/g, ' ').trim();

/** A plan after an update: steps that the agent dropped stay in their place, done or crossed out. */
export function keepSteps(previous: Todo[], next: Todo[]): Todo[] {
  const nextKeys = new Set(next.map(stepKey));
  if (!previous.some((item) => nextKeys.has(stepKey(item)))) return next;
  const result = [...next];
  let cursor = -1;
  for (const item of previous) {
    const place = result.findIndex((other) => stepKey(other) === stepKey(item));
    if (place >= 0) {
      cursor = place;
      continue;
    }
    let id = item.id;
    while (result.some((other) => other.id === id)) id = `k${id}`;
    cursor += 1;
    result.splice(cursor, 0, { ...item, id, status: item.status === 'completed' ? 'completed' : 'cancelled' });
  }
  return result;
}

export function todosFromMessages(messages: Message[]): Todo[] {
  return (
    messages
      .flatMap((message) => message.parts)
      .filter((part): part is ToolPart => part.kind === 'tool' && part.status !== 'error' && TODO_TOOL.test(part.tool))
      // An update that is still being written says nothing yet.
      .filter((part) => Array.isArray(part.input.todos))
      .reduce<Todo[]>((plan, part) => keepSteps(plan, normaliseTodos(part.input)), [])
  );
}
