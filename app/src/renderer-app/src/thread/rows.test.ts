import type { Message, ToolPart } from '@agent-vantle/contract';
import type { ThreadRow } from '@agent-vantle/ui/rows';
import { describe, expect, it } from 'vitest';
import { recordedChats } from '../dev/fixtures';
import { answer, ended, FOLDER, person, says, step, thinks } from '../dev/fixtures/recording';
import type { LiveMessage } from './live';
import { buildRows, createRowBuilder, type RowOptions } from './rows';

const options: RowOptions = {
  showReasoning: true,
  directory: FOLDER,
  labels: { stopped: 'Stopped.', cutOff: 'Cut off.', failed: 'Failed.', resumed: 'Resumed.' },
};
const build = (history: Message[], more: Partial<RowOptions> = {}, live: LiveMessage[] = []) => buildRows(history, live, { ...options, ...more });
const tools = (rows: ThreadRow[]) => rows.filter((row) => row.kind === 'tool');
const writing = (id: string, text: string, more: Partial<LiveMessage> = {}): LiveMessage => ({
  id,
  role: 'assistant',
  parts: [{ kind: 'text', text, done: false, ordinal: 0 }],
  streaming: true,
  createdAt: 1,
  ...more,
});

describe('what the person sees', () => {
  it.each([
    ['<harness_note>Carry on.</harness_note>', []],
    ['<harness_note>The app restarted (an update) while you were working.</harness_note>', [{ kind: 'system', message: 'Resumed.' }]],
    ['Do it\n\n<work_mode>\nResearch.\n</work_mode>\n', [{ kind: 'user', text: 'Do it' }]],
    ['Use it (action 123e4567-e89b-12d3-a456-426614174000) now', [{ kind: 'user', text: 'Use it now' }]],
    ['See\n\nAttached private workspace files (2):\n[{"name":"a.pdf"},{"name":"b.csv"}]', [{ kind: 'user', text: 'See\n\nAttached: a.pdf, b.csv' }]],
    ['See\n\nAttached private workspace files (2):\nnot a list', [{ kind: 'user', text: 'See' }]],
    [
      'See\n\n(Attached, too large to send inline, saved at: /srv/a, b.csv, /srv/c.zip. Open them with your tools.)\n\n<work_mode>\nX.\n</work_mode>',
      [{ kind: 'user', text: 'See', chips: ['a, b.csv', 'c.zip'] }],
    ],
  ])('of %j', (text, rows) => {
    expect(build([person(text)])).toMatchObject(rows);
  });

  it('joins neighbouring texts, and counts only texts that say something', () => {
    const message = answer(says('One'), says('Two'), step('read', {}), says(''), step('read', {}), says('Three'));
    const texts = build([message]).filter((row) => row.kind === 'assistant');
    expect(texts.map(({ id, text }) => [id, text])).toEqual([
      [`${message.id}:t0`, 'One\n\nTwo'],
      [`${message.id}:t1`, 'Three'],
    ]);
  });

  it('goes on in the same sentence where an answer was cut off at its size limit', () => {
    const history = [
      person('One'),
      answer(says('It rai')),
      { ...answer(thinks('Hm'), says('ns.')), continues: true as const },
      person('Two'),
      answer(says('Yes')),
    ];
    const texts = (rows: ThreadRow[]) => rows.flatMap((row) => ('text' in row ? row.text : []));
    const builder = createRowBuilder();
    expect(texts(builder(history, [], options))).toEqual(['One', 'Hm', 'It rains.', 'Two', 'Yes']);
    const more = [...history, person('Three'), answer(says('To'))];
    expect(texts(builder(more, [writing('w', 'day', { continues: true })], options))).toEqual(['One', 'Hm', 'It rains.', 'Two', 'Yes', 'Three', 'Today']);
  });

  it('words only the latest failure its own way', () => {
    const rows = build([ended('failed'), ended('interrupted'), ended('failed')], { errorMessage: 'The line is down.' });
    expect(rows.map((row) => 'message' in row && row.message)).toEqual(['Failed.', 'Stopped.', 'The line is down.']);
  });

  it('tells how to go on where nobody stopped the work, as long as the chat stands there', () => {
    const cutOff = { ...ended('interrupted'), cutOff: true } as Message;
    const words = (...history: Message[]) => build(history).map((row) => 'message' in row && row.message);
    expect([words(cutOff), words(cutOff, ended('interrupted'))]).toEqual([['Cut off.'], ['Stopped.', 'Stopped.']]);
  });

  it('draws a message that is stored and live once, in its place, as it streams', () => {
    const stored = answer(says('Half'));
    const rows = build([person('Go'), stored, person('And this')], {}, [writing(stored.id, 'Half an answer')]);
    expect(rows.map((row) => 'text' in row && row.text)).toEqual(['Go', 'Half an answer', 'And this']);
  });
});

