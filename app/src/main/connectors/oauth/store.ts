/** What is kept of each sign-in, encrypted by the system's secret storage. Without that storage nothing is kept, and nothing works. */
import { existsSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { writeAtomic } from '../../../base/atomic-file';
import type { SecretStorage } from '../../secure-keys';

export interface StoredSignIn {
  /** The address that the application was registered with. */
  redirectUrl?: string;
  client?: OAuthClientInformationMixed;
  tokens?: OAuthTokens;
  /** When the access token ends, in ms; 0 when the service didn't say. */
  expiresAt?: number;
}

export interface SafeStorage extends SecretStorage {
  /** Only some systems have a choice. */
  getSelectedStorageBackend?(): string;
}

export function createSignInStore({ home, safeStorage }: { home: string; safeStorage: () => SafeStorage }) {
  const file = join(home, 'mcp-oauth.encrypted');
  let signIns: Map<string, StoredSignIn> | null = null;

  /** Null while the storage would only scramble what it is given. */
  function encryption(): SafeStorage | null {
    try {
      const storage = safeStorage();
      return storage.isEncryptionAvailable() && storage.getSelectedStorageBackend?.() !== 'basic_text' ? storage : null;
    } catch {
      // A storage that fails to answer is one that can't be used now.
      return null;
    }
  }

  function read(storage: SafeStorage): Map<string, StoredSignIn> {
    let encrypted: Buffer;
    try {
      encrypted = readFileSync(file);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return new Map();
      throw error;
    }
    const stored: unknown = JSON.parse(storage.decryptString(encrypted));
    if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) throw new Error('no record');
    return new Map(Object.entries(stored));
  }

  /** The sign-ins by service; each entry is changed in place and then written with `save`. */
  function load(): Map<string, StoredSignIn> {
    if (signIns) return signIns;
    const storage = encryption();
    if (!storage) throw new Error('Secure system credential storage is unavailable. Enable it before connecting plugins.');
    try {
      signIns = read(storage);
    } catch {
      throw new Error('Saved plugin credentials could not be unlocked on this computer.');
    }
    return signIns;
  }

  /** For somebody who signs in anew: what can't be unlocked any more is kept beside, and holds up nothing. */
  function begin(): void {
    try {
      load();
    } catch (error) {
      if (!encryption() || !existsSync(file)) throw error;
      renameSync(file, `${file}.locked-${Date.now()}`);
      signIns = new Map();
    }
  }

  function save(): void {
    const storage = encryption();
    if (!storage) throw new Error('Secure credential storage is unavailable.');
    writeAtomic(file, storage.encryptString(JSON.stringify(Object.fromEntries(load()))));
  }

  return { begin, load, save };
}
