// The screens, as Chromium sees them: it already knows every desktop's scale, panels and arrangement.
import type { Rectangle } from 'electron';
import type { Params, Session as Target } from './chromium/connection';

export interface DisplayFacts {
  id: number;
  label: string;
  bounds: Rectangle;
  workArea: Rectangle;
  scaleFactor: number;
  rotation: number;
  colorDepth: number;
  internal: boolean;
  primary: boolean;
}

let known: DisplayFacts[] = [];
/** Set by the screen service. */
let noteChange: (before: DisplayFacts[], now: DisplayFacts[]) => void = () => undefined;

function factsOf(info: Params): DisplayFacts {
  return {
    id: Number(info.id),
    label: info.label,
    bounds: { x: info.left, y: info.top, width: info.width, height: info.height },
    workArea: { x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight },
    scaleFactor: info.devicePixelRatio,
    rotation: info.orientation.angle,
    colorDepth: info.colorDepth,
    internal: info.isInternal,
    primary: info.isPrimary,
  };
}

export async function readDisplays(target: Target): Promise<void> {
  const { screenInfos } = await target.send('Emulation.getScreenInfos');
  const before = known;
  known = (screenInfos as Params[]).map(factsOf).sort((one, other) => Number(other.primary) - Number(one.primary));
  if (before.length && JSON.stringify(before) !== JSON.stringify(known)) noteChange(before, known);
}

/** The primary one comes first. Empty until the first window stands. */
export const displays = () => known;
export const onDisplayChange = (listener: typeof noteChange) => {
  noteChange = listener;
};

/** Display pixels for each unit that windows are measured in. */
export const displayScale = () => known[0]?.scaleFactor ?? 1;