describe('a step', () => {
  const row = (part: ToolPart, more: Partial<RowOptions> = {}) => tools(build([answer(part)], more))[0]!;

  it.each([
    ['edit', { path: `${FOLDER}/a/b.ts`, oldString: 'x\ny', newString: 'x\nz\nw' }, 'a/b.ts +2 \u22121'],
    ['edit', { filePath: '/else/b.ts', oldString: 'x', newString: 'x' }, '/else/b.ts'],
    ['write', { path: `${FOLDER}/b.ts`, content: 'x\n'.repeat(39) }, 'b.ts +40 \u22120'],
    ['agent-vantle-documents_document_read', { path: `${FOLDER}/b.docx` }, 'b.docx'],
    ['shell', { command: 'ls', description: '' }, 'ls'],
    ['webfetch', { url: 7 }, ''],
    ['notion_search', { query: 'x' }, ''],
  ])('%s %j reads %j', (tool, input, summary) => {
    expect(row(step(tool, input)).summary).toBe(summary);
  });

  // Where the project itself lies would otherwise decide which files are taken for working material.
  it('names its files from the project on', () => {
    const saved = `Saved: ${FOLDER}/out/plan.docx\nWord document: 3 block(s)`;
    expect(row(step('agent-vantle-documents_document_create', {}, saved)).files).toMatchObject([{ name: 'out/plan.docx' }]);
  });

  it('ignores case and separators of a folder on a drive', () => {
    expect(row(step('read', { path: 'c:/home/site/a.html' }), { directory: 'C:\\Home\\Site\\' }).summary).toBe('a.html');
  });

  it('hides secrets in its output, and leaves the text that a card is read from alone', () => {
    const secret =
      'API_KEY="abcdef1"\nDEBUG:APP_TOKEN=abcdef1\napi_key=abcdef1\nPIN_KEY=abc\nBearer abcdefghijklmnop\nghp_0123456789abcdef\n-----BEGIN RSA PRIVATE KEY-----\nx\n-----END RSA PRIVATE KEY-----';
    const masked = 'API_KEY="****"\nDEBUG:APP_TOKEN=****\napi_key=abcdef1\nPIN_KEY=abc\nBearer ****\nghp_****\n-----PRIVATE KEY (hidden)-----';
    expect(row(step('shell', {}, secret))).toMatchObject({ output: masked });
    expect(row(step('shell', {}, secret)).source).toBeUndefined();
    const proposal = `${'x'.repeat(9_000)} API_KEY=example1`;
    expect(row(step('agent-vantle-tasks_skill_propose', {}, proposal)).source).toBe(proposal);
  });

  it('shows the given answer to a question, and no wait as work', () => {
    const questions = [{ question: 'Which colour?', options: [{ label: 'Red' }, { label: 'Green (Recommended)' }] }];
    const asked = step('question', { questions }, 'Which colour? Green', { startedAt: 10, endedAt: 90_000 });
    expect(build([answer(asked)])).toMatchObject([
      { name: 'question', endedAt: 10 },
      { kind: 'user', text: 'Green', answer: { options: [{ label: 'Green', recommended: true }, { label: 'Red' }] } },
    ]);
    expect(build([answer(asked)], { answers: { [asked.id]: 'Blue' } })[1]).toMatchObject({ text: 'Blue' });
    expect(build([answer({ ...asked, status: 'running' })])).toHaveLength(1);
  });

  it('shows each answer of a form with its own question', () => {
    const options = [{ label: 'Yes' }, { label: 'Yes, all' }];
    const questions = [
      { question: 'Sort?', options: [{ label: 'Yes (Recommended)' }, { label: 'No' }] },
      { question: 'Rename?', options },
      { question: 'Which names?', options: [] },
      { question: 'Else?', options },
    ];
    // The agent may mark the option it advises in its name, which the card doesn't repeat.
    const output = 'Sort?\nYes (Recommended)\n\nRename?\nYes, all\n\nWhich names?\nBy date\n\nElse?\n(no answer)';
    const asked = step('question', { questions }, output, { startedAt: 10, endedAt: 20 });
    const rows = build([answer(asked)], { answers: { [asked.id]: 'Yes; Yes, all; By date' } }).slice(1);
    expect(rows.map((row) => row.kind === 'user' && [row.answer?.question, row.text])).toEqual([
      ['Sort?', 'Yes'],
      ['Rename?', 'Yes, all'],
      ['Which names?', 'By date'],
    ]);
  });

  it('that designed a deck shows as done only with its PDF', () => {
    const input = { title: 'Tides', slides: [{ image: 'a.png' }, {}] };
    const deck = (output: string) => build([answer(step('agent-vantle-documents_presentation_create', input, output))])[1];
    expect(deck('a 7-slide deck\nSaved: out/t.pptx\nSaved: out/t.pdf')).toMatchObject({
      kind: 'deck',
      status: 'ok',
      slides: 7,
      pictures: 1,
      pptx: 'out/t.pptx',
    });
    expect(deck('Saved: out/t.pptx')).toMatchObject({ status: 'error', slides: 2 });
    const changed = build([answer(step('agent-vantle-documents_presentation_update', { path: 't.pptx' }, 'Saved: out/t.pptx'))]);
    expect(changed).toMatchObject([{ kind: 'tool', status: 'ok', files: [{ name: 'out/t.pptx' }] }]);
  });
});

