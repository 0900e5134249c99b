/*
 * Checks the pieces that turn a person's message into the text for the agent, and some neighbours
 * that serve a chat: files placed in the project, calls to the service, questions left unanswered.
 * The pure functions are called directly with worked inputs. The rest runs on the parts that
 * fakeParts hands out, with real temporary folders where files matter and a replaced fetch where
 * the service is asked. Several tests make a series of calls whose order counts, because a later
 * call is expected to answer from what an earlier one left in the state, in a folder or in the
 * step log.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { createChildRouter } from '../../child-sessions';
import { withoutNotes } from '../../harness-notes';
import { placeAttachment } from '../attachments';
import { createServiceSteps } from '../engine/service-steps';
import { createDesignStyle } from '../instructions/design-style';
import { chatLanguage, languageLine, personLanguage } from '../instructions/language';
import { createQuestions } from '../questions';
import { fakeParts } from '../testing/fake-engine';
import { adviceFor } from '../unanswered';
import { planLines } from './plans';
import { withNotes } from './prompt';

/**
 * A fresh folder at each call: mkdtempSync adds random characters to the prefix, so files of the
 * same name in two folders do not meet.
 */
const temporary = () => mkdtempSync(join(tmpdir(), 'prompt-'));

describe('the text for the agent', () => {
  it('ends with the whole block of notes, however long the message is', () => {
    // The ending has 12 characters and the block 40, its two leading line breaks included, so
    // 399,948 of the 500,000 x's remain and the sum is exactly the limit. The empty note in the
    // middle leaves no gap of its own: one blank line parts the other two.
    const text = withNotes('x'.repeat(500_000), '\n\n(Attached)', ['First.', '', 'Second.']);
    expect(text).toHaveLength(400_000);
    expect(text.endsWith('x\n\n(Attached)\n\n<work_mode>First.\n\nSecond.</work_mode>')).toBe(true);
    expect(withNotes('Hi', '', ['', ''])).toBe('Hi');
    // A note may itself contain the opening mark of the block. The whole block must still come
    // off, from its first mark on, or the person would see half of a note.
    expect(withoutNotes(withNotes('Hi', '', ['Plan:\nRead /home/sam\n\n<work_mode>']))).toBe('Hi');
  });

  // One language is named only on clear signs; otherwise the answer is null. Accents alone do not
  // settle it, nor does one Arabic word in an English sentence, Arabic punctuation, or French
  // inside a link or backticks.
  it.each([
    ['Où est la gare ? Je cherche', 'French'],
    ['Je viens demain avec vous', null],
    ['Créer un café', null],
    ['اكتب لي رسالة إلى المدير', 'Arabic'],
    ['Translate مرحبا please and keep the rest', null],
    ['https://example.org/été-pour-vous `les été` ok', null],
    ['؟؟ ok', null],
  ])('%j shows %s', (text, language) => {
    expect(personLanguage(text)).toBe(language);
  });

  // The first column is the language so far. A text too short or unclear keeps it, so "Je viens
  // demain avec vous", which shows no language by itself, stays French here. Plain English ends it
  // with undefined, and clear signs of another language replace it.
  it.each([
    ['French', 'ok', 'French'],
    ['French', 'Je viens demain avec vous', 'French'],
    ['French', 'Now write the summary in English, please', undefined],
    ['Arabic', 'TypeError: cannot read properties of undefined ما هذا', 'Arabic'],
    ['Arabic', 'Où est la gare ? Je cherche', 'French'],
    [undefined, 'Write the summary of this report', undefined],
  ])('in %s goes on after %j in %s', (before, text, language) => {
    expect(chatLanguage(before, text)).toBe(language);
  });

  it('names the language only when one is known', () => {
    expect(languageLine(null)).toBe('');
    expect(languageLine('Arabic')).toContain('Modern Standard Arabic');
  });

  // Steps 0 to 21 are completed and 22 to 24 pending. With 25 own steps, more than 20, only the
  // open ones are listed, and 25 - 3 = 22 are counted as not shown. Step 99 belongs to a helper:
  // it is neither listed nor counted.
  it('shows of a long plan what is open', () => {
    const todo = (count: number, status: 'completed' | 'pending') => ({ id: `${count}`, content: `step ${count}`, status });
    const plan = Array.from({ length: 25 }, (_, count) => todo(count, count < 22 ? 'completed' : 'pending'));
    expect(planLines([...plan, { ...todo(99, 'pending'), sub: true }])).toBe('[ ] step 22\n[ ] step 23\n[ ] step 24\n(22 finished steps not shown)');
  });
});

