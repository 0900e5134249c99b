// Encrypts short secrets with a random key that lies in the system's keyring. Without a keyring nothing is encrypted,
// and the application is told so.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { app } from '../app';

export interface KeyPlace {
  read(): string | null;
  write(key: string): void;
}

const VERSION = Buffer.from('a1');
const NONCE = 12;
const TAG = 16;

/** The kernel's own keyring would forget the key when the machine restarts, so only the desktop's service counts. */
function systemKeyring(): KeyPlace {
  const { Entry } = createRequire(import.meta.url)('@napi-rs/keyring') as typeof import('@napi-rs/keyring');
  const entry = new Entry(`${app.name} Safe Storage`, app.name, { linux: { store: 'secret-service' } });
  return { read: () => entry.getPassword(), write: (key) => entry.setPassword(key) };
}

export function createSafeStorage(open: () => KeyPlace) {
  let key: Buffer | null | undefined;

  /** Looked up once: a keyring that was refused would otherwise ask the person again and again. */
  function findKey(): Buffer | null {
    if (key !== undefined) return key;
    try {
      const place = open();
      let text = place.read();
      if (!text) {
        place.write(randomBytes(32).toString('base64'));
        // Read back, so that nothing is ever encrypted with a key that was not kept.
        text = place.read();
      }
      const found = Buffer.from(text ?? '', 'base64');
      key = found.length === 32 ? found : null;
    } catch {
      // No keyring, or one that stays locked: `isEncryptionAvailable` tells the application.
      key = null;
    }
    return key;
  }

  function needKey(): Buffer {
    const found = findKey();
    if (!found) throw new Error('Encryption is not available: this system has no keyring that can be used.');
    return found;
  }

  return {
    isEncryptionAvailable: () => findKey() !== null,
    getSelectedStorageBackend: () => (findKey() ? 'gnome_libsecret' : 'unknown'),
    encryptString(text: string): Buffer {
      const nonce = randomBytes(NONCE);
      const cipher = createCipheriv('aes-256-gcm', needKey(), nonce);
      return Buffer.concat([VERSION, nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]);
    },
    decryptString(bytes: Buffer): string {
      const known = needKey();
      const start = VERSION.length + NONCE;
      if (bytes.length < start + TAG || !bytes.subarray(0, VERSION.length).equals(VERSION)) throw new Error('This text was not encrypted by this storage.');
      const decipher = createDecipheriv('aes-256-gcm', known, bytes.subarray(VERSION.length, start), { authTagLength: TAG });
      decipher.setAuthTag(bytes.subarray(-TAG));
      try {
        return Buffer.concat([decipher.update(bytes.subarray(start, -TAG)), decipher.final()]).toString('utf8');
      } catch {
        throw new Error('This text was changed, or encrypted with another key.');
      }
    },
  };
}

let openKeyring: () => KeyPlace = systemKeyring;
export function useKeyring(open: () => KeyPlace): void {
  openKeyring = open;
}

export const safeStorage = createSafeStorage(() => openKeyring());
