import { useEffect } from 'react';
import { setState, useStore } from './store';
import { type HintName, hintShows } from './store/hints';

/** Announces a hint for as long as its view stands, and says whether its turn has come; `due` is null until that is known. */
export function useHint(name: HintName, due: boolean | null): boolean {
  useEffect(() => {
    const tell = (value?: boolean | null) => setState(({ hints }) => ({ hints: { ...hints, [name]: value } }));
    tell(due);
    return () => tell();
  }, [name, due]);
  return useStore((state) => hintShows(state, name));
}
