/** A question of the agent, folded into the person's answer. */
import type { ToolPart } from '@agent-vantle/contract';
import type { AskedQuestion } from '@agent-vantle/ui/rows';

/** How a step tells that a question was left open. */
const NOBODY = /^\(no answer\)$/;
const RECOMMENDED = /\s*\(\s*recommended\s*\)\s*$/i;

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

/** What the step's output says after each question, in their order. */
function toldAnswers(output: string, asked: AskedQuestion[]): string[] {
  let from = 0;
  const starts = asked.map(({ question }) => {
    const at = question ? output.indexOf(question, from) : -1;
    if (at >= 0) from = at + question.length;
    return { at, end: from };
  });
  return starts.map(({ at, end }, index) => (at < 0 ? '' : output.slice(end, starts.slice(index + 1).find((next) => next.at >= 0)?.at)));
}

/** The agent's word for an option, as the card showed it. */
function shownLabel(line: string, { options }: AskedQuestion): string {
  const label = line.replace(RECOMMENDED, '');
  return options.some((option) => option.label === label) ? label : line;
}

/** For each question the words given on this computer, else the labels that the step's output names for it. */
export function answerWords(part: ToolPart, asked: AskedQuestion[], answers: Readonly<Record<string, string>> = {}): string[] {
  const [first] = asked;
  if (!first) return [];
  const known = answers[part.id] ?? answers[first.question];
  if (known && asked.length === 1) return [known];
  const told = toldAnswers(part.output ?? '', asked);
  const words = asked.map((question, index) => {
    const text = told[index]!;
    const lines = () => text.trim().split('\n\n')[0]!.replace(NOBODY, '').split('\n');
    if (text.startsWith('\n'))
      return lines()
        .map((line) => shownLabel(line, question))
        .join(', ');
    return question.options.flatMap(({ label }) => (text.includes(label) ? [label] : [])).join(', ');
  });
  return known && !words.some(Boolean) ? [known] : words;
}
