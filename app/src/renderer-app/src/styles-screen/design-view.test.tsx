/*
 * Runs the design gallery and the chat it leads to against a fake bridge that records the calls
 * made to it. Before each test the store is reset, booted on that bridge and put on the design
 * view. The tests then click and type as a person would, and read the outcome from roles on the
 * screen, from the saved draft and from the recorded prompts. The last test checks the colour and
 * rule helpers directly and renders a specimen alone.
 */
import { readDraft, writeDraft } from '@agent-vantle/ui/drafts';
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useRef } from 'react';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { ChatLayout } from '../chat';
import { createFakeBridge, type FakeBridge } from '../dev/fake-bridge';
import { boot, draftKey, getState, setSavedPlacement, setState, useStore } from '../store';
import { INITIAL_STATE } from '../store/slices';
import { DESIGN_STYLES } from './design-styles';
import { DesignView } from './design-view';
import { colours, plainRule } from './style-colours';
import { StyleSpecimen } from './style-specimen';

let fake: FakeBridge;
/**
 * Card names are the level 2 headings, in page order. getAllByRole throws when there are none, so
 * an empty gallery has to be checked with queryAllByRole instead.
 */
const cards = () => screen.getAllByRole('heading', { level: 2 }).map(({ textContent }) => textContent);
const sent = () => fake.calls.flatMap(({ name, args }) => (name === 'prompt' ? [args[0] as { text: string; designStyle?: string }] : []));

/**
 * Switches on the view name in the store, so choosing a style really replaces the gallery with the
 * chat, as the second test needs.
 */
function Screen() {
  const view = useStore((state) => state.view.name);
  const search = useRef<HTMLInputElement>(null);
  return view === 'design' ? <DesignView /> : <ChatLayout search={search} />;
}

// The folder and the design view are set after boot, so nothing that boot puts in the state can
// replace them.
beforeEach(async () => {
  localStorage.clear();
  fake = createFakeBridge({ pace: 0, chats: [] });
  globalThis.agentVantle = fake.bridge;
  setState(INITIAL_STATE);
  setSavedPlacement('same');
  await boot();
  setState({ folder: '/home/ada/Reports', view: { name: 'design' } });
});
afterEach(cleanup);

it('finds styles by category and by words of their name, summary and category', async () => {
  const user = userEvent.setup();
  render(<Screen />);
  expect(cards()).toHaveLength(43);
  const search = screen.getByRole('searchbox', { name: 'Search styles' });
  // Blank words are trimmed to nothing and match all 43 styles; upper case is ignored; "apple one"
  // is looked for as one phrase, not as two words.
  for (const [words, first, count] of [
    ['  ', 'Clinic Data', 43],
    ['TOP FEATURES', 'Clinic Data', 7],
    ['apple one', 'Apple', 1],
  ] as const) {
    fireEvent.change(search, { target: { value: words } });
    expect([cards()[0], cards().length], words).toEqual([first, count]);
  }
  // The search still holds "apple one" here, and both conditions must hold, so Finance shows no
  // card until the words are cleared.
  await user.click(screen.getByRole('button', { name: 'Finance' }));
  expect(screen.queryAllByRole('heading', { level: 2 })).toEqual([]);
  fireEvent.change(search, { target: { value: 'bakery' } });
  expect(screen.getByText('No style matches your search.')).toBeTruthy();
  fireEvent.change(search, { target: { value: '' } });
  expect(cards()).toEqual(['Stripe', 'Revolut', 'Mercury', 'Coinbase']);
});

it('starts a chat on the chosen style, which goes with every message until it is removed', async () => {
  // Built by the same call that choosing a style makes, so both address the draft of the next new
  // chat.
  const key = draftKey(getState(), null);
  writeDraft(key, { text: 'Words of before', cursor: 0, files: [], at: Date.now() });
  const user = userEvent.setup();
  render(<Screen />);
  await user.click(screen.getByRole('button', { name: 'Counsel details' }));
  await user.keyboard('{Escape}');
  expect(screen.queryByRole('dialog')).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Counsel details' }));
  const dialog = screen.getByRole('dialog', { name: 'Counsel' });
  expect(dialog.textContent).toContain('Newsreader + Inter Tight');
  // Each card behind the dialog has a button of the same name, so the query is limited to the
  // dialog.
  await user.click(within(dialog).getByRole('button', { name: 'Use this style' }));

  const box = await screen.findByLabelText<HTMLTextAreaElement>('Message Agent Vantle');
  await waitFor(() => expect(box.value).toBe('Build a one-page website in the Counsel style for '));
  expect(readDraft(key)?.text ?? '').not.toContain('before');
  await user.type(box, 'a notary{Enter}');
  await waitFor(() => expect(sent()).toHaveLength(1));
  expect(await screen.findByText('Counsel')).toBeTruthy();
  await user.type(await screen.findByLabelText('Message Agent Vantle'), 'Make it longer{Enter}');
  await waitFor(() => expect(sent()).toHaveLength(2));
  await user.click(screen.getByRole('button', { name: 'Remove the style' }));
  await user.type(screen.getByLabelText('Message Agent Vantle'), 'And plain{Enter}');
  // The id goes with the first two prompts and is gone from the third, after the chip has cleared
  // it from the chat.
  await waitFor(() => expect(sent().map(({ designStyle }) => designStyle)).toEqual(['counsel', 'counsel', undefined]));
});

it('draws a style whose picture is missing', () => {
  const { container } = render(<Screen />);
  const card = screen.getByRole('button', { name: 'Ferrari details' });
  // The load failure is fired by hand. Only this card may turn into a drawing, since each preview
  // keeps its own flag; hence one motif in the whole page.
  fireEvent.error(card.querySelector('img')!);
  expect(card.querySelector('img')).toBeNull();
  expect(card.querySelector<HTMLElement>('[data-motif=ribbon]')!.style.getPropertyValue('--s-ac')).toBe('#da291c');
  expect(container.querySelectorAll('[data-motif]')).toHaveLength(1);
});

it('shows the vivid colours first, each once, and rules in plain words', () => {
  const palette = [
    ['canvas', '#FFFFFF'],
    ['ink', '#111111'],
    ['sun', '#fb0'],
    ['again', '#FB0'],
    ['veil', 'rgba(0, 0, 0, 0.1)'],
  ] as const;
  // White is the ground and the rgba value is not hex, so both drop out, and #FB0 repeats #fb0.
  // That leaves #111111 with chroma 0 and #fb0 with chroma 1, and the vivid one moves ahead of the
  // accent.
  expect(colours({ accent: '#111111', bg: '#ffffff', palette })).toEqual(['#fb0', '#111111']);
  // One prefix before the dot is dropped; a reference with two dots does not fit the pattern and
  // stays as written.
  expect(plainRule('Set it in {typography.hero-display}, not {a.b.c}.')).toBe('Set it in hero display, not {a.b.c}.');

  // Empty fonts and a weight of 0 bring out both fallbacks, and an empty list of rules must leave
  // no heading behind.
  const style = { ...DESIGN_STYLES[0]!, fonts: [], displayWeight: 0, do: [], dont: ["Don't."] };
  render(<StyleSpecimen style={style} label={(text, values) => text.replace('{w}', String(values?.w))} />);
  expect(screen.getByText('System typeface, weight 600')).toBeTruthy();
  expect(screen.queryByText('Do')).toBeNull();
  expect(screen.getByText('Avoid')).toBeTruthy();
});
