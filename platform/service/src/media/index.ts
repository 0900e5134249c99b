/** Pictures for the account's tools. No image model and no photo library stand behind this service: it draws simple scenes, and says so. */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { accountOf } from '../account-api';
import type { Accounts } from '../accounts';
import { type Call, type Handler, Refused } from '../http';
import { imageQuota, periodEnd } from '../usage-answer';
import { SCENES, svgOf } from './scenes';

/**
 * Used both to build the addresses and to recognise them, so the two stay in step.
 */
const PATH = '/media/pictures/';
const NOTE = 'The development service draws simple scenes; no image model or photo library is connected.';
const KEPT = 40;

const SIZES: Record<string, [width: number, height: number]> = {
  landscape: [1800, 1200],
  wide: [1920, 1080],
  square: [1400, 1400],
  portrait: [1200, 1600],
  tall: [1080, 1920],
};

/**
 * Cuts common endings so that "boats" finds "boat". The rest need not be a word, as the request
 * and the scenes go through the same cut.
 */
const stem = (word: string) => word.replace(/(?:ies|es|s|ing)$/, '');
/**
 * Takes runs of two or more letters of any alphabet; digits and single letters are dropped.
 */
const wordsOf = (text: string) => (text.toLowerCase().match(/\p{L}{2,}/gu) ?? []).map(stem);

/** Best first; scenes without colours of a subject stand in for what none shows. */
function scenesFor(text: string): string[] {
  const asked = wordsOf(text);
  // Counts the asked words that the scene knows; a word asked twice counts twice.
  const score = (id: string) => {
    const known = new Set(wordsOf(`${SCENES[id]!.words} ${SCENES[id]!.title}`));
    return asked.filter((word) => known.has(word)).length;
  };
  // The sort is stable, so scenes with equal scores keep their order in SCENES.
  const found = Object.keys(SCENES)
    .map((id) => ({ id, score: score(id) }))
    .filter((entry) => entry.score > 0)
    .sort((one, other) => other.score - one.score)
    .map(({ id }) => id);
  return found.length > 0 ? found : ['flow', 'network'];
}

/**
 * Looks at own keys only, so a word such as "toString" falls back to landscape too.
 */
const aspectOf = (value: unknown) => (typeof value === 'string' && Object.hasOwn(SIZES, value) ? value : 'landscape');
/**
 * The id holds all that is needed to draw the picture, so nothing has to be stored. The same text
 * and number give the same id.
 */
const idOf = (scene: string, aspect: string, text: string, number: number) =>
  `${scene}-${aspect}-${createHash('sha256').update(`${text}\n${number}`).digest('hex').slice(0, 8)}`;

/**
 * Splits at hyphens, so a scene's or aspect's key must not contain one. An id that doesn't fit is
 * refused here, before any drawing.
 */
function partsOf(id: string) {
  const [scene = '', aspect = '', seed = ''] = id.split('-');
  const known = Object.hasOwn(SCENES, scene) && Object.hasOwn(SIZES, aspect) && /^[0-9a-f]{8}$/.test(seed);
  if (!known) throw new Refused(404, 'media_unknown', 'There is no such picture.');
  return { scene: SCENES[scene]!, size: SIZES[aspect]!, seed };
}

/** Numbers from 0 up to 1 that follow from the seed alone. */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    // Kept to 32 bits at each step, so a seed gives the same row of numbers, and the same picture,
    // each time.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The shift makes the value unsigned; divided by 2 ** 32 it can reach 0 but never 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

let drawing: Promise<typeof import('@resvg/resvg-wasm')> | undefined;
async function draw(id: string): Promise<Buffer> {
  const { scene, size, seed } = partsOf(id);
  // The promise is shared, so pictures asked for at the same time wait for one start of the
  // library instead of each starting it.
  drawing ??= import('@resvg/resvg-wasm').then(async (library) => {
    await library.initWasm(readFileSync(createRequire(import.meta.url).resolve('@resvg/resvg-wasm/index_bg.wasm')));
    return library;
  });
  const { Resvg } = await drawing;
  const [width, height] = size;
  // The seed is read as a hexadecimal number: "000000ff" starts the row at 255.
  return Buffer.from(new Resvg(svgOf(scene, { width, height, random: randomFrom(Number.parseInt(seed, 16)) })).render().asPng());
}

const text = (value: unknown, name: string): string => {
  if (typeof value !== 'string' || !value.trim()) throw new Refused(400, 'media_incomplete', `The request lacks "${name}".`);
  return value.trim().slice(0, 2000);
};

