/** The main process's log: standard output and `logs/boot.log`, secrets masked. */
import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { PRODUCT_NAME } from '@agent-vantle/contract';
import { redact } from './redact';

const MAX_SIZE = 2 * 1024 * 1024;

export interface BootLogOptions {
  home: string;
  version: string;
  smoke: boolean;
  print?: (line: string) => void;
  now?: () => Date;
}

export type Log = (text: string) => void;

export function createBootLog({ home, version, smoke, print = console.log, now = () => new Date() }: BootLogOptions): Log {
  const folder = join(home, 'logs');
  const file = join(folder, 'boot.log');
  let begun = false;

  function begin(): void {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    begun = true;
    if (size > MAX_SIZE) renameSync(file, `${file}.1`);
    appendFileSync(file, `\n--- ${now().toISOString()} ${PRODUCT_NAME} ${version} ---\n`, { mode: 0o600 });
  }

  return (text) => {
    const line = redact(String(text));
    print(`[agent-vantle] ${line}`);
    try {
      if (!begun) begin();
      appendFileSync(file, `${line}\n`, { mode: 0o600 });
    } catch {
      // A log that can't be written must not stop what it reports; the line is on standard output.
    }
    if (!smoke) return;
    try {
      appendFileSync(join(home, 'smoke.log'), `${line}\n`, { mode: 0o600 });
    } catch {
      // As above.
    }
  };
}
