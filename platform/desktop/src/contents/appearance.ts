// How large and over what a page is drawn: its zoom, an emulated device, its size where no window gives it one.
import type { Parameters } from 'electron';
import type { Params } from '../chromium/connection';

interface Size {
  width: number;
  height: number;
}
type Post = (method: string, params?: Params) => void;

export interface Appearance {
  zoom(): number;
  setZoom(factor: number): void;
  emulate(device: Parameters | undefined): void;
  setBackground(color: string): void;
}

/** `#rgb`, `#argb`, `#rrggbb` or `#aarrggbb`, as Electron writes them. */
export function parseColor(color: string): { r: number; g: number; b: number; a: number } | undefined {
  const digits = /^#([0-9a-f]{3,8})$/i.exec(color)?.[1];
  if (!digits || digits.length === 5 || digits.length === 7) return undefined;
  const long = digits.length < 6 ? [...digits].map((digit) => digit + digit).join('') : digits;
  const [a, r, g, b] = Buffer.from(long.padStart(8, 'f'), 'hex');
  return { r, g, b, a: a / 255 };
}

export function createAppearance(post: Post): Appearance {
  let factor = 1;
  let device: Parameters | undefined;

  function apply() {
    const { width, height }: Size = device?.viewSize ?? { width: 0, height: 0 };
    const scale = factor * (device?.scale ?? 1);
    // Without a size of its own the page keeps following its window.
    if (!device && Math.abs(factor - 1) < 0.01) return post('Emulation.clearDeviceMetricsOverride');
    post('Emulation.setDeviceMetricsOverride', {
      width: Math.round(width),
      height: Math.round(height),
      deviceScaleFactor: device?.deviceScaleFactor ?? 0,
      mobile: device?.screenPosition === 'mobile',
      scale,
      // The view keeps its own place; only what the page believes changes.
      dontSetVisibleSize: true,
      ...(device?.screenSize && { screenWidth: Math.round(device.screenSize.width), screenHeight: Math.round(device.screenSize.height) }),
    });
  }

  return {
    zoom: () => factor,
    setZoom(wanted) {
      const next = Math.min(5, Math.max(0.25, wanted));
      if (next === factor) return;
      factor = next;
      apply();
    },
    emulate(wanted) {
      if (!device && !wanted) return;
      device = wanted;
      apply();
    },
    setBackground(color) {
      const parsed = parseColor(color);
      if (parsed) post('Emulation.setDefaultBackgroundColorOverride', { color: parsed });
    },
  };
}
