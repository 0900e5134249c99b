/**
 * Started by a browser for the extension, with the file that says where the application listens: hands the one's messages to
 * the other. It ends with either of them.
 */
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { type Address, frame, proofOf, proves, readFrames } from './line';

const [file = '', ...rest] = process.argv.slice(2);
const extension = rest.find((text) => text.startsWith('chrome-extension://')) ?? '';
const { port, key } = JSON.parse(readFileSync(file, 'utf8')) as Address;
const nonce = randomBytes(16).toString('base64url');

const line = connect(port, '127.0.0.1', () => line.write(frame({ nonce })));
const end = () => process.exit();
line.on('error', end);
line.on('close', end);
process.stdin.on('end', end);
process.stdout.on('error', end);

let trusted = false;
readFrames(line, (message) => {
  if (trusted) return void process.stdout.write(frame(message as object));
  const { proof, nonce: theirs } = message as { proof?: unknown; nonce?: unknown };
  if (!proves(proof, key, 'application', nonce)) return end();
  trusted = true;
  line.write(frame({ proof: proofOf(key, 'browser', String(theirs)), extension }));
  readFrames(process.stdin, (said) => line.write(frame(said as object)));
});