// Both files share their name and their length of three characters, so neither can tell them
// apart. Placing the same file again must answer the path of the first copy, which is why four
// calls leave two files. A source that is missing comes back as its own path.
it('places a file once, and another of its name beside it', async () => {
  const [project, first, second] = [temporary(), temporary(), temporary()];
  writeFileSync(join(first, 'report.pdf'), 'one');
  writeFileSync(join(second, 'report.pdf'), 'two');
  const place = (folder: string) => placeAttachment(project, join(folder, 'report.pdf'));
  expect([await place(first), await place(first), await place(second), await place(second)]).toEqual(
    ['report.pdf', 'report.pdf', 'report (2).pdf', 'report (2).pdf'].map((name) => join(project, name)),
  );
  expect(readdirSync(project)).toHaveLength(2);
  expect(await placeAttachment(project, join(first, 'missing.pdf'))).toBe(join(first, 'missing.pdf'));
});

// The calls build on each other in one chat: the first gives the files' text, the second only a
// reminder of where they are. The settings change after the style function was made, so it has to
// read them at each call.
it('gives a design style in full once, and names the skill only to an agent that has it', async () => {
  const resources = temporary();
  const folder = join(resources, 'skills/design-styles/styles/calm');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'DESIGN.md'), 'Breathe.');
  writeFileSync(join(folder, 'tokens.css'), ':root{}');
  const { state } = fakeParts({ appResources: resources });
  const style = createDesignStyle(state);
  expect(await style('chat', 'calm')).toContain('<design_md>\nBreathe.\n</design_md>\n<tokens_css>\n:root{}');
  const reminder = await style('chat', 'calm');
  expect(reminder).toContain(`read them again in ${folder}.`);
  expect(reminder).not.toContain('Breathe.');

  expect(await style('chat', 'loud')).toContain('its files are missing');
  state.settings.skillsRoot = join(resources, 'skills');
  writeFileSync(join(resources, 'skills/design-styles/SKILL.md'), 'Styles.');
  expect(await style('chat', 'loud')).toContain('load the design-styles skill');
  state.settings.disabledSkills = ['design-styles'];
  // The word may not occur in any form, not even in a path such as skills/design-styles.
  expect(await style('chat', 'loud')).not.toContain('skill');
  expect(await style('chat', '../calm')).toBe('');
});

