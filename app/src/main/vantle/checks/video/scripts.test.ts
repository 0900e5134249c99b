/** The scripts of the film skills, on films a few seconds long. */
import { execFileSync, spawnSync } from 'node:child_process';
import { linkSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findProgram } from '@agent-vantle/system/programs';
import { beforeAll, describe, expect, it } from 'vitest';

/**
 * Six levels up from this folder is the one that holds `app`, and `resources` lies beside it.
 */
const skills = join(import.meta.dirname, '../../../../../../resources/skills');
/**
 * All tests share this folder, and the programs run in it, so plain file names in their arguments
 * mean files here. A test that reuses a name replaces the file of an earlier one.
 */
const folder = mkdtempSync(join(tmpdir(), 'film-scripts-'));
const at = (name: string) => join(folder, name);
/**
 * Text is written as it stands, anything else as JSON.
 */
const write = (name: string, value: unknown) => writeFileSync(at(name), typeof value === 'string' ? value : JSON.stringify(value));
/**
 * spawnSync does not throw when the script fails, so tests can compare the status with the
 * message. Errors come after the normal output in `text`, whatever the order in which they were
 * printed.
 */
const python = (script: string, ...args: string[]) => {
  const { status, stdout, stderr } = spawnSync('python3', [join(skills, script), ...args], { cwd: folder, encoding: 'utf8' });
  return { status, text: stdout + stderr };
};
/**
 * Throws when ffmpeg fails, so a test stops at a sample film that could not be made and does not
 * blame the script for it.
 */
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-y', '-v', 'error', ...args], { cwd: folder });
/**
 * `--final` stands last because the first argument of each call is its value: the film.
 */
const check = (...args: string[]) => python('video-edit-director/scripts/qa_check.py', '--frames', '--final', ...args);
const film = (...args: string[]) => python('video-shotcraft/scripts/film.py', ...args);
const videotools = (...args: string[]) => python('footage-editing/scripts/videotools.py', ...args);

/**
 * Without both programs the tests are skipped, not failed.
 */
const equipped = ['ffmpeg', 'python3'].every((name) => findProgram(name));

beforeAll(() => {
  if (!equipped) return;
  mkdirSync(at('work'));
  // One photo lies and one stands, so that layouts meet both shapes.
  for (const [name, size] of Object.entries({ wide: '800x500', tall: '500x800' })) {
    ffmpeg('-f', 'lavfi', '-i', `mandelbrot=s=${size}:start_scale=0.4`, '-frames:v', '1', `${name}.jpg`);
  }
  // Longer than the single card of 1.5 s that it is laid under as a voice below, which is what
  // makes that case fail.
  ffmpeg('-f', 'lavfi', '-i', 'sine', '-t', '3', 'long.wav');
  // Vitest runs a function that beforeAll returns once the tests are over.
  return () => rmSync(folder, { recursive: true, force: true });
});

