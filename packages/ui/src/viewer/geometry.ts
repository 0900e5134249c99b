/** Where a zoomed picture sits on its stage. All values are pixels; offsets count from the stage's centre. */

export interface Size {
  width: number;
  height: number;
}
export interface Point {
  x: number;
  y: number;
}
/** A zoomed picture; a fitted one has no view. */
export interface View extends Point {
  zoom: number;
}

export const ZOOM_STEP = 1.5;
const LARGEST_ZOOM = 8;
const TOLERANCE = 0.001;
const CENTRE: Point = { x: 0, y: 0 };

export interface Frame {
  fit: number;
  largest: number;
  zoomOf(view: View | null): number;
  isZoomed(view: View | null): boolean;
  /** The view held inside the stage's edges; nothing when that leaves it fitted. */
  settle(view: View): View | null;
  /** Zooms so that the picture's place under `about` stays there. */
  zoomTo(view: View | null, zoom: number, about?: Point): View | null;
}

export function frameOf(picture: Size | null, stage: Size | null): Frame {
  const measured = picture?.width && picture.height && stage?.width && stage.height ? { picture, stage } : null;
  const fit = measured ? Math.min(1, stage!.width / picture!.width, stage!.height / picture!.height) : 1;
  const largest = Math.max(LARGEST_ZOOM, fit);
  const hold = (zoom: number) => Math.min(largest, Math.max(fit, zoom));
  const zoomOf = (view: View | null) => (view ? hold(view.zoom) : fit);

  const settle = (view: View): View | null => {
    const zoom = hold(view.zoom);
    if (zoom <= fit + TOLERANCE) return null;
    const within = (offset: number, length: number, room: number) => {
      const most = Math.max(0, (length * zoom - room) / 2);
      return Math.min(most, Math.max(-most, offset)) + 0;
    };
    if (!measured) return { zoom, x: 0, y: 0 };
    return { zoom, x: within(view.x, picture!.width, stage!.width), y: within(view.y, picture!.height, stage!.height) };
  };

  return {
    fit,
    largest,
    zoomOf,
    isZoomed: (view) => zoomOf(view) > fit + TOLERANCE,
    settle,
    zoomTo(view, zoom, about = CENTRE) {
      const next = hold(zoom);
      const ratio = next / zoomOf(view);
      const from = view ?? CENTRE;
      return settle({ zoom: next, x: about.x - (about.x - from.x) * ratio, y: about.y - (about.y - from.y) * ratio });
    },
  };
}
