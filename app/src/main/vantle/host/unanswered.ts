/** What a question is answered with when nobody does: what the agent advised, where it says that this changes nothing lasting. */
import type { Question } from '@agent-vantle/contract';

/** The answers for all questions of a card; null when one of them is the person's alone. */
export function adviceFor({ questions }: Question): string[][] | null {
  const answers = questions.flatMap(({ options }) => options.find(({ recommended, harmless }) => recommended && harmless)?.label ?? []);
  return answers.length && answers.length === questions.length ? answers.map((label) => [label]) : null;
}
