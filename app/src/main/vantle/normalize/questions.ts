/** The agent's questions, and the person's answers as the engine takes them. */
import { LONGEST_ANSWER, type Question, type QuestionItem, type QuestionOption } from '@agent-vantle/contract';
import { fields, ID, list, str } from './values';

/**
 * Matches only at the end of a label, in any case: "Blue (Recommended)" ends in the marker,
 * "(recommended) Blue" does not.
 */
const RECOMMENDED = /\s*\(\s*recommended\s*\)\s*$/i;

/**
 * Turns a field's raw options into rows, at most 20, with the recommended one first. Only that one
 * carries the flag in the result.
 */
function questionOptions(options: unknown): QuestionOption[] {
  const rows = list(options, 20)
    .map(fields)
    .map((option) => {
      const given = str(option.label, 300);
      const description = str(option.description, 1000);
      // A label that is nothing but the marker keeps it, since it would otherwise be empty.
      // Without a value of its own the option answers with its full label: "Blue (Recommended)" is
      // shown as "Blue", and formAnswer sends back "Blue (Recommended)".
      return {
        label: given.replace(RECOMMENDED, '') || given,
        value: str(option.value, 300) || given,
        ...(description && { description }),
        ...(option.harmless === true && { harmless: true }),
        recommended: option.recommended === true || RECOMMENDED.test(given),
      };
    });
  const best = rows.findIndex((row) => row.recommended);
  const plain = rows.map(({ recommended: _, ...row }): QuestionOption => row);
  if (best < 0) return plain;
  return [{ ...(plain[best] as QuestionOption), recommended: true }, ...plain.filter((_, index) => index !== best)];
}

/**
 * Null for a form of another kind, or one without a string or multiselect field that has a key.
 * The questions and keys both come from the same filtered fields, so equal positions belong
 * together; formAnswer relies on that.
 */
export function questionFrom(form: unknown): Question | null {
  const record = fields(form);
  const kind = fields(record.metadata).kind;
  if (kind !== undefined && kind !== 'question') return null;
  const usable = list(record.fields, 10)
    .map(fields)
    .filter((field) => typeof field.key === 'string' && (field.type === 'string' || field.type === 'multiselect'));
  if (!usable.length) return null;
  const toolCallId = str(record.toolCallID, ID);
  return {
    questionId: str(record.id, ID),
    sessionId: str(record.sessionID, ID),
    questions: usable.map((field): QuestionItem => {
      const header = str(field.title, 300);
      return {
        question: str(field.description, 2000) || str(field.title, 2000),
        ...(header && { header }),
        options: questionOptions(field.options),
        multiple: field.type === 'multiselect',
        custom: field.custom !== false,
      };
    }),
    keys: usable.map((field) => field.key as string),
    ...(toolCallId && { toolCallId }),
  };
}

/** What the engine takes for a form: the chosen labels as their values, typed texts as they are. */
export function formAnswer(question: Question, answers: unknown): Record<string, string | string[]> {
  const given = list(answers);
  return Object.fromEntries(
    question.questions.map((item, index) => {
      // Each text is cut before it is compared with the labels. A text that equals no label is
      // passed on as typed.
      const chosen = list(given[index])
        .map((text) => String(text).slice(0, LONGEST_ANSWER))
        .filter(Boolean)
        .map((text) => item.options.find((option) => option.label === text)?.value ?? text);
      // A single-choice question gives one string even when several texts arrive: "a" and "b"
      // become "a, b".
      return [question.keys?.[index] ?? '', item.multiple ? chosen : chosen.join(', ')];
    }),
  );
}
