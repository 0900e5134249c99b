/*
 * Draws a plan as a line of progress above an ordered list, where the line counts only some of the
 * steps and the list shows them all.
 */
import type { Todo } from '@agent-vantle/contract';
import { Icon } from '../icon';
import { useUiStrings } from '../strings';

/** The agent's plan. Steps of helper agents are listed, not counted. */
export function TodoList({ todos }: { todos: readonly Todo[] }) {
  const strings = useUiStrings();
  // Both numbers come from this one list, so done can not exceed the total; an empty plan gives 0
  // and 0.
  const counted = todos.filter(({ sub, status }) => !sub && status !== 'cancelled');
  const done = counted.filter(({ status }) => status === 'completed').length;
  return (
    <>
      <p className="av-hint av-number">{strings.planProgress(done, counted.length)}</p>
      <ol className="av-todos">
        {todos.map(({ id, content, status, sub }) => (
          <li key={id} data-status={status} className={sub ? 'is-sub' : undefined}>
            <span className="av-todos__mark">{status === 'completed' && <Icon name="check" />}</span>
            <span dir="auto">{content}</span>
            <span className="av-hidden">{strings.todoStatus[status]}</span>
          </li>
        ))}
      </ol>
    </>
  );
}
