import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Message } from '@agent-vantle/contract';
import { findProgram } from '@agent-vantle/system/programs';
import { afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { CheckHost, SentPrompt, TurnChecks } from '../../host/options';
import { createVideo } from '.';
import { type CriticMessages, RUBRIC } from './critic';
import type { FilmTools } from './judge';

const resourcesDir = join(import.meta.dirname, '../../../../../../resources');
const shots = mkdtempSync(join(tmpdir(), 'film-shots-'));
/**
 * Encodes a 3-second portrait clip with a test picture. `sound` is the start of an ffmpeg filter
 * chain, to which the cut to 3 seconds is added, so it must not end in a comma.
 */
const film = (name: string, sound = 'sine=f=220:r=48000,volume=3') => {
  const source = ['-f', 'lavfi', '-i', 'testsrc2=s=720x1280:r=24:d=3', '-f', 'lavfi', '-i', `${sound},atrim=0:3`];
  execFileSync('ffmpeg', ['-y', '-v', 'error', ...source, '-pix_fmt', 'yuv420p', '-preset', 'ultrafast', join(shots, name)]);
};

/**
 * A plan that passes GATE 4. Its one beat fills the 3 seconds of the clips, its cue at 1 s lies
 * inside them, and `delivery.final` is the path that `deliver` writes.
 */
const PLAN = {
  brief: { goal: 'Twenty guests', platform: 'Reel' },
  type: 'event-recap',
  concept: 'The bread walks from the oven to the table.',
  look: { palette: { '#112233': 'ground' }, fonts: 'Fraunces' },
  beats: [{ id: 'b1', start: 0, end: 3, intent: 'hook', technique: 'full photo' }],
  cues: [{ word: 'hot', t: 1, beat: 'b1', required_visual: 'steam rises from the loaf', verify_question: 'Is there steam?' }],
  delivery: { final: 'deliveries/film.mp4' },
};

/** The person has set the chat to video work. */

describe.runIf(findProgram('ffmpeg'))('a film job', () => {
  let folder: string;
  // The clock that the checks see. File times come from the real clock, so a test that moves this
  // one ahead must also move the times of files that are to count as new.
  let now: number;
  let busy: boolean;
  let messages: Message[];
  let asked: { url: string; messages: CriticMessages }[];
  let scores: Record<string, number>;
  let events: string[];
  // The checks hold this very object, so a test can take a tool away by replacing a method on it.
  let tools: FilmTools;
  let models: Record<string, { name: string; attachment?: boolean }>;
  let checks: TurnChecks;
  const at = (name: string) => join(folder, name);
  const write = (name: string, value: unknown) => {
    mkdirSync(join(at(name), '..'), { recursive: true });
    writeFileSync(at(name), typeof value === 'string' ? value : JSON.stringify(value));
  };
  // Changes replace whole top-level fields: a new `delivery` keeps nothing of the old one.
  const plan = (changes = {}) => write('work/video-plan.json', { ...PLAN, ...changes });
  const log = () => readFileSync(at('work/RUN-LOG.md'), 'utf8');
  /** Delivers a film as if it had been rendered now. */
  const deliver = (name = 'good.mp4') => {
    // Writes all that a judgement needs beside the film: notes, looks and the edit. The notes are
    // written from scratch, so whatever the app had added to them is gone.
    mkdirSync(at('deliveries'), { recursive: true });
    writeFileSync(at('deliveries/film.mp4'), readFileSync(join(shots, name)));
    write('deliveries/NOTES.md', 'Rules: x, recipe: y\n');
    write('work/looks/film.png', 'x');
    write('work/edit.json', { clips: [1], rendered: 'x', cut_words: 0 });
  };

  // The message joins the history before `prepare` runs, since the checks read the history through
  // the host. Returned is what the agent is told along with it.
  const say = (text: string, changes: Partial<SentPrompt> = {}) => {
    messages = [...messages, { id: `u${messages.length}`, role: 'user', text, parts: [] } as unknown as Message];
    return checks.prepare!({ chat: 'c', text, folder, files: [], mode: 'video', model: null, ...changes });
  };
  const chat = (text: string) => say(text, { mode: 'general' });
  let answer = '';
  // Ends a turn in which the agent used these tools, in this order, and then said `answer`, if
  // there is one. No tools means that it did no work. `answer` stays set for later turns until the
  // test changes it.
  const turn = async (...used: string[]) => {
    const steps = used.map((tool, index) => ({ kind: 'tool', id: `t${index}`, tool, status: 'completed', input: {} }));
    const parts = [...steps, ...(answer ? [{ kind: 'text', text: answer, done: true }] : [])];
    messages = [...messages, { id: `a${messages.length}`, role: 'assistant', parts } as unknown as Message];
    const verdict = await checks.completed!('c');
    // A note goes into the history as a message of the user role in its marker, so that the next
    // turn can be seen as the reply to it.
    if (verdict?.note)
      messages = [
        ...messages,
        { id: `n${messages.length}`, role: 'user', text: `<harness_note>${verdict.note}</harness_note>`, parts: [] } as unknown as Message,
      ];
    return verdict?.note;
  };

  // The clips are encoded once for all tests, as that is slow. Vitest runs the returned function
  // after the last test.
  beforeAll(() => {
    film('good.mp4');
    film('quiet.mp4', 'sine=f=220:r=48000,volume=0.001');
    return () => rmSync(shots, { recursive: true, force: true });
  });

  beforeEach(() => {
    // The temp folder can be a symlink, as on macOS; the resolved path is the same one that a
    // program started in it would report.
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'film-job-')));
    answer = '';
    // The clock starts at the real time because it is compared with the times of files that the
    // tests write.
    [now, busy, messages, asked, events] = [Date.now(), false, [], [], []];
    // Full marks for every key of the rubric. A test lowers one of them to make the critic object.
    scores = Object.fromEntries(RUBRIC.map((key) => [key, 5]));
    models = { 'vantle-flash': { name: 'F' }, 'vantle-pro': { name: 'P' } };
    tools = {
      resolveBinaries: () => ({ ffmpeg: null, ffprobe: null, whisper: null, ytdlp: null, model: null }),
      pythonBin: () => 'python3',
      videotoolsScript: 'videotools.py',
      installShims: () => {},
      shimDir: '/tools/bin',
      qaCheckScript: join(resourcesDir, 'skills/video-edit-director/scripts/qa_check.py'),
      env: () => ({}),
    };
    // The getters read the variables above when they are called, so a test can change `busy`,
    // `messages` or `models` in the middle of a job. The calls with an effect each leave a line
    // with its own prefix in `events`, in the order in which they came.
    const host: CheckHost = {
      log: (line) => events.push(line),
      now: () => now,
      settings: () => ({ model: 'vantle-flash' }) as ReturnType<CheckHost['settings']>,
      rootOf: (chat) => chat,
      isBusy: () => busy,
      hasTool: () => false,
      folder: async () => folder,
      history: async () => ({ messages }),
      plan: () => [],
      steer: async (_chat, note) => void events.push(`steer: ${note}`),
      profile: () => '',
      askSmall: async () => null,
      models: () => models,
      relay: () => ({ origin: 'http://relay', token: 'secret', close: async () => {} }),
      setModel: async (_chat, model) => void events.push(`model: ${model}`),
      prepareSkill: (_chat, skill) => void events.push(`prepare: ${skill}`),
      note: (_chat, { file, faults, more }) => void events.push(`told: ${file} ${JSON.stringify(faults)} ${more}`),
      needTool: (_chat, kit) => void events.push(`need: ${kit}`),
      connectors: async () => [{ id: 'magnific', name: 'M', app: 'x', status: 'expired', error: null, tools: null, retrying: false, since: null }],
    };
    // Answers in the shape of a chat completion. It says yes once for each picture it was sent,
    // and takes `scores` as they are at that moment, so that a test can change a mark between two
    // turns.
    const critic = async (url: unknown, init?: RequestInit) => {
      const { messages: sent } = JSON.parse(String(init?.body)) as { messages: CriticMessages };
      asked.push({ url: String(url), messages: sent });
      const cues = sent[0].content.filter(({ type }) => type === 'image_url').map((_image, index) => ({ n: index + 1, yes: true, why: '' }));
      return Response.json({ choices: [{ message: { content: JSON.stringify({ scores, cues, picture_issues: [] }) } }] });
    };
    // New checks for each test: nothing they remember of a job reaches the next one.
    checks = createVideo({ tools, resourcesDir, fetch: critic as typeof fetch })(host);
  });
  afterEach(() => rmSync(folder, { recursive: true, force: true }));

  // One job through all its stages: a plan that is refused and then passes, the build, a film with
  // a stage of the skill still open, a failed judgement, and a pass.
  it('leads from the request to a film that counts', async () => {
    const told = await say('Make a video of our bread');
    for (const part of [
      'Video rules:\n- The plan',
      'You are the director',
      '`film` is "/tools/bin/film"',
      'Not working: magnific (sign-in expired)',
      'Video job (director)',
    ])
      expect(told).toContain(part);
    // Planning moves the chat to the stronger model. The list is compared whole, so a stray log
    // line would fail here too.
    expect(events).toEqual(['model: vantle-pro']);
    plan({ beats: [] });
    expect(await turn('write')).toMatch(/GATE 4 .*\n- plan\.beats is empty/s);
    plan();
    expect(await turn('write')).toContain('GATE 4 passed');
    // Once the plan has passed, the chat goes back to the model of the settings.
    expect(events.slice(1)).toEqual(['model: vantle-flash']);

    // No film is there yet, so the turn is answered with the instructions for the build.
    expect(await turn('read')).toContain('You are the build stage now');
    deliver();
    // Without the looks a stage of the skill is open, and the app refuses before it judges. This
    // does not use up a fix round: the next failure is still round 1.
    rmSync(at('work/looks'), { recursive: true });
    expect(await turn('shell')).toContain('The footage-editing skill is not complete yet, so the app has not judged the video.');
    deliver();
    // A mark below 4 fails the film by itself, whatever the total is.
    scores.hook = 2;
    expect(await turn('shell')).toMatch(/QA by the app FAILED \(fix round 1 of 4\)\.\n.*\n1\. rubric hook 2\/5\n/s);
    expect(asked[0]!.url).toBe('http://relay/v1/chat/completions');
    expect(asked[0]!.messages[0].content).toHaveLength(3); // words, stills, the cue

    scores.hook = 5;
    deliver();
    expect(await turn('shell')).toBeUndefined();
    expect(log()).toMatch(/critic -> done after 0 min \(GATE 9 passed: cues 1\/1, rubric 50\/50\)\n$/);
    // One fix round for the one failed judgement; the refusal for the open stage is not in the
    // count.
    expect(JSON.parse(readFileSync(at('work/run-summary.json'), 'utf8'))).toMatchObject({ result: 'PASS', qa_check: 'PASS', rubric: 50, fix_rounds: 1 });
    expect(readFileSync(at('deliveries/NOTES.md'), 'utf8').match(/<!-- app-qa -->/g)).toHaveLength(1);
    // The app adds its result to the plan and leaves the agent's own fields in place.
    expect(JSON.parse(readFileSync(at('work/video-plan.json'), 'utf8'))).toMatchObject({ concept: PLAN.concept, qa: { by: 'app', qa_check: 'PASS' } });
  });

  /** A job that builds, and has a film to judge. */
  async function building(name?: string) {
    // Ends with the film delivered but not judged: the next `turn` of the test is the one that
    // judges it.
    await say('Make a video of our bread');
    plan();
    expect(await turn('write')).toContain('GATE 4 passed');
    deliver(name);
  }

  // The same film is not sent to the critic twice: `asked` stays at one.
  it('leaves a finished film alone when the person says thanks', async () => {
    await building();
    expect(await turn('shell')).toBeUndefined();
    now += 60_000;
    expect(await chat('Thanks, what does rye mean?')).toBe('');
    expect(await turn()).toBeUndefined();
    expect(asked).toHaveLength(1);
  });

  // The film file stays as it was; the changed plan is enough for a new judgement, which now
  // passes because the mark was raised.
  it('judges a film that failed again when only what is beside it has changed', async () => {
    await building();
    scores.hook = 2;
    expect(await turn('shell')).toContain('QA by the app FAILED');
    scores.hook = 5;
    plan({ concept: `${PLAN.concept} Told anew.` });
    expect(await turn('write')).toBeUndefined();
    expect(readFileSync(at('deliveries/QA-HARNESS.md'), 'utf8')).toContain('Result: PASS');
  });

  it('measures the film itself, and tells the person what is wrong when the agent leaves it at that', async () => {
    // Notes of the person's own, outside the deliveries. They must come through unchanged even
    // when the delivery's notes are missing.
    write('NOTES.md', 'Call Ada back\n');
    await building('quiet.mp4');
    // A volume of 0.001 is 60 dB down, so the finding may speak of the loudness or of a track
    // without sound; either will do.
    expect(await turn('shell')).toMatch(/1\. qa_check: (?:loudness is|the film has a sound track)/);
    const told = () => events.filter((event) => event.startsWith('told'));
    expect(told()).toEqual([]);
    rmSync(at('deliveries/NOTES.md'));
    expect(await turn('shell')).toContain('deliveries/NOTES.md is missing');
    expect(readFileSync(at('NOTES.md'), 'utf8')).toBe('Call Ada back\n');
    // The agent claims success and does nothing more. The faults then go to the person, once,
    // though two such turns follow.
    answer = 'The film is perfect.';
    expect(await turn()).toBeUndefined();
    expect(await turn()).toBeUndefined();
    expect(told()).toEqual([expect.stringMatching(/^told: deliveries\/film\.mp4 \[\["(?:level|mute)"\]\] 1$/)]);
  });

  it('plans a second film anew, or goes on with the first when the person does', async () => {
    await building();
    expect(await turn('shell')).toBeUndefined();
    now = Date.now() + 60_000;
    // Puts the files one second after the moved clock, so that they count as made after the
    // person's latest message. `utimesSync` takes seconds, hence the division.
    const later = (...names: string[]) => {
      for (const name of names) utimesSync(at(name), now / 1000 + 1, now / 1000 + 1);
    };
    // A change to the first film needs no new plan: the next delivery is judged at once under the
    // old one.
    expect(await say('Make it louder')).toMatch(/You are the director.*that of an earlier film/s);
    deliver();
    later('deliveries/film.mp4');
    expect(await turn('shell')).toBeUndefined();
    expect(asked).toHaveLength(2);

    now += 60_000;
    // Words of the first film, which the second doesn't have.
    write('work/scene-map.csv', 'start,end,scene,text\n0,40,a,"1987"\n');
    expect(await say('And now a film on our cakes')).toContain('that of an earlier film');
    // Nothing was made yet for the second film, so the agent is neither sent back nor is the first
    // film judged again.
    expect(await turn('read')).toBeUndefined();
    plan({ concept: 'A cake that loses one slice after the other.', delivery: { final: 'deliveries/cake.mp4' } });
    later('work/video-plan.json');
    expect(await turn('write')).toContain('GATE 4 passed');
    expect(await turn('read')).toContain('You are the build stage now');
    // Still two: the new plan has passed, but the first film is not taken for the result of the
    // second job.
    expect(asked).toHaveLength(2);
    deliver();
    // `deliver` writes to the path of the first plan, so the file is moved to where the second
    // plan wants it.
    renameSync(at('deliveries/film.mp4'), at('deliveries/cake.mp4'));
    later('deliveries/cake.mp4');
    expect(await turn('shell')).toBeUndefined();
    expect(asked).toHaveLength(3);
    expect(log()).toMatch(/GATE 9 passed.*\n$/);
  });

  // The file made here is not the one that the plan names. It is judged all the same, being newer
  // than the person's message.
  it('judges an earlier film that is made again, though the last one still has its faults', async () => {
    await building('quiet.mp4');
    expect(await turn('shell')).toContain('fix round 1');
    now = Date.now() + 60_000;
    await say('Make the one from yesterday again');
    writeFileSync(at('deliveries/yesterday.mp4'), readFileSync(join(shots, 'quiet.mp4')));
    utimesSync(at('deliveries/yesterday.mp4'), now / 1000 + 1, now / 1000 + 1);
    expect(await turn('shell')).toContain('QA by the app FAILED');
    answer = 'It is perfect.';
    // Three idle turns lead to one message to the person, and it names the newer film, not the one
    // of the plan.
    for (let idle = 0; idle < 3; idle++) await turn();
    expect(events.filter((event) => event.startsWith('told'))).toEqual([expect.stringContaining('deliveries/yesterday.mp4')]);
    now += 60_000;
    const judged = asked.length;
    await chat('Thank you');
    expect(await turn('read')).toBeUndefined();
    expect(asked).toHaveLength(judged);
  });

  // With the stronger model blind to pictures there is no critic. The agent is told the measured
  // faults but not that the critic is lacking, since it can't mend that. When nothing else is
  // left, the rounds end with a pass as far as measured.
  it('asks for no more rounds than help where no other model sees pictures', async () => {
    models['vantle-pro']!.attachment = false;
    await building('quiet.mp4');
    const note = await turn('shell');
    expect(note).toContain('1. qa_check: ');
    expect(note).not.toContain('critic could not');
    deliver();
    expect(await turn('shell')).toBeUndefined();
    expect(readFileSync(at('deliveries/NOTES.md'), 'utf8')).toContain('QA by the app: PASS as far as measured');
    expect(await turn()).toBeUndefined();
  });

  // A missing Python doesn't count as a fault of the film: the app asks for the tools, and the
  // film waits. After `toolReady` the next turn judges it, though the agent did nothing in that
  // turn.
  it('judges the waiting film once the tools are there', async () => {
    await building();
    tools.pythonBin = () => null;
    expect(await turn('shell')).toContain('press Install');
    expect(events).toContain('need: video');
    now += 600_000;
    tools.pythonBin = () => 'python3';
    checks.toolReady!('c', 'video');
    expect(await turn()).toBeUndefined();
    expect(log()).toContain('GATE 9 passed');
  });

  // Here no `toolReady` comes. General messages don't drop the waiting film, and the request to
  // install is not repeated while the tools are still missing.
  it('judges it also when the person has written meanwhile', async () => {
    await building();
    tools.pythonBin = () => null;
    expect(await turn('shell')).toContain('press Install');
    await chat('Thanks, I will install them later');
    expect(await turn()).toBeUndefined();
    tools.pythonBin = () => 'python3';
    await chat('They are there now');
    expect(await turn()).toBeUndefined();
    expect(log()).toContain('GATE 9 passed');
  });

  it('judges a film anew whose check was broken off', async () => {
    await building();
    // Not awaited, so that the check can be broken off while it runs. The log line shows that it
    // has begun.
    const first = turn('shell');
    // The person stops the chat while the film is measured.
    await expect.poll(() => log()).toContain('-> critic');
    checks.broken!('c');
    // The broken check ends without a note and without asking the critic. It must not count as a
    // judgement, so the next turn starts over.
    expect(await first).toBeUndefined();
    expect(asked).toEqual([]);
    expect(await turn()).toBeUndefined();
    expect(log()).toContain('GATE 9 passed');
  });

  // The fifth refusal says that it was the last, and then the turn may end. A new message of the
  // person opens the planning again.
  it('asks a stalled plan four times, then gives up on it', async () => {
    await say('Make a video of our bread');
    plan({ beats: [] });
    for (let round = 1; round <= 4; round += 1) expect(await turn('write')).toContain('GATE 4 (the plan)');
    expect(await turn('write')).toContain('after 4 rounds');
    expect(await turn()).toBeUndefined();
    expect(await say('Go on')).toContain('You are the director');
  });

  // A question or a refusal without any step ends the turn. Steps without a plan bring GATE 4, but
  // only once if the agent then does nothing, and a closing question to the person lets even a
  // faulty plan rest.
  it('ends its turn in peace when no work on the film was done, or the agent waits for the person', async () => {
    await say('Make a video of our bread');
    for (const said of ['Which bread should it show?', 'I will not make that.']) {
      answer = said;
      expect(await turn()).toBeUndefined();
    }
    answer = 'It will be lovely.';
    expect(await turn('skill', 'read')).toContain('GATE 4');
    expect(await turn()).toBeUndefined();
    plan({ beats: [] });
    answer = 'The plan is there. Which music do you want?';
    expect(await turn('write')).toBeUndefined();
    now = Date.now() + 60_000;
    expect(await chat('Never mind the video, write me a text for the window')).toContain('Only when this message is about it');
    answer = 'Summer sale: everything light.';
    expect(await checks.completed!('c')).toBeUndefined();
    // It is taken up again as soon as the agent works on it.
    now = Date.now() - 1000;
    // The clock was set back a second, so that the plan written next is newer than this message
    // and counts as work on it.
    await chat('ok, do the video after all');
    plan({ beats: [] });
    answer = 'The plan is ready.';
    expect(await turn('write')).toContain('GATE 4');
  });

  // A question about films in general mode starts no job. Loading the skill doesn't either; the
  // next step after it does, and the instructions are then steered into the running turn.
  it('leaves other work to the other checks, until the agent sets out to make a film', async () => {
    expect(await say('Wie lang soll ein Film sein?', { mode: 'general' })).toBe('');
    expect(await checks.completed!('c')).toBeUndefined();
    busy = true;
    const part = { kind: 'tool', id: 't', tool: 'skill', status: 'completed', input: { name: 'video-director' } } as const;
    const seen = (step: object) => checks.observe!({ type: 'turn.part', sessionId: 'c', at: now, data: { messageId: 'm', part: step } } as never, null);
    seen(part);
    expect(await checks.completed!('c')).toBeUndefined();
    seen({ ...part, id: 't2', tool: 'read', input: {} });
    // Steering happens in the background after `observe` has returned, so the test polls for it.
    await expect.poll(() => events.at(-1)).toContain('You are the director');
    busy = false;
    plan({ beats: [] });
    expect(await turn('skill', 'write')).toContain('GATE 4');

    busy = true;
    now += 30 * 60_000;
    // Two events past the budget must give one warning.
    for (let seen = 0; seen < 2; seen += 1) checks.observe!({ type: 'turn.started', sessionId: 'c', at: now, data: {} } as never, null);
    await expect.poll(() => events.filter((event) => event.includes('more than twice its 15-minute budget')).length).toBe(1);
  });
});
