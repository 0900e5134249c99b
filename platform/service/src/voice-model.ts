/** The small file that stands for a speech model in development: dictation downloads and checks it like a real one. */
import type { Handler } from './http';

const FILE = 'stand-in.bin';
const LINES = 100_000;

export const standInModel = (): Buffer => Buffer.from('This stands for a speech model.\n'.repeat(LINES));

export const voiceModelRoutes: Record<string, Handler> = {
  [`GET /speech-models/${FILE}`]({ response }) {
    const bytes = standInModel();
    response.writeHead(200, { 'content-type': 'application/octet-stream', 'content-length': bytes.length }).end(bytes);
    return undefined;
  },
};
