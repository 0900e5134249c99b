/**
 * The update feed: for each system a signed note of its newest release, and the releases' files. Both lie in the data
 * folder's `downloads`, as they would on a plain web server; `publishRelease` puts them there.
 */
import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto';
import { createReadStream, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { copyFile, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Handler } from './http';

export interface Release {
  file: string;
  version: string;
  /** As `process.platform` and `process.arch` name it: "linux-x64". */
  system: string;
}

function signingKey(data: string) {
  const file = join(data, 'release-key.pem');
  if (!existsSync(file)) {
    mkdirSync(data, { recursive: true, mode: 0o700 });
    const { privateKey } = generateKeyPairSync('ed25519');
    writeFileSync(file, privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600 });
  }
  return createPrivateKey(readFileSync(file));
}

/** What an application must know to trust this feed. */
export const releaseKey = (data: string): string => createPublicKey(signingKey(data)).export({ type: 'spki', format: 'der' }).toString('base64');

export async function publishRelease(data: string, { file, version, system }: Release): Promise<void> {
  const folder = join(data, 'downloads');
  mkdirSync(folder, { recursive: true });
  const name = `agent-vantle-${version}-${system}`;
  await copyFile(file, join(folder, name));
  const bytes = await readFile(file);
  const release = JSON.stringify({ version, system, file: name, size: bytes.length, sha512: createHash('sha512').update(bytes).digest('base64') });
  const signature = sign(null, Buffer.from(release), signingKey(data)).toString('base64');
  writeFileSync(join(folder, `release-${system}.json`), JSON.stringify({ release, signature }));
}

export function releaseFiles(data: string): (pathname: string) => Handler | undefined {
  return (pathname) => {
    const name = /^\/downloads\/(\w[\w.-]*)$/.exec(pathname)?.[1];
    const file = name && join(data, 'downloads', name);
    if (!file || !existsSync(file)) return undefined;
    return async ({ response }) => {
      response.writeHead(200, { 'content-type': 'application/octet-stream', 'content-length': statSync(file).size });
      // A client that has seen enough hangs up.
      await pipeline(createReadStream(file), response).catch(() => {});
      return undefined;
    };
  };
}
