/** Asks the application for a job that a tool server can't do itself. */
import { readFileSync } from 'node:fs';
import { request } from 'undici';
import { noteWritten } from '../base/written-files';

/** A page may be looked at for minutes, behind others that wait for the same eyes. */
const PATIENCE_MS = 15 * 60_000;

export async function askApplication<T>(job: string, body: object, file = process.env.AV_TOOL_DOOR): Promise<T> {
  if (!file) throw new Error('The application can not be reached from here.');
  const { origin, key } = JSON.parse(readFileSync(file, 'utf8')) as { origin: string; key: string };
  const { body: answer } = await request(`${origin}/${job}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-av-door': key },
    body: JSON.stringify(body),
    headersTimeout: PATIENCE_MS,
    bodyTimeout: PATIENCE_MS,
  });
  const { value, error, written = [] } = (await answer.json()) as { value?: T; error?: string; written?: string[] };
  noteWritten(...written);
  if (error) throw new Error(error);
  return value as T;
}
