/** The name under which the service knows this computer, for as long as its home folder lasts. */
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export const COMPUTER_ID = /^[a-z\d][\w.:-]{0,127}$/i;
const FILE = 'agent-id';

export function computerId(home: string): string {
  const file = join(home, FILE);
  try {
    const known = readFileSync(file, 'utf8').trim();
    if (COMPUTER_ID.test(known)) return known;
  } catch {
    // The first start.
  }
  const made = `desktop-${randomBytes(12).toString('hex')}`;
  try {
    mkdirSync(home, { recursive: true });
    writeFileSync(file, `${made}\n`);
  } catch {
    // It serves this run.
  }
  return made;
}
