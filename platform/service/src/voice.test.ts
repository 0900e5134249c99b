/*
 * Checks the voice parts without any speech program: the model's bytes against the size and hash
 * in its JSON file, the live line over a real WebSocket, and the ear on made-up samples. No words
 * are recognised or spoken here, so the tests need nothing installed beside the packages.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { WebSocket } from 'ws';
import { createEar } from './voice-ear';
import { createVoiceLine } from './voice-line';
import { standInModel } from './voice-model';

it('hands out the model that the stand-in recogniser names', () => {
  const named = JSON.parse(readFileSync(new URL('../../../resources/whisper/linux-x64/model.json', import.meta.url), 'utf8'));
  const model = standInModel();
  expect(named).toMatchObject({ bytes: model.length, sha256: createHash('sha256').update(model).digest('hex') });
});

it('opens its line once for each token, and to nobody else', async () => {
  const line = createVoiceLine();
  const { url, token } = await line.open('sara');
  const enter = async (given: string) => {
    const socket = new WebSocket(`${url}?access_token=${given}`);
    // A refused handshake emits `error`, which also makes the wait for `open` reject; whichever
    // comes first, the result is null.
    return Promise.race([once(socket, 'open').then(() => socket), once(socket, 'error').then(() => null)]).catch(() => null);
  };
  expect(await enter('guessed')).toBeNull();
  const socket = (await enter(token))!;
  socket.send('{"setup":{}}');
  expect(String((await once(socket, 'message'))[0])).toBe('{"setupComplete":{}}');
  expect(await enter(token)).toBeNull();
  line.close();
});

it('hears what is said in one breath', () => {
  const sound = (seconds: number, level: number) => Buffer.from(new Int16Array(16_000 * seconds).fill(level).buffer);
  const heard: number[] = [];
  let began = 0;
  const listen = createEar({ onBegin: () => (began += 1), onWords: ({ length }) => heard.push(length / 32_000) });
  const stream = Buffer.concat([sound(5, 0), sound(1, 4000), sound(0.5, 0), sound(1, 4000), sound(2, 0), sound(0.1, 4000), sound(2, 0)]);
  // 4096 bytes are no multiple of the ear's 640, so frames split between two calls are covered
  // too.
  for (let at = 0; at < stream.length; at += 4096) listen(stream.subarray(at, at + 4096));
  // Both words with the pause between them, a little before and after; the last sound is too short for a word.
  expect([began, heard]).toEqual([1, [expect.closeTo(0.3 + 2.5 + 0.8, 1)]]);
});
