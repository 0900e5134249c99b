/** What the name of a connected app's tool says about a step: all that is known of it before it runs. */

const set = (list: string) => new Set(list.split(' '));

/** Kinds of steps, by the word that a tool's name begins with. */
const VERBS = {
  create: set('generate create make render animate tts music sfx soundfx speak dubbing'),
  edit: set('upscale relight reimagine restyle expand retouch extend modify variations convert resize crop cut speed zoom'),
  delete: set('delete remove destroy drop trash cancel'),
  send: set('send email post reply comment'),
  publish: set('publish share deliver'),
  pay: set('pay purchase buy charge checkout order transfer'),
  change: set('update edit patch rename move set assign unassign add upload finalize run apply'),
  look: set('list search get show read view find status wait balance profile simulate inspect metadata state analyze report'),
};
export type AppVerb = keyof typeof VERBS;

/** What nobody can take back: it is gone, or others have it. */
const FINAL = new Set([...VERBS.delete, ...VERBS.send, ...VERBS.publish, ...VERBS.pay, 'erase', 'forward', 'merge', 'purge', 'wipe']);
export const isFinal = (tool: string): boolean => toolWords(tool).some((word) => FINAL.has(word));

/** Words that change something wherever they stand: none of them is the name of a thing, as "order" is in "get_order". */
const CHANGES = set(
  'accept add and apply approve archive assign ban block buy cancel clear close confirm copy create deactivate decline delete destroy disable discard ' +
    'drop duplicate empty enable erase execute finalize forward grant import insert invite kick kill lock merge modify move mute or overwrite pause pay ' +
    'publish purge put redeem refund reject remove rename replace reset resolve restore resume revoke rotate send set share sign start stop submit ' +
    'subscribe suspend terminate then trash trigger unassign unsubscribe update upsert wipe withdraw write',
);

/** Servers write `send_email`, `send-email` and `sendEmail` alike. */
export const toolWords = (tool: string): string[] =>
  tool
    .replace(/(\p{Ll}|\d)(?=\p{Lu})|\p{Lu}(?=\p{Lu}\p{Ll})/gu, '$&_')
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean);

/** The words after the server's own name, which many put first. */
export function stepWords(tool: string, app: { id: string; name: string }): string[] {
  const own = toolWords(`${app.id} ${app.name}`);
  const words = toolWords(tool);
  return words.slice(words.findIndex((word) => !own.includes(word)) >>> 0);
}

export const changesSomething = (words: readonly string[]): boolean => words.some((word) => CHANGES.has(word));

/** Null where the first word isn't known, or another one says that there is more to it than looking. */
export function appVerb(tool: string, app: { id: string; name: string }): AppVerb | null {
  const words = stepWords(tool, app);
  const verb = (Object.keys(VERBS) as AppVerb[]).find((kind) => VERBS[kind].has(words[0] ?? '')) ?? null;
  return verb === 'look' && changesSomething(words) ? null : verb;
}
