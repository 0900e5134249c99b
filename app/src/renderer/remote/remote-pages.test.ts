/*
 * Checks that the texts of both remote pages are among the translatable words, that pointer, wheel
 * and keys become the expected events, and that a file crosses from sender to receiver in pieces.
 * The word check reads the pages and scripts from disk. The file tests join the real sendFile and
 * receiveFile through two fake channels that call each other directly, with a fake main process
 * that records what it is asked.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { REMOTE_WORDS } from '@agent-vantle/contract';
import { describe, expect, test } from 'vitest';
import { type FileChannel, receiveFile } from './host/receive-file';
import { CHUNK } from './protocol';
import { createInputQueue, placeOn, wheelEvents } from './view/input';
import { sendFile } from './view/send-file';

const settle = () => new Promise((resolve) => setTimeout(resolve, 0));

test('all that the pages say has words in other languages', () => {
  const said = ['host', 'view'].flatMap((folder) => {
    const files = readdirSync(join(import.meta.dirname, folder)).map((file) => readFileSync(join(import.meta.dirname, folder, file), 'utf8'));
    // Style sheets, known by their opening body rule, are left out, and the sort puts the HTML
    // page first so that it can be taken apart from the scripts.
    const [page, ...scripts] = files.filter((text) => !/^body/.test(text)).sort((a, b) => Number(b.startsWith('<!')) - Number(a.startsWith('<!')));
    const written = [...page!.replace(/<title>.*/, '').matchAll(/>([^<>\n]+)<|(?:aria-label|title)="([^"]+)"/g)].map(([, text, spoken]) => text ?? spoken!);
    // A sentence, or whatever is handed to the lookup.
    const sentences = [...scripts.join('\n').matchAll(/\bt\('([^']+)'|'((?:[A-Z]|\{name\})[^'\n]* [^'\n]*[^' ])'/g)].map(([, looked, text]) => looked ?? text!);
    // Patterns that stopped matching would find nothing to complain about, so both kinds of source
    // must yield at least two texts in each folder.
    expect(Math.min(written.length, sentences.length)).toBeGreaterThan(1);
    return [...written, ...sentences];
  });
  // The name of a computer stands there later, and the last two are for programs.
  const others = ['Computer', 'The transfer has ended.', 'There was no answer.'];
  // The match is exact and sorted: a text without a translation fails, and so does an exception
  // that is no longer used.
  expect([...new Set(said)].filter((text) => !(REMOTE_WORDS as readonly string[]).includes(text)).sort()).toEqual(others);
});

describe('input', () => {
  const box = { left: 0, top: 0, width: 1000, height: 1000 };
  const video = { width: 1920, height: 1080 };

  // The picture is scaled to 1000 by 562.5, which leaves bars of 218.75 above and below. So y 10
  // lies on a bar and gives null, while y 218.75 is the top edge and gives 0.
  test.each([
    [video, { x: 500, y: 500 }, [0.5, 0.5]],
    [video, { x: 500, y: 10 }, null],
    [video, { x: 333.33, y: 218.75 }, [0.3333, 0]],
    [{ width: 0, height: 0 }, { x: 500, y: 500 }, null],
  ])('on a picture of %o the place %o is %o', (size, pointer, place) => expect(placeOn(box, size, pointer)).toEqual(place));

  test('a wheel turns by the same amount, whatever it counts in', () => {
    // Three lines make 3 * 40 * 1.2 = 144, with the sign turned for the vertical wheel. In pixels,
    // 1 * 1.2 rounds to 1.
    expect(wheelEvents({ deltaX: 0, deltaY: 3, deltaMode: 1 })).toEqual([{ w: -144 }]);
    expect(wheelEvents({ deltaX: 100, deltaY: -1, deltaMode: 0 })).toEqual([{ w: 1 }, { h: 120 }]);
  });

  test('all of a frame travels in one batch, and what is held can be let go at once', () => {
    const sent: unknown[] = [];
    let frame = () => {};
    const input = createInputQueue({
      send: (events) => void sent.push(events),
      onFrame: (flush) => {
        frame = flush;
      },
    });
    input.move([0.1, 0.1]);
    input.move([0.2, 0.2]);
    frame();
    input.move([0.3, 0.3]);
    // The press carries its own place, so the move to 0.3 still waiting for the frame is
    // discarded.
    input.press(0, [0.4, 0.4]);
    input.lift(0);
    // Button 2 was not pressed through the queue, so lifting it sends nothing. The repeated KeyA
    // below is dropped for a like reason.
    input.lift(2);
    frame();
    input.key('KeyA', true, true);
    input.key('ShiftLeft', true);
    input.press(2, [0, 0]);
    frame();
    // This batch goes out without a frame. The second call finds nothing held and sends nothing.
    input.releaseAll();
    input.releaseAll();
    expect(sent).toEqual([
      [{ m: [0.2, 0.2] }],
      [{ m: [0.4, 0.4] }, { d: 0 }, { u: 0 }],
      [{ k: 'ShiftLeft', down: true }, { m: [0, 0] }, { d: 2 }],
      [{ k: 'ShiftLeft', down: false }, { u: 2 }],
    ]);
  });
});

