const LONGEST_UNIT = 200;
const CHECK_EVERY = 1000;

/** Notices a model that says the same few words for ever; `length` is how long it may do so. */
export function createRepetitionWatch(length: number): (text: string) => boolean {
  let tail = '';
  let unchecked = 0;
  return (text) => {
    tail = (tail + text).slice(-length);
    unchecked += text.length;
    if (unchecked < CHECK_EVERY || tail.length < length) return false;
    unchecked = 0;
    for (let unit = 1; unit <= LONGEST_UNIT; unit++) {
      let at = length - 1;
      while (at >= unit && tail[at] === tail[at - unit]) at--;
      if (at < unit) return true;
    }
    return false;
  };
}
