/**
 * How a channel's row looks. One row says everything: under which name each page's bridge offers the request, how its
 * arguments are read (by the bridge and, as nobody can trust a page, once more by the door) and what a stranger gets.
 * A page may ask exactly the channels that its bridge offers.
 */
import type { Reader } from './reading';

/** The bridge objects: `agentVantle` of the main window, `avPreview` of the docked preview, `avRemote` of the remote-access windows. */
export type Bridge = 'app' | 'preview' | 'remote';

// biome-ignore lint/suspicious/noExplicitAny: stands for whatever a channel takes.
export type Request = (...args: any[]) => unknown;

type ReadersFor<Arguments extends unknown[]> = { [I in keyof Arguments]: Reader<Arguments[I]> };
type Readers<R extends Request> = Required<ReadersFor<Parameters<R>>>;

export interface Row<R extends Request = Request, Names extends { [B in Bridge]?: string } = { [B in Bridge]?: string }> {
  names: Names;
  read: Readers<R>;
  /** What a stranger gets, and a failure where the handler has nothing better to say. */
  refused: ReturnType<R>;
}

/** A request with a plain answer: `asked<(its arguments) => answer>()(names, readers, refused)`. */
export const asked =
  <R extends Request>() =>
  <const Names extends string | { [B in Bridge]?: string }>(names: Names, read: Readers<R>, refused: ReturnType<R>) =>
    ({ names: typeof names === 'string' ? { app: names } : names, read, refused }) as Row<R, Names extends string ? { app: Names } : Names & object>;

/** A request of the runtime, whose answer travels in a `Wrapped` envelope. */
export const wrapped =
  <R extends Request>() =>
  <const Name extends string>(name: Name, read: Readers<R>) =>
    ({ names: { app: name }, read, refused: undefined }) as unknown as Row<R, { app: Name }>;

export type RequestOf<R> = R extends Row<infer F, infer _Names> ? F : never;
export type NameOf<R, B extends Bridge> = R extends { names: { [K in B]: infer Name extends string } } ? Name : never;

/** Each member of a bridge and the channel that it asks. */
export type MembersOf<T, B extends Bridge> = { readonly [C in keyof T as NameOf<T[C], B>]: C };

export function membersOf<T extends object, B extends Bridge>(table: T, bridge: B): MembersOf<T, B> {
  const rows = Object.entries(table) as [string, Row][];
  return Object.fromEntries(rows.flatMap(([channel, { names }]) => (names[bridge] ? [[names[bridge], channel]] : []))) as MembersOf<T, B>;
}