describe.runIf(equipped)('a film from photos', () => {
  // Also used alone in the cases below, each of which spoils one thing about it.
  const card = { seconds: 1.5, layout: 'card', ground: 'ink', photos: ['tall.jpg'], join: 'fade', text: { title: "It's yours" } };
  const shots = [
    { id: 'one', seconds: 1.5, photos: ['wide.jpg'], move: 'left', text: { title: 'One loaf.', size: 'xl' } },
    { seconds: 1, layout: 'pair', photos: ['wide.jpg', 'tall.jpg'] },
    card,
  ];
  // `changes` replaces whole fields: a case that gives `shots` drops all three of the usual ones.
  const board = (changes = {}) => write('work/film.json', { size: [720, 720], music: { mood: 'bright', tempo: 120 }, shots, ...changes });

  it('passes its own checks', () => {
    board();
    // 1.5, 1 and 1.5 s make 4.00 s, so the fade into the last shot must not shorten the film.
    expect(film('render', 'work/film.json', '-o', 'film.mp4').text).toContain('film.mp4: 4.00 s, 720x720');
    // Rendering writes the scene map as well, and the check after it reads that file, so these
    // steps can't change places.
    expect(readFileSync(at('work/scene-map.csv'), 'utf8')).toContain('0.000,1.500,one,One loaf.');
    expect(check('film.mp4', '--scene-map', 'work/scene-map.csv')).toEqual({ status: 0, text: expect.stringContaining('all checks passed') });
    expect(film('sheet', 'film.mp4', '-o', 'work/looks/film.jpg', '--at', '0,1.6,3').text).toContain('0.00 s, 1.60 s, 3.00 s');
    // The film ends at 4 s. A moment after its end has to fail and be named, even though the other
    // one asked for exists.
    expect(film('sheet', 'film.mp4', '-o', 'work/looks/film.jpg', '--at', '1,9')).toEqual({ status: 1, text: expect.stringContaining('no picture at 9.00 s') });
  }, 180_000);

  it.each<[string, object, string]>([
    ['a missing photo', { shots: [{ seconds: 1, photos: ['gone.jpg'] }] }, 'shots[0]: there is no file gone.jpg'],
    ['a voice that would be cut off', { shots: [card], voice: 'long.wav' }, 'voice: long.wav lasts 3.0 s'],
    ['a photo too many', { shots: [{ ...card, layout: 'pair' }] }, 'shots[0].photos: pair takes 2'],
    ['an unreadable title', { shots: [{ ...card, text: { title: 'word '.repeat(60) } }] }, 'say it in fewer words'],
    ['letters that the font lacks', { shots: [{ ...card, text: { title: 'خبز' } }] }, 'choose another in look.display'],
  ])('says what is wrong with %s', (_name, changes, words) => {
    board(changes);
    // The status is compared too: a message alone would not show that the script gave up.
    expect(film('render', 'work/film.json', '-o', 'none.mp4', '--draft')).toEqual({ status: 1, text: expect.stringContaining(words) });
  });
});

it.runIf(equipped)('writes what was said, to be read or as subtitles', () => {
  // Stands in for the recogniser, which comes with the video tools.
  write(
    'faster_whisper.py',
    `from types import SimpleNamespace as Some
class WhisperModel:
    def __init__(self, *_args, **_options): pass
    def transcribe(self, *_args, **_options):
        return iter([Some(start=3661.25, end=3663, text=" We stay with Hofer.")]), Some(duration=3700, language="en")
`,
  );
  const hear = (out: string) => {
    const script = join(skills, 'footage-editing/scripts/videotools.py');
    execFileSync('python3', [script, 'transcribe', 'a.m4a', '-o', out], { cwd: folder, env: { ...process.env, PYTHONPATH: folder } });
    return readFileSync(at(out), 'utf8');
  };
  // 3661.25 s are 1 h, 1 min and 1.25 s. The text to read drops the fraction, the subtitles below
  // keep it as `,250`, and both lose the space with which the recogniser begins.
  expect(hear('said/a.txt')).toBe('[1:01:01] We stay with Hofer.\n');
  expect(hear('said/a.srt')).toBe('1\n01:01:01,250 --> 01:01:03,000\nWe stay with Hofer.\n\n');
});

