/*
 * Checks the rules for plans, brands, spending, model choice and verdicts on small hand-made
 * inputs. The builders below return data that passes, and a case overrides the fields it is about,
 * so that a reported problem can be traced to them. Critic answers go through `parseCritic` before
 * they reach `verdict`, which tests the two together. Just the brand test touches the disk, in
 * temporary folders of its own. The tests share constants but change none of them, so they can run
 * in any order.
 */
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { withLinks } from '@agent-vantle/system/testing';
import { describe, expect, it } from 'vitest';
import { brandNote } from './brands';
import { parseCritic, RUBRIC } from './critic';
import { criticModel, directorModel } from './models';
import { planProblems } from './plan';
import type { CueFrame, QaRun } from './quality';
import { uncostedSpends } from './spends';
import { verdict } from './verdict';

/**
 * Doubles as the hook: it starts within the first second and its intent contains "Hook". A case
 * that replaces either field also loses the hook.
 */
const beat = (fields = {}) => ({ id: 'b1', start: 0.5, end: 4, intent: 'Hook: question', technique: 'full photo', ...fields });
/**
 * Lies inside the default beat (2 is between 0.5 and 4), and "counts" is a word of motion, so the
 * cue passes as it stands.
 */
const cue = (fields = {}) => ({ word: 'price', t: 2, beat: 'b1', required_visual: 'the price counts up', verify_question: 'Is it there?', ...fields });
/**
 * The empty list of cues is valid; leaving the field out would be a problem.
 */
const plan = (fields = {}) => ({
  brief: { goal: 'Twenty guests', platform: 'Reel' },
  type: 'promo-product',
  concept: 'The bread walks from the oven to the table.',
  look: { palette: { '#112233': 'ground' }, fonts: 'Fraunces' },
  beats: [beat()],
  cues: [],
  ...fields,
});

describe('the plan', () => {
  // Each row holds a name, the plan and the problems expected. The whole list is compared, in
  // order, so an extra problem fails a row too. The row with rubbish is looser: it asks that two
  // problems be among those found.
  it.each<[string, object | null, string[]]>([
    ['is missing', null, ['write work/video-plan.json (schema: references/plan-schema.md of the video-director skill)']],
    ['is complete', plan(), []],
    ['has no brief', plan({ brief: undefined }), ['plan.brief is missing']],
    ['begins late', plan({ beats: [beat({ start: 1.2 })] }), ['no hook beat starts in the first second']],
    ['stands still', plan({ beats: [beat({ start: 0, end: 8, technique: 'captions only' })] }), ['b1: 8 s of captions only (max static 6 s)']],
    ['may stand still', plan({ beats: [beat({ start: 0, end: 8, technique: 'captions only' })], profile_numbers: { max_static_s: 8 } }), []],
    ['names a beat twice', plan({ beats: [beat(), beat()] }), ['b1: duplicate beat id']],
    ['has a cue just after its beat', plan({ cues: [cue({ t: 4.3 })] }), []],
    ['has a cue outside its beat', plan({ cues: [cue({ t: 4.35 })] }), ['cue 1 "price": t 4.35 is outside beat b1 (0.5-4)']],
    ['has a cue of no beat', plan({ cues: [cue({ beat: undefined })] }), ['cue 1 "price": beat "" is not in plan.beats']],
    ['has a moving label', plan({ cues: [cue({ required_visual: 'a label pops in' })] }), []],
    ['names what is not meant', plan({ cues: [cue({ required_visual: 'no label, just the loaf' })] }), []],
    [
      'has a label that only stands there',
      plan({ cues: [cue({ required_visual: 'a label with the price' })] }),
      ['cue 1 "price": a label, chip, list or thumbnail does not perform a cue; make it happen on screen'],
    ],
    ['holds rubbish', plan({ beats: [null], cues: ['x'] }), expect.arrayContaining(['beats[0]: id is missing', 'cue 1: needs word and t'])],
  ])('%s', (_name, given, problems) => {
    // The cast lets through shapes that the type forbids, such as null in place of a beat.
    expect(planProblems(given as never)).toEqual(problems);
  });
});

withLinks('takes no brand that a link brings from elsewhere', () => {
  // One folder is the chat's own; the other stands for a place outside it that the link points to.
  const [folder, theirs] = [0, 1].map(() => mkdtempSync(join(tmpdir(), 'brands-'))) as [string, string];
  mkdirSync(join(folder, 'brands'));
  writeFileSync(join(folder, 'brands', 'own.json'), '{"tone":"calm"}');
  writeFileSync(join(theirs, 'config.json'), '{"auth":"1234"}');
  symlinkSync(join(theirs, 'config.json'), join(folder, 'brands', 'acme.json'));
  // The plain file is the control: it proves that brands in this folder are read, so the silence
  // about the linked one is not due to a wrong path.
  expect(brandNote(folder, 'own.json')).toContain('calm');
  // Neither the content behind the link nor the name of the brand may show up in the note.
  expect(brandNote(folder, 'acme.json')).not.toMatch(/1234|acme/);
});

