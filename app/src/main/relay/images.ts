/** Shrinks pictures in a model request. Every step of a chat sends all of them again, so results are kept. */
import { createHash } from 'node:crypto';

export interface ModelImage {
  data: Uint8Array;
  mediaType: string;
}
/**
 * Null means that the picture stays as it is.
 */
export type ResizeImage = (image: ModelImage) => Promise<ModelImage | null> | ModelImage | null;

/**
 * Counts pictures, not bytes.
 */
const KEPT = 32;
const DATA_URL = /^data:(image\/[a-z0-9.+-]+);base64,/i;

interface Part {
  image_url?: { url?: unknown };
}

export function createImageShrinker(resize: ResizeImage): (body: Buffer) => Promise<Buffer> {
  const kept = new Map<string, string>();

  // Keeps an empty string for a picture that resize() left alone, so it isn't tried again and its
  // long URL isn't stored. If resize() throws, nothing is kept and the error reaches the caller.
  async function shrink(url: string): Promise<string> {
    const mediaType = DATA_URL.exec(url)?.[1];
    if (!mediaType) return url;
    const id = createHash('sha256').update(url).digest('base64');
    const known = kept.get(id);
    if (known !== undefined) return known || url;
    const smaller = await resize({ data: Buffer.from(url.slice(url.indexOf(',') + 1), 'base64'), mediaType });
    const result = smaller ? `data:${smaller.mediaType};base64,${Buffer.from(smaller.data).toString('base64')}` : '';
    kept.set(id, result);
    // A Map lists its keys in the order they were added, so the 33rd picture pushes out the first.
    // Being used again does not move an entry back.
    if (kept.size > KEPT) kept.delete(kept.keys().next().value!);
    return result || url;
  }

  return async (body) => {
    // Spares requests without pictures the cost of parsing.
    if (!body.includes('data:image/')) return body;
    let request: { messages?: { content?: unknown }[] };
    try {
      request = JSON.parse(body.toString('utf8'));
    } catch {
      // The gateway says what is wrong with it.
      return body;
    }
    let changed = false;
    for (const message of Array.isArray(request?.messages) ? request.messages : []) {
      for (const part of Array.isArray(message?.content) ? (message.content as (Part | null)[]) : []) {
        const url = part?.image_url?.url;
        if (typeof url !== 'string') continue;
        const smaller = await shrink(url);
        if (smaller === url) continue;
        part!.image_url!.url = smaller;
        changed = true;
      }
    }
    // Without a change the same buffer goes back, byte for byte.
    return changed ? Buffer.from(JSON.stringify(request)) : body;
  };
}
