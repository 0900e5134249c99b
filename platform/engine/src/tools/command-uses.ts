/**
 * What a command does with the places that it names. A short list of programs only reads them, or runs what lies there; every
 * other one may change them.
 */
import type { PlaceUse } from '@agent-vantle/contract';
import { programName, type Step, TOKEN, UNKNOWN } from '@agent-vantle/shell-words';

/** Programs that change nothing, and the options by which some of them do. */
const READERS = new Map<string, RegExp>(
  '[ [[ basename cat cd cmp cut diff dirname du echo egrep fgrep grep head jq ls md5sum printf pwd readlink realpath sha256sum stat tail test wc which'
    .split(' ')
    .map((name) => [name, /(?!)/]),
);
READERS.set('find', /^-(?:delete|exec|ok|fprint|fls)/);

/** A link to a file would change with it. */
const PLAIN_COPY = /^-[afnprRv]+$/;
/** An option without a name in it, or a number. */
const SETTING = /^-[^=/\\]*$|^\d[\d.,:-]*$/;
/** They run a program that follows them. */
const CARRIERS = /^(?:command|env|exec|nice|nohup|time|timeout)$/;
const INTERPRETERS = /^(?:\.|source|bash|sh|node|python[\d.]*)$/;

export interface Uses {
  of(index: number): PlaceUse;
  /** What it may do in the folder where it runs, without naming anything. */
  here: PlaceUse;
  /** The path of what is run, be it the program or its script; none for a program that is looked for. */
  script?: string;
}

export function usesIn({ words, programs, isPlain }: Pick<Step, 'words' | 'programs' | 'isPlain'>): Uses {
  const carries = CARRIERS.test(programName(words[0] ?? ''));
  const first = carries ? words.findIndex((word, index) => index > 0 && !/^\w+=|^[\d.]+[smhd]?$/.test(word)) : 0;
  const name = programName(words[first] ?? '');
  const rest = words.slice(first + 1);
  // After an option of theirs the next word may be anything.
  const isKnown = first >= 0 && programs === 1 && !(carries && words[first]!.startsWith('-'));
  if (isKnown && READERS.has(name) && !rest.some((word) => READERS.get(name)!.test(word))) return { of: () => 'read', here: 'read' };

  const script = INTERPRETERS.test(name) && !/^-|^$/.test(rest[0] ?? '') ? first + 1 : first;
  const isCopy = name === 'cp' && isPlain === true && rest.every((word) => !word.startsWith('-') || PLAIN_COPY.test(word));
  return {
    of(index) {
      if (!isKnown) return 'change';
      if (index <= first || index === script || SETTING.test(words[index]!)) return 'run';
      return (isCopy && index < words.length - 1) || (name === 'sed' && isPrinting(rest)) ? 'read' : 'change';
    },
    here: 'change',
    script: script > first || words[first]?.includes('/') ? words[script] : undefined,
  };
}

/** Whether what the step gets from others, or from a file, is run: then reading that is running it. */
export function runsWhatItGets({ words, input }: Pick<Step, 'words' | 'input'>): boolean {
  if (!/^(?:\.|source|eval|\w*sh|node|perl|python[\d.]*|ruby)$/.test(programName(words[0] ?? ''))) return false;
  return [...input, ...words].some((text) => text.includes(UNKNOWN)) || (/^(?:\.|source)$/.test(words[0]!) && words.some((word) => word.includes(TOKEN)));
}

/** "sed -n 1,50p file" */
const isPrinting = ([option, lines = '', ...files]: readonly string[]) =>
  option === '-n' && /^[\d,$]+p$/.test(lines) && !files.some((word) => word.startsWith('-'));
