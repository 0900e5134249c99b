const unavailable = (): never => {
  throw new Error('Encryption is not available.');
};

export const safeStorage = {
  isEncryptionAvailable: () => false,
  getSelectedStorageBackend: () => 'unknown',
  encryptString: unavailable,
  decryptString: unavailable,
};
