/*
 * Calls the composer's attachment rules through a rendered hook, with the bridge's two file calls
 * replaced by fakes. The tests cover the size limits, the path and name under which a file is
 * saved, and the words shown when no copy could be kept. The clock and the object-URL functions
 * are fixed before each test, so a name made from the time and a thumbnail address can be compared
 * exactly.
 */
import { renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakeBridge } from '../../dev/fake-bridge';
import { useComposerHandlers } from './attachments';

const MIB = 1024 * 1024;
const REFUSED = 'This file could not be attached. Drag it from a folder instead.';

/**
 * `paths` gives a file's place on disk by its name. A name missing from it answers with an empty
 * path, which sends `save` on to the branch for pasted pictures.
 */
function handlers(paths: Record<string, string> = {}) {
  const fake = createFakeBridge();
  const kept = vi.fn(async ({ name }: { name: string; bytes: Uint8Array }) => ({ path: `/copies/${name}` }) as { path?: string; error?: string });
  globalThis.agentVantle = { ...fake.bridge, attachmentPrepare: kept, droppedPath: ({ name }) => paths[name] ?? '' };
  return { kept, ...renderHook(useComposerHandlers).result.current };
}

const upload = (rules: ReturnType<typeof handlers>, name: string, type = '') => rules.upload(new File(['x'], name, { type }), new AbortController().signal);

beforeEach(() => {
  // Months count from zero, so 9 is October. Only Date is faked, which leaves timers and promises
  // running as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2026, 9, 8, 14, 3, 22) });
  URL.createObjectURL = () => 'blob:picture';
  URL.revokeObjectURL = () => undefined;
});
afterEach(() => void vi.useRealTimers());

it.each([
  ['deck.PPTX', 25, 'Attach a document no larger than 20 MB.'],
  ['deck.pptx', 19, ''],
  ['photo.png', 12, 'Attach a file no larger than 10 MB.'],
])('checks the size of %s with %i MB', (name, size, refusal) => {
  // `size` has no setter on File, so an own property shadows it and no 25 MB have to be allocated.
  const file = new File([], name);
  Object.defineProperty(file, 'size', { value: size * MIB });
  const check = () => handlers().validate(file);
  if (refusal) expect(check).toThrow(refusal);
  else expect(check).not.toThrow();
});

it.each([
  ['report.pdf', '', '/copies/report.pdf', 'report.pdf'],
  ['table.csv', '', '/copies/table.csv', 'table.csv'],
  ['notes.md', '', '/home/notes.md', 'notes.md'],
  ['image.png', 'image/png', '/copies/Screenshot 2026-10-08-14-03-22.png', 'Screenshot 2026-10-08-14-03-22.png'],
  ['photo.png', 'image/png', '/copies/photo.png', 'photo.png'],
])('keeps %s where the agent can read it', async (name, type, path, saved) => {
  // The report has a path of its own, yet its copy is expected: documents are copied before any
  // path is looked up.
  const rules = handlers({ 'report.pdf': '/home/report.pdf', 'notes.md': '/home/notes.md' });
  expect(await upload(rules, name, type)).toEqual({ saved: { path, name: saved }, ...(type ? { imageUrl: 'blob:picture' } : {}) });
});

it('says why a file could not be kept', async () => {
  const rules = handlers();
  await expect(upload(rules, 'old.bmp', 'image/bmp')).rejects.toThrow(REFUSED);
  rules.kept.mockResolvedValue({ error: 'Wait for the current attachments to finish.' });
  await expect(upload(rules, 'report.pdf')).rejects.toThrow('Wait for the current attachments to finish.');
  // An answer with neither path nor error falls back to the words of the branch that asked, so the
  // PDF and the picture fail differently.
  rules.kept.mockResolvedValue({});
  await expect(upload(rules, 'report.pdf')).rejects.toThrow('The document could not be read.');
  await expect(upload(rules, 'photo.png', 'image/png')).rejects.toThrow(REFUSED);
});
