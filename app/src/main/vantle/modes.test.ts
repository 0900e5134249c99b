/*
 * Pins down how the wording of a request leads to a mode and to what the agent is then told. The
 * first tables feed plain text to `detectMode` and `requestedOutcome`, in English, French and
 * Arabic. The next group combines a detected mode with the one chosen and the one the chat already
 * has, then checks the hint built from such a decision. Expected hints are assembled from
 * `MODE_TABLE` itself, so rewording a workflow does not break these tests.
 */
import { describe, expect, it } from 'vitest';
import { paragraph } from './host/instructions/persona-text';
import { decideMode, detectMode, isModeId, MODE_TABLE, type ModeDecision, type ModeId, modeHint, requestedOutcome } from './modes';

describe('the mode of a request', () => {
  // Null means that nothing was recognised. "Undecoded apiary" contains "code" and "api" inside
  // longer words, which must not count. In the last row 4000 characters precede "debug the code",
  // and words that far in no longer matter.
  it.each<[string, ModeId | null]>([
    ['', null],
    ['How are you today?', null],
    ['Undecoded apiary', null],
    ['build a landing page', 'development'],
    ['Create the new one-page website with photos, images and a logo', 'development'],
    ['Je veux un site web avec affiche, visuel et logo', 'development'],
    ['اريد موقع', 'development'],
    ['```\nx\n```', 'development'],
    ['compare the latest poster 1080x1920', 'design'],
    ['compare the latest poster 1080X1920', 'research'],
    ['Two instagram stories', 'design'],
    ['Compare the sources of this article', 'research'],
    ['صمم لي شعار', 'design'],
    ['Rédige une légende', 'content'],
    // Equal scores: the earlier mode.
    ['debug the photo', 'development'],
    ['edit this video', 'video'],
    ['Make a video about our bakery', 'video'],
    ['make a video script', 'content'],
    ['write a storyboard for my video', 'content'],
    ['a design brief for an explainer video', 'design'],
    [`${'x '.repeat(2000)}debug the code`, null],
  ])('%j is %s', (text, mode) => {
    expect(detectMode(text)).toBe(mode);
  });

  // The thing asked for decides, not the mention of a video: "make a video thumbnail" wants media,
  // while "make a video description" wants text.
  it.each([
    ['Re-render the last part of my clip', 'edit_artifact'],
    ['caption this clip', 'edit_artifact'],
    ['Write a caption for my clip', 'write_copy'],
    ['Cut the costs. Then watch this video', 'write_copy'],
    ['Create three photos', 'generate_media'],
    ['make a video thumbnail', 'generate_media'],
    ['make a video description', 'write_copy'],
    ['make a summary of the video', 'write_copy'],
    ['اصنع لي فيديو عن القهوة', 'generate_media'],
    ['اصنع لي سكريبت فيديو', 'write_copy'],
    ['Peux-tu créer une belle vidéo', 'generate_media'],
    ['Peux-tu créer un titre de vidéo', 'write_copy'],
    ['A shot list, scene by scene', 'storyboard_text'],
    ['The style guide', 'design_spec'],
  ])('%j wants %s', (text, outcome) => {
    expect(requestedOutcome(text)).toBe(outcome);
  });
});

/** What an agent with every tool is told. */
const workflow = (mode: ModeId) => paragraph(MODE_TABLE[mode].workflow, () => true);

describe('the decision', () => {
  const decision = (primary: ModeId, temporary: ModeId | null, source: ModeDecision['source']) => ({ primary, temporary, source });

  // Columns are the text, the mode chosen, the chat's current mode and the result. A chosen mode
  // beats the current one, and a differing request becomes `temporary`: "draw a poster" with
  // research chosen gives research plus design. A current `general` gives way to what the text
  // shows, so "debug it" makes development primary there, but only temporary in a content chat.
  it.each<[string, ModeId | null, ModeId | null, ModeDecision]>([
    ['draw a poster', 'design', 'content', decision('design', null, 'chosen')],
    ['draw a poster', 'research', null, decision('research', 'design', 'chosen')],
    ['debug it', null, 'content', decision('content', 'development', 'auto')],
    ['thanks', null, 'content', decision('content', null, 'auto')],
    ['debug it', null, 'general', decision('development', null, 'auto')],
    ['debug it', null, null, decision('development', null, 'auto')],
    ['thanks', null, null, decision('general', null, 'default')],
  ])('%j with %s chosen in a chat of %s', (text, chosen, current, expected) => {
    expect(decideMode(text, chosen, current, 'desktop')).toEqual(expected);
  });

  it('leaves video to the desktop', () => {
    // Without `desktop` as the place, video cannot be primary, even in a video chat: it drops to
    // `temporary` under general.
    expect(decideMode('edit this video', null, 'video')).toEqual(decision('general', 'video', 'default'));
    expect(decideMode('edit this video', null, null, 'desktop')).toEqual(decision('video', null, 'auto'));
    // The extra line appears only when the place is not given as the desktop.
    expect(modeHint(decision('video', null, 'chosen')).split('\n')).toEqual([workflow('video'), 'Rendering video happens in the desktop app.']);
    expect(modeHint(decision('video', null, 'chosen'), 'desktop')).toBe(workflow('video'));
  });

  it('tells the agent of both modes, and nothing without one', () => {
    // The order matters: the primary workflow, the temporary one, then the sentence that joins
    // them. Splitting by line also relies on each workflow being a single line.
    expect(modeHint(decision('research', 'design', 'chosen'), 'desktop').split('\n')).toEqual([
      workflow('research'),
      workflow('design'),
      'This request is Design work inside a Research conversation: do it, then carry on in Research.',
    ]);
    expect(modeHint(decision('general', null, 'default'))).toBe('');
    // The last argument tells whether the agent has a tool; a tool it lacks must not be named in
    // its instructions.
    const told = (has: boolean) => modeHint(decision('content', null, 'chosen'), 'desktop', () => has);
    expect([told(true), told(false)].map((text) => text.includes('`text_check`'))).toEqual([true, false]);
  });
});

it('knows its modes', () => {
  // `toString` is inherited by ordinary objects, so a bare `in` check on a table would wrongly
  // accept it. `auto` is a source of decisions, not a mode.
  expect(['video', 'auto', 'toString', '', null].filter(isModeId)).toEqual(['video']);
});