describe.runIf(equipped)('the checks of a film', () => {
  // `-shortest` ends the film with its shorter track; the silent source has no end of its own and
  // would otherwise never stop.
  const render = (name: string, picture: string, sound = 'sine=r=48000,volume=3,atrim=0:5') =>
    ffmpeg('-f', 'lavfi', '-i', picture, '-f', 'lavfi', '-i', sound, '-pix_fmt', 'yuv420p', '-preset', 'ultrafast', '-shortest', name);
  const moving = 'testsrc2=s=720x1280:r=24:d=5';

  // Each row spoils one thing, and `undefined` takes the usual sound. The bars, for example, come
  // from cutting the picture to 900 lines and setting it 190 down in 1280, which leaves 190 black
  // above and below. The dark ending is looked for as `2.` without decimals, since the fade runs
  // from 2.5 to 2.6 s and the exact start of black is left open.
  it.each<[string, string, string | undefined, string]>([
    ['opens in black', `${moving},fade=in:st=0.8:d=0.1`, undefined, 'x the film opens with'],
    ['stands still', 'smptebars=s=720x1280:r=24:d=5', undefined, 'x nothing moves from 0.0 to 5.0 s'],
    ['has bars', `${moving},crop=720:900,pad=720:1280:0:190`, undefined, 'x black bars all the time'],
    ['falls silent', moving, 'sine=r=48000,volume=3,atrim=0:2,apad=whole_dur=5', 'x no sound at all from 2.0 to 5.0 s'],
    ['ends in the dark', `${moving},fade=out:st=2.5:d=0.1`, undefined, '["black", 2.'],
    ['is silent', moving, 'anullsrc=r=48000', 'x the film has a sound track, but it is silent'],
    ['is a draft', 'testsrc2=s=360x640:r=24:d=5', undefined, 'x 360x640 is a draft'],
  ])('find that it %s', (name, picture, sound, finding) => {
    render(`${name}.mp4`, picture, sound);
    expect(check(`${name}.mp4`)).toEqual({ status: 1, text: expect.stringContaining(finding) });
  });

  it('find a picture that ends before its sound, or breaks off', () => {
    // No `-shortest` here: the picture lasts 5 s and the sound 8, and the gap has to show as a
    // still from 5.0 to 8.0. `+faststart` puts the index at the front of the file, so that the
    // half made below can still be opened.
    ffmpeg(...['-f', 'lavfi', '-i', moving, '-f', 'lavfi', '-i', 'sine=r=48000,volume=3,atrim=0:8'], '-movflags', '+faststart', 'early.mp4');
    expect(check('early.mp4').text).toContain('["still", 5.0, 8.0]');
    const bytes = readFileSync(at('early.mp4'));
    writeFileSync(at('half.mp4'), bytes.subarray(0, bytes.length / 2));
    expect(check('half.mp4').text).toContain('x the film breaks off');
  });

  it('take an upright recording of a phone for what it shows, whatever its name', () => {
    render('lying.mp4', 'testsrc2=s=1280x720:r=24:d=5');
    // `-c copy` leaves the pictures lying as they are and only adds the note to turn them. The
    // name begins with a dash and has a colon, so ffmpeg needs `./` before it: it would take the
    // dash for an option and the part before the colon for a protocol.
    ffmpeg('-i', 'lying.mp4', '-c', 'copy', '-metadata:s:v', 'rotate=90', './-12:30.mp4');
    // The equals sign ties the name to its option; as a word of its own it would look like another
    // option. For videotools below, `--` does the same job.
    const { text } = python('video-edit-director/scripts/qa_check.py', '--final=-12:30.mp4');
    expect(text).toContain('1280x720');
    expect(text).not.toContain('black bars');
    expect(videotools('probe', '--', '-12:30.mp4').text).toContain('"width": 720, "height": 1280');
  });

  it('hold its words against the clock and the facts', () => {
    render('words.mp4', moving);
    // Scene a gives one second for seven words. In scene b, 7,50 is allowed as 7.50, so a decimal
    // comma has to count as a point, while 1987 is allowed nowhere.
    write('map.csv', 'start,end,scene,text\n0,1,a,"seven words are more than one reads"\n1,5,b,"Only 7,50 since 1987"\n');
    const { text } = check('words.mp4', '--scene-map', 'map.csv', '--allow-numbers', '7.50');
    // Compares all lines that report a fault, so a third one would fail the test as well.
    expect(text.match(/^x .*/gm)).toEqual([expect.stringContaining('too short to read 7 words'), expect.stringContaining('"1987" on the screen')]);
  });
});