describe('a video', () => {
  it('plays once in a turn: in the answer that names it last', () => {
    const render = step('shell', { command: 'ffmpeg -i in.mp4 out.mp4' }, '', { exit: 0 });
    const rows = build([answer(render, says('Watch `out.mp4` or https://films.example/out.mp4')), person('Thanks'), answer(render)]);
    expect(rows[0]).toMatchObject({ files: [], noPicture: true });
    expect(rows[1]).toMatchObject({ files: [{ name: 'out.mp4', url: '' }] });
    expect(rows[3]).toMatchObject({ files: [{ name: 'out.mp4' }] });
  });

  it('plays once when the agent also hands it over, beside another one', () => {
    const handOver = step('deliverables', { files: ['out/film.mp4', 'out/short.mp4'] }, 'ok');
    const render = step('shell', { command: 'ffmpeg -i a.mov out/film.mp4' }, '');
    const videos = (...parts: Parameters<typeof answer>) =>
      build([answer(...parts)]).flatMap((row) =>
        row.kind === 'tool' || row.kind === 'assistant' ? (row.files ?? []).map(({ name }) => [row.kind, name]) : [],
      );
    expect(videos(render, handOver, says('The film is `out/film.mp4`.'))).toEqual([
      ['tool', 'out/short.mp4'],
      ['assistant', 'out/film.mp4'],
    ]);
    expect(videos(render, says('The film is `out/film.mp4`.'), handOver)).toEqual([
      ['tool', 'out/film.mp4'],
      ['tool', 'out/short.mp4'],
    ]);
  });
});

it('a choice on the image card is no failure, and no step that was not taken promises a picture', () => {
  const ended = (code: string) => ({ status: 'error', error: { code, message: 'no' } }) as const;
  const made = step('media_generate', {}, '1. https://a.example/1.png');
  expect(build([answer(step('media_generate', {}, '', ended('permission_rejected')), made)])).toMatchObject([{ name: 'media_generate', status: 'ok' }]);
  expect(build([answer(step('flux_generate_image', {}, '', ended('permission_denied')))])[0]).not.toHaveProperty('image');
  expect(build([answer(step('media_generate', {}, '', ended('tool_failed')))])[0]).toHaveProperty('image');
});

describe('creations of a creative connector', () => {
  const queued = step(
    'magnific_images_generate',
    { count: 1 },
    '{"creations":[{"identifier":"abc1","status":"queued"},{"identifier":"abc2","status":"queued"}]}',
  );
  const finished = (id: string) => ({
    identifier: id,
    status: 'done',
    webUrl: `https://www.magnific.com/c/${id}`,
    results: { url: `https://cdn.magnific.com/${id}/full.png` },
  });
  const waited = step('magnific_wait', {}, JSON.stringify({ results: [finished('abc1'), finished('abc2')] }));

  it('stand where they were asked for, without their links in the answer', () => {
    const rows = build([answer(queued, waited, says('Both are done.\n- [First](https://www.magnific.com/c/abc1)\nYours: https://www.magnific.com/c/abc2.'))]);
    expect(rows[0]).toMatchObject({
      files: [{ creation: 'abc1', kind: 'image' }, { creation: 'abc2' }],
      link: { label: 'Open in Magnific' },
      image: { count: 2 },
    });
    expect(rows[1]).toMatchObject({ files: [] });
    expect(rows[2]).toMatchObject({ text: 'Both are done.' });
  });

  it('keep their place running while the turn goes on, and no longer', () => {
    const open = step('magnific_wait', {}, '', { status: 'running' });
    expect(build([answer(queued, open)])[0]).toMatchObject({ status: 'running' });
    expect(build([answer(queued, open), person('Never mind')])[0]).toMatchObject({ status: 'ok' });
  });
});

describe('while an answer streams', () => {
  it('every other row stays the same object', () => {
    const history = recordedChats().flatMap(({ messages }) => messages);
    const rows = createRowBuilder();
    const before = rows(history, [writing('live', 'The')], options);
    const after = rows(history, [writing('live', 'The tide')], options);
    expect(after.filter((row, index) => row !== before[index])).toMatchObject([{ id: 'live:t0', text: 'The tide' }]);
  });

  it('rows of a history that was read again stay the same objects', () => {
    const history = recordedChats().flatMap(({ messages }) => messages);
    const rows = createRowBuilder();
    const before = rows(history, [], options);
    expect(rows(structuredClone(history), [], options).every((row, index) => row === before[index])).toBe(true);
  });
});

it('gives every row of the recorded chats an id of its own', () => {
  for (const { messages, session } of recordedChats()) {
    const ids = build(messages).map((row) => row.id);
    expect(new Set(ids).size, session.title).toBe(ids.length);
  }
});