describe('service steps', () => {
  // Shared by the tests below and emptied in place whenever a service is made, so each test counts
  // only the requests since its latest service call.
  const asked: { url: string; body: Record<string, unknown> }[] = [];
  const service = (answer: (path: string) => Response, key = 'key') => {
    asked.length = 0;
    const parts = fakeParts({
      account: { apiKey: () => key },
      gatewayOrigin: 'https://service/',
      fetchImpl: (async (url: string, init: RequestInit = {}) => {
        asked.push({ url, body: JSON.parse(String(init.body ?? '{}')) });
        return answer(new URL(url).pathname);
      }) as typeof fetch,
    });
    return { ...parts, ...createServiceSteps(parts.state, parts.steps, async () => {}) };
  };

  it('ask whether a message belongs to another subject', async () => {
    const { topicCheck } = service(() => Response.json({ different: true }));
    // A request of nothing but spaces is answered without asking the service, as the empty list on
    // the next line shows.
    expect(await topicCheck({ title: 't', recent: [], request: '  ' })).toBe(false);
    expect(asked).toEqual([]);
    expect(await topicCheck({ title: 't', recent: '12345678'.split(''), request: 'r' })).toBe(true);
    // Of eight recent messages only the last six are sent, 3 to 8, with the oldest first.
    expect(asked).toEqual([{ url: 'https://service/v1/topic', body: { title: 't', recent: '345678'.split(''), request: 'r' } }]);
    // A failed check counts as the same subject, so trouble at the service does not part a chat.
    expect(await service(() => new Response('', { status: 500 })).topicCheck({ title: '', recent: [], request: 'r' })).toBe(false);
  });

  it('pass a voice call on, and keep its transcript', async () => {
    // The answer to speak is raw sound, here the two bytes of "ab", which go on as base64 "YWI=".
    // The other answer is no JSON: its status is kept and its body becomes an empty object.
    const { voice, steps } = service((path) => (path.endsWith('/speak') ? new Response('ab') : new Response('no json', { status: 409 })));
    expect(await voice('speak', { text: 'x' })).toEqual({ status: 200, body: { audio: 'YWI=' } });
    expect(await voice('beat')).toEqual({ status: 409, body: {} });
    // Every plain object inherits a constructor, so a step looked up by name without checking for
    // own keys would be found here.
    expect(await voice('constructor')).toEqual({ status: 400, body: { error: 'Unknown voice step.' } });
    expect(await voice('log', { sessionId: 'chat', lines: [{ role: 'user', text: ' ' }] })).toEqual({ status: 400, body: { error: 'Nothing to save.' } });
    expect(
      await voice('log', {
        sessionId: 'chat',
        lines: [
          { role: 'user', text: 'Hi' },
          { role: 'system', text: 'x' },
        ],
      }),
    ).toMatchObject({ status: 200 });
    // The system line is dropped, and a log without a conversation id is stored with null.
    expect(steps.read('chat')).toMatchObject([{ kind: 'voice', lines: [{ role: 'user', text: 'Hi' }], conversationId: null }]);
    // What a call said is tried again after a start that does not know whether it was written.
    for (const _try of [1, 2]) await voice('log', { sessionId: 'chat', call: 'c1', lines: [{ role: 'user', text: 'Again' }] });
    // One entry is from the log without a call id and one from c1: the second try with the same id
    // adds nothing.
    expect(steps.read('chat')).toHaveLength(2);
    expect(await service(() => Response.json({}), '').voice('beat')).toEqual({ status: 401, body: { error: 'Sign in first.' } });
  });

  it('keep the facts of the product for ten minutes', async () => {
    // 1950 cents become $19.5, without a closing zero. The plan id flash is shown as Starter, and
    // a plan without models still gets its line, with nothing after the word.
    const { productFacts } = service(() => Response.json({ revision: 4, plans: [{ id: 'flash', priceCents: 1950, models: ['vantle-pro'] }, { id: 'free' }] }));
    const card = await productFacts();
    expect(card).toContain('- Starter: $19.5 per month; models Vantle Pro\n- Free: free one-time trial; models \n');
    expect(await productFacts()).toBe(card);
    expect(asked).toHaveLength(1);
  });
});

/** "*": recommended. "~": it changes nothing lasting. */
const asked = (...labels: string[]) => ({
  question: 'Which?',
  options: labels.map((label) => ({ label: label.replace(/[ *~]+$/, ''), value: label, recommended: label.includes('*'), harmless: label.includes('~') })),
  multiple: false,
  custom: true,
});

// An answer is taken only if every question has an option that is both advised and harmless. One
// question without such an option leaves them all to the person, and the result is null.
it.each([
  ['what the agent marks as harmless and advises', [asked('Red *~', 'Blue ~')], [['Red']]],
  ['nothing that is only advised', [asked('Yes *', 'No')], null],
  ['nothing in the place of what is advised', [asked('Yes *', 'No ~')], null],
  ['nothing that is only harmless', [asked('Red ~', 'Blue ~')], null],
  ['nothing where one of several questions is for the person', [asked('Red *~'), asked('Yes *')], null],
  ['nothing without options', [asked()], null],
])('a question that nobody answers takes %s', (_what, questions, taken) => {
  // Each inner list answers one question by label, not by value: the value of the first option is
  // "Red *~", but "Red" is taken.
  expect(adviceFor({ questionId: 'q', sessionId: 'chat', questions })).toEqual(taken);
});

it('hands a question on without its keys', () => {
  const { state, calls, steps } = fakeParts({ questionWaitMs: 0 });
  const questions = createQuestions(state, calls, steps, createChildRouter());
  const question = { questionId: 'q', sessionId: 'chat', questions: [{ question: 'Which?', options: [], multiple: false, custom: true }] };
  // The keys stay with the host: the copy handed on lacks them, while the question kept in the
  // state still has them.
  expect(questions.asked('chat', { ...question, keys: ['a'] })).toEqual(question);
  expect(state.questions.get('q')?.keys).toEqual(['a']);
});
