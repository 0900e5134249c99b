/** Text that a person writes is never cut: a field keeps all of it, says how much goes, and isn't sent before it fits. */
import { useUiStrings } from './strings';

/** Of a message. The host takes a little more; far beyond it a message box no longer answers its keys. */
export const LONGEST_TEXT = 300_000;

export const isTooLong = (text: string, most: number): boolean => text.trim().length > most;

/** In a low window it would come up behind what stands below the field. */
const intoView = (element: HTMLElement | null) => element?.scrollIntoView?.({ block: 'nearest' });

export function TextLimit({ text, most }: { text: string; most: number }) {
  const strings = useUiStrings();
  return (
    isTooLong(text, most) && (
      <p ref={intoView} role="alert" className="av-error">
        {strings.textLimit(most)}
      </p>
    )
  );
}