/** Both ends of a file's channel, and the main process behind the far one. */
function transfer({ allowed = true, refuseAfter = Number.POSITIVE_INFINITY } = {}) {
  const asked: string[] = [];
  const sizes: number[] = [];
  const far = { readyState: 'open', send: (data: string) => near.onmessage?.({ data }) } as unknown as FileChannel & {
    onmessage: (event: { data: unknown }) => void;
    onclose: () => void;
  };
  const near = {
    bufferedAmount: 0,
    onmessage: null as ((event: { data: unknown }) => void) | null,
    onclose: null as (() => void) | null,
    // The handler on the far side is set by receiveFile, so that must run before anything is sent.
    send: (data: unknown) => far.onmessage({ data }),
    close: () => far.onclose(),
    // The channel counts as open from the start: a handler runs as soon as it is assigned.
    set onopen(open: () => void) {
      open();
    },
  };
  receiveFile(far, {
    allowed: () => allowed,
    async file(request) {
      asked.push(request.op);
      // Answering a timer later lets messages pile up meanwhile, which puts the receiver's queue
      // to the test.
      await settle();
      if (request.op === 'open') return { id: 'one', name: request.name };
      if (request.op === 'close') return { saved: 'kept.txt' };
      if (request.op !== 'chunk') return null;
      sizes.push(request.data.length);
      // With refuseAfter 1 the first piece is accepted and the second is not.
      return sizes.length > refuseAfter ? null : true;
    },
  });
  const send = (size: number) => sendFile({ createDataChannel: () => near as unknown as RTCDataChannel }, new File([new Uint8Array(size)], 'a.txt'), () => {});
  return { asked, sizes, near, far, send };
}

describe('a file', () => {
  test.each([
    [0, []],
    [CHUNK, [CHUNK]],
    [CHUNK + 1, [CHUNK, 1]],
  ])('of %i bytes travels in pieces', async (size, pieces) => {
    const { send, sizes, asked } = transfer();
    expect(await send(size)).toBe('saved');
    expect([sizes, asked[0], asked.at(-1)]).toEqual([pieces, 'open', 'close']);
  });

  test('is refused without a question where control is not allowed', async () => {
    const { send, asked } = transfer({ allowed: false });
    expect([await send(1), asked]).toEqual(['refused', []]);
  });

  test('that the other computer gives up does not hold up the next', async () => {
    const { send, asked } = transfer({ refuseAfter: 1 });
    expect(await send(5 * CHUNK)).toBe('failed');
    // The refused piece makes the receiver forget the file, so neither a close nor an abort
    // follows.
    expect(asked.filter((op) => op !== 'chunk')).toEqual(['open']);
  });

  test('whose channel ends while it opens leaves nothing open', async () => {
    const { far, near, asked } = transfer();
    near.send(JSON.stringify({ type: 'start', name: 'a.txt', size: 1 }));
    far.onclose();
    // The open is answered after a timer and the abort comes after that, so several turns must
    // pass.
    await settle();
    await settle();
    await settle();
    expect(asked).toEqual(['open', 'abort']);
  });
});
