/** The person's secrets, one a file, encrypted by the system's secret storage where there is one. */
import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, readFileSync, rmSync, statSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { writeAtomic } from '../base/atomic-file';

export interface SecretStorage {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(bytes: Buffer): string;
}

export interface SecureKeysOptions {
  dir: string;
  /** Looked up at the first use: the desktop's storage exists only once the desktop is ready. */
  storage: () => SecretStorage | null;
  warn: (text: string) => void;
}

export type SecureKeys = ReturnType<typeof createSecureKeys>;

export function createSecureKeys({ dir, storage, warn }: SecureKeysOptions) {
  let warned = false;

  const plainPath = (id: string) => join(dir, `${id}.key`);
  const encryptedPath = (id: string) => join(dir, `${id}.key.enc`);

  function available(): SecretStorage | null {
    try {
      const found = storage();
      return found?.isEncryptionAvailable() ? found : null;
    } catch {
      // A storage that fails to answer is one that can't be used now.
      return null;
    }
  }

  function warnPlain(): void {
    if (warned) return;
    warned = true;
    warn('Secure key storage is unavailable on this system; API keys are stored with file permissions only.');
  }

  function readPlain(id: string): string {
    try {
      return readFileSync(plainPath(id), 'utf8').trim();
    } catch {
      // Missing, or not readable by this user: either way there is no key to use.
      return '';
    }
  }

  function shred(path: string): void {
    if (!existsSync(path)) return;
    try {
      const { size } = statSync(path);
      const file = openSync(path, 'r+');
      if (size > 0) writeSync(file, Buffer.alloc(size), 0, size, 0);
      fsyncSync(file);
      closeSync(file);
    } catch {
      // Overwriting is the extra; removing the file below is what counts.
    }
    rmSync(path, { force: true });
  }

  function writeKey(id: string, secret: string): void {
    const text = String(secret ?? '').trim();
    mkdirSync(dir, { recursive: true, mode: 0o700 });
    const safe = available();
    if (!safe) {
      warnPlain();
      writeAtomic(plainPath(id), text);
      rmSync(encryptedPath(id), { force: true });
      return;
    }
    writeAtomic(encryptedPath(id), safe.encryptString(text).toString('base64'));
    shred(plainPath(id));
  }

  function readKey(id: string): string | null {
    const safe = available();
    if (existsSync(encryptedPath(id))) {
      if (!safe) return null;
      try {
        return safe.decryptString(Buffer.from(readFileSync(encryptedPath(id), 'utf8').trim(), 'base64')).trim() || null;
      } catch {
        warn('A stored API key could not be unlocked on this computer; sign in again to replace it.');
        return null;
      }
    }
    const secret = readPlain(id);
    if (!secret) return null;
    if (!safe) {
      warnPlain();
      return secret;
    }
    try {
      writeKey(id, secret);
    } catch {
      warn('An API key could not be moved into secure storage; it stays readable by this Windows account.');
    }
    return secret;
  }

  function deleteKey(id: string): void {
    rmSync(encryptedPath(id), { force: true });
    shred(plainPath(id));
  }

  return { writeKey, readKey, deleteKey, plainPath, encryptedPath };
}
