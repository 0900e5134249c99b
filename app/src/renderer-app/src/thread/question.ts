/** A question of the agent, folded into the person's answer. */
import type { ToolPart } from '@agent-vantle/contract';
import type { AskedQuestion } from '@agent-vantle/ui/rows';

const RECOMMENDED = /\s*\(recommended\)\s*$/i;

function optionsOf(list: unknown): AskedQuestion['options'] {
  if (!Array.isArray(list)) return [];
  const options = list.flatMap((entry) => {
    const given = typeof entry?.label === 'string' ? entry.label : '';
    const label = given.replace(RECOMMENDED, '') || given;
    if (!label) return [];
    return [{ label, ...(entry.recommended === true || label !== given ? { recommended: true } : {}) }];
  });
  const first = options.findIndex((option) => option.recommended);
  return first > 0 ? [options[first]!, ...options.toSpliced(first, 1)] : options;
}

export function askedOf(part: ToolPart): AskedQuestion[] {
  const questions = part.input?.questions;
  if (!Array.isArray(questions)) return [];
  return questions.flatMap((entry) =>
    typeof entry?.question === 'string'
      ? [{ question: entry.question, options: optionsOf(entry.options), ...(entry.multiple === true ? { multiple: true } : {}) }]
      : [],
  );
}

/** The words given on this computer, else the labels that the step's output names. */
export function answerWords(part: ToolPart, asked: AskedQuestion[], answers: Readonly<Record<string, string>> = {}): string {
  const first = asked[0];
  if (!first) return '';
  const known = answers[part.id] ?? answers[first.question];
  if (known) return known;
  let output = part.output ?? '';
  for (const { question } of asked) if (question) output = output.replaceAll(question, ' ');
  return asked
    .flatMap(({ options }) => options.map((option) => option.label))
    .filter((label) => output.includes(label))
    .join(', ');
}
