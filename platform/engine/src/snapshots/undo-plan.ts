/**
 * What has to be done to take a chat's steps back: the latest change first, then the one before it, each in a picture of the
 * folder. What others have a part in stays, in its place or beside what returns.
 */
import { compare, type Moves } from './compare';
import { isFolder, versionOf } from './look';
import { deletedByOthers, ownChanges, type Span } from './own-changes';
import { gitOf, isInGit, type Record } from './record';
import { keepHistory } from './repositories';
import { type Settled, settle } from './settle';
import { type Picture, takeBack } from './take-back';

export interface Plan extends Moves, Settled {
  /** Repositories whose history stays. */
  history: string[];
  /** Changed while something ran that may change anything. */
  unnamed: Set<string>;
}

export function planUndo(record: Record, chat: string, spans: readonly Span[], leave: ReadonlySet<string> = new Set()): Plan {
  const { now, contents } = record;
  const isLeft = (file: string) => leave.has(file) || (isInGit(file) && leave.has(gitOf(file)));
  const all = ownChanges(record, chat, spans);
  const own = all.filter(({ file }) => !isLeft(file));
  const unnamed = new Set(own.flatMap(({ file, isSure }) => (isSure ? [] : isInGit(file) ? gitOf(file) : file)));
  const picture: Picture = new Map(now);
  const { changes, history, stayed, lost, asides, kept: staged } = keepHistory(record, chat, spans, own, picture);
  const kept = [...staged, ...takeBack(contents, picture, changes, deletedByOthers(record, chat, spans))];
  if (leave.size) {
    // What isn't to return to its place may be all that is left of it where the steps moved it.
    const former = new Set(all.flatMap(({ file, before }) => (before && isLeft(file) ? versionOf(before) : [])));
    for (const [file, item] of now) if (former.has(versionOf(item)) && !isFolder(item)) kept.push({ file, item, isFetched: true });
  }
  const settled = settle(record, picture, kept, changes);
  const moves = compare(contents, now, picture, new Set([...settled.apart, ...leave]));
  return {
    ...moves,
    ...settled,
    stayed: [...settled.stayed, ...stayed],
    lost: [...settled.lost, ...lost],
    asides: [...settled.asides, ...asides],
    history,
    unnamed,
  };
}