it('sees generations whose cost was not looked up', () => {
  // Two image generations come before the lookup and are named once, without their prefix. The
  // video comes after it and is not named.
  expect(uncostedSpends(['magnific_images_generate', 'magnific_images_generate', 'magnific_simulate_cost', 'magnific_video_generate'])).toEqual([
    'images_generate',
  ]);
  // A lookup at the start covers what follows, and a tool that generates nothing is no spending.
  expect(uncostedSpends(['magnific_simulate_cost', 'magnific_images_generate', 'shell'])).toEqual([]);
});

it('chooses a director that costs no more, and a critic that is no relation', () => {
  // None of these has an `attachment` field, which counts as seeing pictures; an explicit false is
  // what denies it.
  const models = Object.fromEntries(['vantle-flash', 'vantle-pro', 'vantle-ultra'].map((id) => [id, { name: id }]));
  // For a flash maker, ultra is skipped as premium and boost is not in the map, which leaves pro.
  // A boost maker is premium itself, so ultra comes first.
  expect(['vantle-flash', 'vantle-boost'].map((maker) => directorModel(models, maker))).toEqual(['vantle-pro', 'vantle-ultra']);
  // A pro maker rules out pro and gets flash. Ultra belongs to neither family, so the first critic
  // in the list, pro, will do.
  expect(['vantle-pro', 'vantle-flash', 'vantle-ultra'].map((maker) => criticModel(models, maker))).toEqual(['vantle-flash', 'vantle-pro', 'vantle-pro']);
  // Pro can't see pictures here while the maker can, so the choice falls through to flash.
  expect(directorModel({ ...models, 'vantle-pro': { name: '', attachment: false } }, 'vantle-flash')).toBe('vantle-flash');
  // The one model there is sees no pictures, so there is no critic at all.
  expect(criticModel({ 'vantle-flash': { name: '', attachment: false } }, 'vantle-pro')).toBeNull();
});

describe('the verdict', () => {
  const qa: QaRun = { pass: true, setup: false, lines: [], args: [], faults: [] };
  // A null file stands for a frame that could not be extracted.
  const frame = (word: string, file: string | null = `/f/${word}.jpg`): CueFrame => ({ index: 0, cue: { word, t: 1 }, file });
  const scores = (changes = {}) => ({ ...Object.fromEntries(RUBRIC.map((key) => [key, 5])), ...changes });
  // Wraps the JSON in a sentence, as models often do, so the parser has to find it inside the
  // text.
  const critic = (answer: object, cues = 0) => parseCritic(`Here it is: ${JSON.stringify(answer)}.`, cues);

  it('orders what to mend', () => {
    // `yes` is the text 'true' and not a boolean, and must count as a no.
    const judged = critic(
      { scores: scores({ hook: 2, sound: 3, ending: 1 }), cues: [{ n: 1, yes: 'true', why: 'dark' }], picture_issues: ['face covered'] },
      1,
    );
    // Full marks are 50; hook, sound and ending lose 3, 2 and 4, which gives 41. The cue without a
    // frame still counts in `cuesTotal`. The rubric score of 1 ranks above the picture issue, the
    // scores of 2 and 3 below it.
    expect(verdict({ ...qa, pass: false, lines: ['- 3 s', 'x   too quiet'] }, judged, [frame('hot'), frame('cold', null)], ['the film is missing'])).toEqual({
      ...{ pass: false, cuesYes: 0, cuesTotal: 2, total: 41, faults: [], unseen: false },
      fixes: [
        'qa_check: too quiet',
        'the film is missing',
        '1 cue frame(s) could not be extracted',
        'cue "hot" at 1s is not visible (dark); frame hot.jpg',
        'rubric ending 1/5',
        'face covered',
        'rubric hook 2/5',
        'rubric sound 3/5',
      ],
    });
  });

  it('takes nothing on trust', () => {
    // 3.6 is rounded to 4 and 0 raised to 1. `JSON.stringify` drops the undefined ending, so this
    // also covers a missing score, which becomes 1.
    expect(critic({ scores: scores({ hook: 3.6, sound: 0, ending: undefined }) })?.scores).toMatchObject({ hook: 4, sound: 1, ending: 1 });
    expect(verdict(qa, critic({ scores: scores() }), [], []).pass).toBe(true);
    // A single 3 fails the film although the total is still 48 of 50.
    expect(verdict(qa, critic({ scores: scores({ hook: 3 }) }), [], []).pass).toBe(false);
    const unseen = { pass: false, unseen: true, fixes: ['the independent critic could not score this render'] };
    // An answer without JSON must fail as unseen and never pass for lack of complaints.
    expect(verdict(qa, parseCritic('I like it', 0), [], [])).toMatchObject(unseen);
  });
});
