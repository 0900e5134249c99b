import type { Todo } from '@agent-vantle/contract';

export interface PlanStep {
  n: number;
  total: number;
  content: string;
}

/** The step that a plan has reached; null for a plan of one step and for one that is through. As in the plan's panel, steps of helpers don't count. */
export function planStep(plan: readonly Todo[]): PlanStep | null {
  const steps = plan.filter(({ sub, status }) => !sub && status !== 'cancelled');
  const current = steps.find(({ status }) => status === 'in_progress') ?? steps.find(({ status }) => status === 'pending');
  if (steps.length < 2 || !current) return null;
  const done = steps.filter(({ status }) => status === 'completed').length;
  return { n: Math.min(done + 1, steps.length), total: steps.length, content: current.content };
}
