/*
 * Draws a foldable card that sums up a group of helper agents and lists each with its state and
 * time. Counts and times are worked out from the `agents` prop at each render, with `now` standing
 * in for ends that are not known. Only the fold is set from outside React's markup, by an effect
 * that follows whether any agent runs.
 */
import { useEffect, useRef } from 'react';
import { Icon } from '../icon';
import type { UiAgent } from '../rows';
import { useUiStrings } from '../strings';
import { clock, useNow } from './clock';

const known = (times: (number | undefined)[]) => times.filter((time) => time !== undefined);

/** Helper agents that work side by side. Open while one of them works. */
export function AgentsCard({ agents }: { agents: UiAgent[] }) {
  const strings = useUiStrings();
  const running = agents.filter(({ status }) => status === 'running').length;
  const isRunning = running > 0;
  const failed = agents.filter(({ status }) => status === 'error').length;
  const now = useNow(isRunning);
  const details = useRef<HTMLDetailsElement>(null);
  // Runs only when work starts or stops, so a person can fold the card in between and the ticking
  // clock won't open it again.
  useEffect(() => {
    details.current!.open = isRunning;
  }, [isRunning]);

  const starts = known(agents.map(({ startedAt }) => startedAt));
  const ends = known(agents.map(({ endedAt }) => endedAt));
  // Agents from 0 to 10 s and from 5 to 30 s, both finished, give 30 s: the span of the group, not
  // the sum.
  const until = isRunning || ends.length === 0 ? now : Math.max(...ends);
  const stateOf = { running: strings.working, error: strings.failed, ok: strings.activityDone };
  return (
    <details ref={details} className="av-agents">
      <summary>
        <Icon name={isRunning ? 'dots' : failed > 0 ? 'x' : 'check'} />
        <span className="av-number">
          {isRunning ? strings.agentsWorking(running, agents.length) : strings.agentsCount(agents.length)}
          {failed > 0 && ` · ${strings.stepsFailed(failed)}`}
          {starts.length > 0 && ` · ${clock(until - Math.min(...starts))}`}
        </span>
        <Icon name="chev-right" className="av-fold" />
      </summary>
      <ul>
        {agents.map(({ agentId, title, status, startedAt, endedAt }) => (
          <li key={agentId} data-status={status}>
            <span className="av-grow av-cut" dir="auto" title={title}>
              {title}
            </span>
            <span className="av-step__state">{stateOf[status]}</span>
            <span className="av-number">{startedAt === undefined ? '' : clock((endedAt ?? now) - startedAt)}</span>
          </li>
        ))}
      </ul>
    </details>
  );
}