it.runIf(equipped)(
  'cuts speech between the words, and moves their times along',
  () => {
    ffmpeg('-f', 'lavfi', '-i', 'testsrc2=s=320x240:r=25:d=6', '-f', 'lavfi', '-i', 'sine=r=48000,atrim=0:6', '-pix_fmt', 'yuv420p', 'talk.mp4');
    // Start, end and word, in seconds. There are two things to take out: the `Um`, and the pause
    // from 1.9 to 4.
    const words = [
      [0.5, 0.9, 'Um'],
      [1, 1.4, 'Good'],
      [1.5, 1.9, 'bread.'],
      [4, 4.4, 'Good'],
      [4.5, 5, 'day.'],
    ];
    write('work/transcript.json', { file: 'talk.mp4', language: 'en', words });
    expect(videotools('tighten', 'work/transcript.json', '-o', 'work/edit.json').text).toContain('2 clips, 2.3 s of 5.0 s');
    expect(videotools('cut', 'work/edit.json', '-o', 'cut.mp4').text).not.toContain('cut through');
    const captions = JSON.parse(readFileSync(at('work/captions.json'), 'utf8')) as [number, number, string][];
    // The first clip moves its words 0.92 s forward, so `Good` goes from 1 to 0.08 and `bread.`
    // from 1.5 to 0.58. The second moves them by 2.8 s, which takes 4 to 1.2 and 4.5 to 1.7.
    expect(captions.map(([start, , word]) => [start, word])).toEqual([
      [0.08, 'Good'],
      [0.58, 'bread.'],
      [1.2, 'Good'],
      [1.7, 'day.'],
    ]);

    const edit = JSON.parse(readFileSync(at('work/edit.json'), 'utf8')) as { clips: { to: number }[]; cut_words: number };
    expect(edit.cut_words).toBe(0);
    // 1.7 lies inside `bread.`, which lasts from 1.5 to 1.9. The cut has to report that word, and
    // the captions then hold the other three.
    edit.clips[0]!.to = 1.7;
    write('work/edit.json', edit);
    expect(videotools('cut', 'work/edit.json', '-o', 'cut.mp4').text).toContain('1 words are cut through');
    expect(videotools('captions', 'cut.mp4', '-o', 'captions.mp4').text).toContain('3 words in');

    // A recording is never replaced; what is replaced stays whole under any other name it has.
    const recording = readFileSync(at('talk.mp4'));
    // For `cut` the recording is the source that the edit names, for `voice` it is the input
    // itself. The `./` makes sure that the same file is known under another spelling.
    for (const command of [
      ['cut', 'work/edit.json'],
      ['voice', 'talk.mp4'],
    ]) {
      expect(videotools(...command, '-o', './talk.mp4')).toEqual({ status: 1, text: expect.stringContaining('such as talk-2.mp4') });
    }
    expect(readFileSync(at('talk.mp4')).equals(recording)).toBe(true);
    // A hard link is a second name for the same file. Writing into cut.mp4 in place would change
    // before.mp4 too, so its bytes stay the same only if a new file takes over the name.
    linkSync(at('cut.mp4'), at('before.mp4'));
    const before = readFileSync(at('before.mp4'));
    videotools('voice', 'talk.mp4', '-o', 'cut.mp4');
    // The second value shows that cut.mp4 did change; without it the first would prove nothing.
    expect([readFileSync(at('before.mp4')).equals(before), readFileSync(at('cut.mp4')).equals(before)]).toEqual([true, false]);
    // No hidden draft may be left behind, neither by the refused commands nor by those that
    // worked.
    expect(readdirSync(folder).filter((name) => name.startsWith('.'))).toEqual([]);
  },
  30_000,
);

it.runIf(equipped)('takes only the sounds out of speech that are no words in its language, and leaves repetitions to the reader', () => {
  // A word starts every quarter of a second and lasts 0.2 s, so `äh,`, the sixth, runs from 1.25
  // to 1.45.
  const words = 'Um acht kommt der Arzt, äh, ich will ich will gehen'.split(' ').map((word, index) => [index / 4, index / 4 + 0.2, word]);
  write('work/german.json', { file: 'talk.mp4', language: 'de', words });
  expect(videotools('tighten', 'work/german.json', '-o', 'work/german-edit.json').text).toContain('said twice: "ich will"');
  const { clips } = JSON.parse(readFileSync(at('work/german-edit.json'), 'utf8')) as { clips: { says: string; from: number; to: number }[] };
  // `Um` was taken out of the English speech above but is a word in German, so it stays. The
  // repetition stays as well and is only reported.
  expect(clips.map(({ says }) => says)).toEqual(['Um acht kommt der Arzt,', 'ich will ich will gehen']);
  // Nothing is left of the sound between them, which lasts from 1.25 to 1.45.
  expect([clips[0]!.to, clips[1]!.from]).toEqual([1.25, 1.45]);
});

it.runIf(equipped)('reports the health of the tools as one line, whatever is missing', () => {
  const { status, text } = videotools('health', '--no-model');
  // Only the last line is parsed, so other output may come before it, and toMatchObject lets the
  // report hold further entries.
  expect([status, JSON.parse(text.trim().split('\n').at(-1)!)]).toMatchObject([
    0,
    { ffmpeg: { ok: true }, ffmpeg_filters: { ok: true }, python: { ok: true } },
  ]);
});

// Each skill carries its own copy of programs.py. A change to one has to be made in the other, to
// the letter.
it.runIf(equipped)('finds ffmpeg by the same rules in both skills', () => {
  const [one, other] = ['video-shotcraft', 'footage-editing'].map((skill) => readFileSync(join(skills, skill, 'scripts/programs.py'), 'utf8'));
  expect(one).toBe(other);
});
