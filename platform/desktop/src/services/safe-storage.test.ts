/*
 * Checks the encrypting storage against key places that live in memory. Whether two storages can
 * read each other's texts depends on the function they get: one that returns the same place shares
 * the key, one that makes a new place leads to a new key.
 */
import { expect, it } from 'vitest';
import { createSafeStorage, type KeyPlace } from './safe-storage';

function keyring(): KeyPlace {
  let kept: string | null = null;
  return {
    read: () => kept,
    write: (key) => {
      kept = key;
    },
  };
}

it('reads its own secrets after a restart, never the same bytes twice', () => {
  const place = keyring();
  // The second storage looks its key up by itself and finds the one that the first wrote, as a
  // restarted application would.
  const [first, second] = [createSafeStorage(() => place), createSafeStorage(() => place)];
  const bytes = first.encryptString('sk-ключ');
  expect(second.decryptString(bytes)).toBe('sk-ключ');
  expect(first.encryptString('sk-ключ').equals(bytes)).toBe(false);
  expect(bytes.includes('sk-')).toBe(false);
});

it('refuses texts that were changed, cut or made with another key', () => {
  // `keyring` itself is passed, so each storage opens an empty place and makes its own key.
  const storage = createSafeStorage(keyring);
  const bytes = storage.encryptString('secret');
  const changed = Buffer.from(bytes);
  // The text takes 2 + 12 + 6 + 16 = 36 bytes, so this flips a bit at index 16, inside the
  // encrypted part and before the tag.
  changed[bytes.length - 20] ^= 1;
  for (const wrong of [changed, bytes.subarray(0, 20), Buffer.from('plain')]) expect(() => storage.decryptString(wrong)).toThrow();
  expect(() => createSafeStorage(keyring).decryptString(bytes)).toThrow('another key');
});

it('is unavailable without a keyring, or with one that keeps nothing', () => {
  const closed = () => {
    throw new Error('no service');
  };
  // The second place accepts a key without complaint but reads back null.
  for (const open of [closed, () => ({ read: () => null, write: () => undefined })]) {
    const storage = createSafeStorage(open);
    expect(storage.isEncryptionAvailable()).toBe(false);
    expect(() => storage.encryptString('x')).toThrow('not available');
  }
});
