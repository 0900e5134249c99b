import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakeBridge } from '../dev/fake-bridge';
import { ReverseEngineer, type StudySide } from './study';
import { siteAddress } from './study-address';

const onClose = vi.fn();
const onRequest = vi.fn();
const answers = { enable: vi.fn(), website: vi.fn() };

const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
const type = (text: string) => fireEvent.change(screen.getByLabelText('Website address'), { target: { value: text } });

function show(start: StudySide) {
  const { bridge } = createFakeBridge();
  Object.assign(bridge.engine, { reverseEnable: answers.enable, reverseWebsite: answers.website, pickFolder: async () => ({ ok: true, value: '/opt/Desk' }) });
  globalThis.agentVantle = bridge;
  render(<ReverseEngineer open start={start} onClose={onClose} onRequest={onRequest} />);
}

beforeEach(() => vi.clearAllMocks());
afterEach(cleanup);

it.each([
  ['example.com', 'https://example.com/'],
  [' HTTP://Example.com/a?b ', 'http://example.com/a?b'],
  ['https://ada:secret@example.com', null],
  ['127.0.0.1', null],
  ['localhost:3000', null],
  ['ftp://example.com', null],
  ['  ', null],
])('takes %j for %s', (typed, address) => {
  expect(siteAddress(typed)).toBe(address);
});

it('an installed program: nothing can be closed while its tools are prepared, and a failure leaves the dialog open', async () => {
  let fail = (_answer: object) => {};
  answers.enable.mockReturnValueOnce(new Promise((resolve) => (fail = resolve))).mockResolvedValue({ ok: true, value: true });
  show('app');
  expect(document.activeElement?.textContent).toBe("Choose the app's folder");
  press("Choose the app's folder");
  await screen.findByRole('button', { name: 'Preparing the analysis tools...' });
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Cancel' }).disabled).toBe(true);
  fireEvent(screen.getByRole('dialog'), new Event('cancel', { cancelable: true }));
  expect(onClose).not.toHaveBeenCalled();
  fail({ ok: false });
  expect((await screen.findByRole('alert')).textContent).toContain('could not be prepared');
  press("Choose the app's folder");
  await waitFor(() => expect(onRequest).toHaveBeenCalledWith(expect.stringMatching(/^Reverse engineer the app in "\/opt\/Desk" .* Features I want: $/)));
});

it('a website: a bad address is told before anything is opened, and a missing browser with the way to one', async () => {
  answers.website.mockResolvedValueOnce({ ok: true, value: { error: 'no-browser' } });
  show('site');
  expect(document.activeElement).toBe(screen.getByLabelText('Website address'));
  press('Start the analysis');
  expect(screen.getByRole('alert').textContent).toContain('Enter a full website address');
  expect(answers.website).not.toHaveBeenCalled();
  type('example.com');
  expect(screen.queryByRole('alert')).toBeNull();
  press('Start the analysis');
  await screen.findByRole('button', { name: 'Get Google Chrome' });
  expect(onRequest).not.toHaveBeenCalled();
  type('example.org');
  expect(screen.queryByRole('button', { name: 'Get Google Chrome' })).toBeNull();
  // The request speaks of no tools that aren't there.
  answers.website.mockResolvedValueOnce({ ok: true, value: { browser: 'Chrome' } });
  press('Start the analysis');
  await waitFor(() => expect(onRequest).toHaveBeenCalledWith(expect.stringMatching(/^Reverse engineer the website https:\/\/example\.org\/ (?!.*tools)/)));
});
