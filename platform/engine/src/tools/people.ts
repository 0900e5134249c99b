/** Tools that ask others: a helper agent, or the person. */
import type { WireFormField } from '@agent-vantle/contract/wire';
import { type Tool, ToolError } from '../tool';
import { schema, text } from './input';

/**
 * The same `helpers` list fills the description, the enum and the check in `run`, so the names
 * offered to the model and the names accepted can't drift apart.
 */
export function subagentTool(helpers: { name: string; description: string }[]): Tool {
  return {
    name: 'subagent',
    otherNames: { agent: ['subagent_type', 'agent_type', 'name'] },
    action: 'subagent',
    description: `Hands a piece of work to a helper agent that starts fresh, without this conversation, and gives back its final report.

- For work that stands on its own, such as research with many reads. Do small things yourself. Helpers started in one step work at the same time.
- The helper knows only the prompt: give the goal, the facts found so far, the paths, the limits and what the report must hold. The person doesn't see the report.

Helpers:
${helpers.map((each) => `- ${each.name}: ${each.description}`).join('\n')}`,
    parameters: schema(
      {
        agent: { type: 'string', enum: helpers.map((each) => each.name) },
        description: { type: 'string', description: 'The task in 3 to 6 words, shown to the person.' },
        prompt: { type: 'string' },
      },
      ['agent', 'prompt'],
    ),
    async run(input, context) {
      const agent = text(input, 'agent');
      const prompt = text(input, 'prompt');
      // Names are compared exactly, capitals included. The error lists the valid ones, so the
      // model can call again with one of them.
      if (!helpers.some((each) => each.name === agent)) {
        throw new ToolError(`There is no helper "${agent}". There are: ${helpers.map((each) => each.name).join(', ')}.`, 'not_found');
      }
      if (!prompt.trim()) throw new ToolError('"prompt" is empty: the helper knows nothing but this text.', 'invalid_input');
      // Comes after both checks, so nobody is asked about a call that would fail anyway. The
      // resource is the helper's name: leave is asked for per helper, not for the tool as a whole.
      await context.permit({ action: 'subagent', resources: [agent], save: [agent] });
      // When the description is missing, blank or no string, the first 80 characters of the
      // trimmed prompt stand in for it. The helper itself gets the prompt untrimmed.
      const description = typeof input.description === 'string' && input.description.trim() ? input.description.trim() : prompt.trim().slice(0, 80);
      const report = await context.runHelper({ agent, description, prompt });
      return { content: [{ type: 'text', text: report.trim() || 'The helper ended without a report.' }] };
    },
  };
}

/**
 * Sent by the model, so the types are only partly proven: `questionsOf` checks the question text,
 * the options list and the labels. The flags arrive as sent, which is why `run` compares them with
 * `=== true` or `!== false`.
 */
interface Question {
  question: string;
  header?: string;
  options?: { label: string; description?: string; recommended?: boolean; harmless?: boolean }[];
  multiple?: boolean;
  custom?: boolean;
}

const MOST = 10;

/**
 * Throws at the first mistake, counting questions from 1 in its messages. Each question it returns
 * has an options list, which lets `run` use `each.options!`.
 */
function questionsOf(input: Record<string, unknown>): Question[] {
  const given = input.questions;
  const wrong = (message: string) => new ToolError(message, 'invalid_input');
  if (!Array.isArray(given) || !given.length) throw wrong('"questions" must be a list with at least one question.');
  if (given.length > MOST) throw wrong(`Ask at most ${MOST} questions at once.`);
  return given.map((each, index) => {
    if (typeof each?.question !== 'string' || !each.question.trim()) throw wrong(`Question ${index + 1} has no text in "question".`);
    // Missing or null options become an empty list, which later turns the question into one with a
    // typed answer.
    const options = each.options ?? [];
    if (!Array.isArray(options)) throw wrong(`"options" of question ${index + 1} must be a list.`);
    return {
      ...each,
      options: options.map((option) => {
        // A bare string counts as an option, too: "Yes" becomes { label: "Yes" }.
        const label = typeof option === 'string' ? option : option?.label;
        if (typeof label !== 'string' || !label.trim()) throw wrong(`An option of question ${index + 1} has no "label".`);
        return typeof option === 'string' ? { label } : option;
      }),
    };
  });
}

export const questionTool: Tool = {
  name: 'question',
  action: 'question',
  description: `Asks the person and waits for the answer. Use it when a wrong guess would be costly and nothing you can read settles the matter; otherwise decide yourself and say what you assumed.

- Put all open questions into one call, in the person's language. Offer 2 to 4 short options each; the one you advise comes first, with "recommended". They can also type an answer, so add no option such as "Other".
- Nobody may be there. After some minutes a recommended option is taken for them, if you marked it "harmless"; without the mark the question waits. Mark matters of taste and form. Never mark leave for something that lasts: to delete, overwrite, reset, send, publish, install, order or pay.`,
  parameters: schema(
    {
      questions: {
        type: 'array',
        minItems: 1,
        maxItems: MOST,
        items: schema(
          {
            question: { type: 'string' },
            header: { type: 'string', description: 'What it is about, in one to three words.' },
            options: {
              type: 'array',
              items: schema(
                {
                  label: { type: 'string' },
                  description: { type: 'string', description: 'What choosing it means.' },
                  recommended: { type: 'boolean' },
                  harmless: { type: 'boolean' },
                },
                ['label'],
              ),
            },
            multiple: { type: 'boolean' },
            custom: { type: 'boolean', description: 'Whether an answer may be typed (default true).' },
          },
          ['question', 'options'],
        ),
      },
    },
    ['questions'],
  ),
  async run(input, context) {
    const questions = questionsOf(input);
    await context.permit({ action: 'question', resources: ['*'], save: ['*'] });
    const fields = questions.map((each, index): WireFormField => {
      // The label doubles as the value, so the answer comes back in the words the model wrote. A
      // flag that isn't exactly `true`, such as the string "true", is dropped.
      const options = each.options!.map(({ label, description, recommended, harmless }) => ({
        value: label,
        label,
        ...(description && { description }),
        ...(recommended === true && { recommended }),
        ...(harmless === true && { harmless }),
      }));
      // A question without options must stay answerable: with `multiple: true`, `custom: false`
      // and no options it still becomes a "string" field with `custom: true`. The key carries the
      // position, and the answers are looked up by the same key below.
      return {
        key: `answer${index + 1}`,
        type: each.multiple === true && options.length ? 'multiselect' : 'string',
        ...(each.header && { title: each.header }),
        description: each.question,
        required: true,
        custom: each.custom !== false || !options.length,
        ...(options.length && { options }),
      };
    });
    // With a single question its header also becomes the title of the form; with several the title
    // stays empty, and each header stands at its own field.
    const { answer: given, automatic } = await context.ask({ title: questions.length === 1 ? (questions[0]!.header ?? '') : '', fields });
    const lines = questions.map((each, index) => {
      // An answer may be one value, a list or absent: "a" gives ["a"], ["a", "b"] stays as it is,
      // and undefined gives an empty list, shown as "(no answer)".
      const answer = [given[`answer${index + 1}`] ?? []].flat().filter(Boolean);
      return `${each.question}\n${answer.length ? answer.join('\n') : '(no answer)'}`;
    });
    // Put before the answers, so the model doesn't take them for the person's own words.
    if (automatic)
      lines.unshift('Nobody answered in time, so the options you recommended were taken. That is leave for nothing lasting. Tell the person what you assumed.');
    return { content: [{ type: 'text', text: lines.join('\n\n') }], ...(automatic && { metadata: { automatic } }) };
  },
};
