/** Reads one public web page, following redirects only to other public addresses. */
import { pipeline, type Readable } from 'node:stream';
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import { Agent, request } from 'undici';
import { type HostAddress, type Lookup, publicAddresses } from '../../base/addresses';
import { windowsText } from '../../documents/text-encoding';
import { type PageText, pageText } from './page-text';

const MAX_REDIRECTS = 5;
const MAX_BYTES = 5 * 1024 * 1024;
const TIMEOUT_MS = 30_000;
const TEXT = /^(text\/|application\/(json|xml|xhtml\+xml|javascript|rss\+xml|atom\+xml|ld\+json))/i;

export interface Page {
  address: string;
  title: string;
  text: string;
}

export interface FetchPageOptions {
  lookup?: Lookup;
  /** Gives the addresses to connect to, or throws; tests put a server of their own here. */
  resolve?: typeof publicAddresses;
  read?: (html: string, address: string) => PageText | Promise<PageText>;
}

const UNPACKERS = { gzip: createGunzip, deflate: createInflate, br: createBrotliDecompress };

function unpacked(body: Readable, encoding: unknown): Readable {
  const unpacker = Object.entries(UNPACKERS).find(([name]) => name === String(encoding ?? '').toLowerCase())?.[1];
  // Whoever reads the result meets its failure there.
  return unpacker ? pipeline(body, unpacker(), () => {}) : body;
}

async function readBody(body: AsyncIterable<Uint8Array>): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    // A long page is cut, not refused: its beginning is usually what matters.
    chunks.push(chunk);
    if (size >= MAX_BYTES) break;
  }
  return Buffer.concat(chunks).subarray(0, MAX_BYTES);
}

/** Why a site gave no answer at all, in words that say what can be done. */
function unreachable({ hostname }: URL, error: Error & { code?: string }): Error {
  const { code = '', name } = error;
  if (/^(ENOTFOUND|EAI_AGAIN|ENODATA)$/.test(code)) {
    return new Error(`The site ${hostname} can't be found: the address is wrong or this computer has no internet connection.`);
  }
  if (name === 'TimeoutError' || /TIMEOUT|ETIMEDOUT/.test(code)) return new Error(`The site ${hostname} did not answer in time.`);
  return /^E[A-Z]+$|^UND_ERR_SOCKET$/.test(code) ? new Error(`The site ${hostname} can't be reached (${code}).`) : error;
}

/** The page at an address, or the address that it moved to. */
async function readAddress(url: URL, { lookup, resolve = publicAddresses, read = pageText }: FetchPageOptions, signal: AbortSignal): Promise<Page | string> {
  const targets = await resolve(url.hostname, lookup);
  const dispatcher = new Agent({
    connect: {
      lookup: (_host, options, done) => {
        if (options.all) (done as (error: null, found: HostAddress[]) => void)(null, targets);
        else done(null, targets[0].address, targets[0].family);
      },
    },
  });
  try {
    const answer = await request(url, {
      dispatcher,
      signal,
      headers: {
        'user-agent': 'agent-vantle',
        accept: 'text/html,application/xhtml+xml,text/plain,application/json;q=0.9,*/*;q=0.5',
        'accept-encoding': Object.keys(UNPACKERS).join(', '),
      },
    });
    // Leaving a body unread ends it with an error that nobody waits for.
    answer.body.on('error', () => {});
    const location = answer.headers.location;
    if (answer.statusCode >= 300 && answer.statusCode < 400 && typeof location === 'string') {
      await answer.body.dump();
      return new URL(location, url).href;
    }
    if (answer.statusCode >= 400) {
      await answer.body.dump();
      throw new Error(`${url.href} answered with status ${answer.statusCode}.`);
    }
    const type = String(answer.headers['content-type'] ?? 'text/html');
    if (!TEXT.test(type)) {
      answer.body.destroy();
      throw new Error(`${url.href} is not a page with text (${type.split(';')[0]}). Download it with a command if you need the file.`);
    }
    const bytes = await readBody(unpacked(answer.body, answer.headers['content-encoding']));
    const isPage = /html/i.test(type);
    const content = decoded(bytes, charsetOf(type) ?? (isPage ? charsetOf(bytes.toString('latin1', 0, 2048)) : undefined));
    return { address: url.href, ...(isPage ? await read(content, url.href) : { title: '', text: content }) };
  } finally {
    await dispatcher.destroy();
  }
}

export async function fetchPage(given: string, options: FetchPageOptions = {}): Promise<Page> {
  let address = given;
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    if (!URL.canParse(address)) throw new Error(`"${address}" is not a web address.`);
    const url = new URL(address);
    if (url.protocol !== 'https:' && url.protocol !== 'http:') throw new Error('Only http and https addresses can be read.');
    if (url.username || url.password) throw new Error('Addresses with a user name or password are not read.');
    const found = await readAddress(url, options, signal).catch((error) => {
      throw unreachable(url, error);
    });
    if (typeof found !== 'string') return found;
    address = found;
  }
  throw new Error(`${given} redirects too often.`);
}

/** As the server declares it, or the page itself near its beginning. */
const charsetOf = (text: string): string | undefined => /charset\s*=\s*["']?([\w-]+)/i.exec(text)?.[1];

function decoded(bytes: Buffer, charset: string | undefined): string {
  try {
    const decoder = new TextDecoder(charset);
    return decoder.encoding === 'windows-1252' ? windowsText(bytes) : decoder.decode(bytes);
  } catch {
    // An unknown name: most pages are UTF-8 whatever they say.
    return new TextDecoder().decode(bytes);
  }
}