export function createMedia(accounts: Accounts) {
  const drawn = new Map<string, Promise<Buffer>>();

  // Goes through partsOf first, so selecting an unknown id ends in a 404. The address uses the
  // host that the caller itself asked.
  const entry = ({ request }: Call, id: string) => {
    const { scene, size } = partsOf(id);
    const [width, height] = size;
    return {
      id,
      provider: 'vantle-drawings',
      imageUrl: `https://${request.headers.host}${PATH}${id}.png`,
      width,
      height,
      title: scene.title,
      creator: 'Agent Vantle development service',
      license: 'Free to use',
      requiresAttribution: false,
      attribution: { text: '' },
    };
  };

  const routes: Record<string, Handler> = {
    'GET /v1/media/search': (call) => {
      accountOf(accounts, call);
      const asked = call.url.searchParams;
      const query = text(asked.get('q'), 'q');
      const aspect = aspectOf(asked.get('aspect'));
      // A missing, zero or unreadable size becomes 8; the rest is held between 1 and 20, so 50
      // gives 20 and -3 gives 1.
      const size = Math.min(20, Math.max(1, Number(asked.get('size')) || 8));
      // The width depends on the aspect alone, so square with a min_width of 1600 finds nothing:
      // it is 1400 wide. That is an empty list, not an error.
      if (SIZES[aspect]![0] < (Number(asked.get('min_width')) || 0)) return { json: { items: [], note: NOTE } };
      const scenes = scenesFor(query);
      // Goes round the scenes until the size is reached: with two scenes and a size of 5 the first
      // appears three times, each time with another index and so another seed.
      const ids = Array.from({ length: size }, (_, index) => idOf(scenes[index % scenes.length]!, aspect, query, index));
      return { json: { items: ids.map((id) => entry(call, id)), note: NOTE } };
    },
    'POST /v1/media/select': async (call) => {
      accountOf(accounts, call);
      const { id } = (await call.json()) as { id?: unknown };
      // A real library counts the use for the photographer's share.
      return { json: entry(call, text(id, 'id')) };
    },
    'POST /v1/media/generate': async (call) => {
      const account = accountOf(accounts, call);
      const body = (await call.json()) as { prompt?: unknown; count?: unknown; aspect?: unknown };
      const prompt = text(body.prompt, 'prompt');
      // Rounded, then held between 1 and 4: 2.6 gives 3, 9 gives 4, and a missing count gives 1.
      const count = Math.min(4, Math.max(1, Math.round(Number(body.count)) || 1));
      // Read after the body has arrived. From here to the update nothing is awaited, so two
      // requests at once can't both take the last image.
      const state = accounts.stateOf(account);
      const { used, limit, resetsAt } = imageQuota(account, state, periodEnd(account, Date.now()));
      // All or nothing: with 9 of 10 used, a request for 2 is refused and the message says that 1
      // is left.
      if (used + count > limit) {
        const left = limit - used;
        throw new Refused(
          402,
          'media_quota',
          `The plan's image allowance holds ${left} more ${left === 1 ? 'image' : 'images'} until ${resetsAt.slice(0, 10)}.`,
        );
      }
      accounts.update(account, { images: (state.images ?? 0) + count });
      const scene = scenesFor(prompt)[0]!;
      // The numbers go on from the account's image count, so the same prompt asked again gives new
      // pictures.
      const items = Array.from({ length: count }, (_, index) => entry(call, idOf(scene, aspectOf(body.aspect), prompt, index + (state.images ?? 0))));
      return { json: { items, note: NOTE, quota: { used: used + count, limit, resetsAt } } };
    },
  };

  /** Pictures are public: whoever has the address may look. */
  async function picture({ url, response }: Call): Promise<undefined> {
    const id = url.pathname.slice(PATH.length).replace(/\.png$/, '');
    // The map holds promises, not bytes, so a second request for a picture still being drawn waits
    // for the same work.
    const made = drawn.get(id) ?? draw(id);
    drawn.set(id, made);
    // A failed drawing is forgotten, so the next request tries again and unknown ids take no
    // lasting place.
    made.catch(() => drawn.delete(id));
    // A Map keeps the order of first insertion, and setting a known key doesn't move it, so the
    // picture added longest ago goes, even if it was just asked for.
    if (drawn.size > KEPT) drawn.delete(drawn.keys().next().value as string);
    const bytes = await made;
    response.writeHead(200, { 'content-type': 'image/png', 'content-length': bytes.length, 'cache-control': 'public, max-age=86400' }).end(bytes);
  }

  // Pictures have an id in their path and can't be looked up in routes, so they are found by the
  // prefix; other paths give undefined.
  return { routes, handlerOf: (path: string): Handler | undefined => (path.startsWith(PATH) ? picture : undefined) };
}
