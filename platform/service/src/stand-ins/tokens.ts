/** Tokens that say what they are for, sealed with a key of the data folder: they outlast a restart without being kept anywhere. */
import { createHash, createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { saveJson } from '../saved';

interface Kept {
  key: string;
  /** SHA-256 of tokens that no longer count. */
  ended: string[];
}

export type Tokens = ReturnType<typeof openTokens>;

const digest = (text: string) => createHash('sha256').update(text).digest('hex');

export function openTokens(folder: string) {
  const file = join(folder, 'stand-ins.json');
  const kept: Kept = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : { key: randomBytes(32).toString('base64url'), ended: [] };
  const save = () => saveJson(file, kept);
  save();
  const seal = (body: string) => createHmac('sha256', kept.key).update(body).digest('base64url');

  return {
    issue(prefix: string, content: object): string {
      const body = Buffer.from(JSON.stringify({ ...content, nonce: randomBytes(6).toString('hex') })).toString('base64url');
      return `${prefix}${body}.${seal(body)}`;
    },

    /** Null for a token that was made up, changed or ended. */
    read<T>(prefix: string, token: unknown): T | null {
      if (typeof token !== 'string' || !token.startsWith(prefix) || kept.ended.includes(digest(token))) return null;
      const [body = '', mark = ''] = token.slice(prefix.length).split('.');
      const [given, right] = [Buffer.from(mark), Buffer.from(seal(body))];
      if (given.length !== right.length || !timingSafeEqual(given, right)) return null;
      return JSON.parse(Buffer.from(body, 'base64url').toString('utf8')) as T;
    },

    end(token: string): void {
      kept.ended.push(digest(token));
      save();
    },
  };
}
