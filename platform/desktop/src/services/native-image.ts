// Images in memory. Every call answers at once, as Electron's do, so the codecs are synchronous ones.
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Rectangle, ResizeOptions, Size } from 'electron';
import { crop, type Pixels, resize, swapRedAndBlue } from './pixels';

type Decoder = { decode(bytes: Uint8Array): Pixels };

// Loaded with the first image of their kind; most runs need one of them or none.
const load = createRequire(import.meta.url);
const SIGNATURES: [RegExp, string][] = [
  [/^\x89PNG\r\n\x1a\n/, '@cwasm/lodepng'],
  [/^\xff\xd8\xff/, '@cwasm/jpeg-turbo'],
  [/^GIF8[79]a/, '@cwasm/nsgif'],
  [/^RIFF....WEBP/s, '@cwasm/webp'],
  [/^BM/, '@cwasm/nsbmp'],
];

function decode(bytes: Buffer): Pixels | null {
  const start = bytes.toString('latin1', 0, 16);
  const codec = SIGNATURES.find(([signature]) => signature.test(start))?.[1];
  if (!codec) return null;
  try {
    const { width, height, data } = (load(codec) as Decoder).decode(bytes);
    return { width, height, data };
  } catch {
    // A damaged picture is an empty one; callers ask isEmpty().
    return null;
  }
}

export class NativeImage {
  private made: Pixels | null | undefined;

  constructor(
    /** Made when someone looks at it: a tray or a taskbar that isn't there never does. */
    private readonly source: Pixels | null | { width: number; height: number; make(): Pixels },
    private png?: Buffer,
  ) {}

  /** For this layer's own services. */
  get pixels(): Pixels | null {
    const { source } = this;
    this.made ??= source && 'make' in source ? source.make() : source;
    return this.made;
  }

  isEmpty(): boolean {
    return this.source === null;
  }

  getSize(): Size {
    const { width, height } = this.source ?? { width: 0, height: 0 };
    return { width, height };
  }

  getAspectRatio(): number {
    const { width, height } = this.getSize();
    return height ? width / height : 1;
  }

  resize({ width, height }: ResizeOptions): NativeImage {
    if (this.isEmpty()) return this;
    const now = this.getSize();
    const ratio = this.getAspectRatio();
    const wanted = { width: width ?? (height ? height * ratio : now.width), height: height ?? (width ? width / ratio : now.height) };
    const size = { width: Math.max(1, Math.round(wanted.width)), height: Math.max(1, Math.round(wanted.height)) };
    return new NativeImage({ ...size, make: () => resize(this.pixels!, size.width, size.height) });
  }

  crop(area: Rectangle): NativeImage {
    return new NativeImage(this.pixels && crop(this.pixels, area));
  }

  toPNG(): Buffer {
    if (!this.pixels) return Buffer.alloc(0);
    const { encode } = load('@cwasm/lodepng') as { encode(image: Pixels): Uint8Array };
    this.png ??= Buffer.from(encode(this.pixels));
    return this.png;
  }

  toJPEG(quality: number): Buffer {
    if (!this.pixels) return Buffer.alloc(0);
    const { encode } = load('jpeg-js') as { encode(image: Pixels, quality: number): { data: Buffer } };
    return encode(this.pixels, quality).data;
  }

  /** Blue, green, red, alpha. */
  toBitmap(): Buffer {
    return this.pixels ? swapRedAndBlue(this.pixels.data) : Buffer.alloc(0);
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.toPNG().toString('base64')}`;
  }
}

function createFromBuffer(bytes: Buffer): NativeImage {
  const pixels = decode(bytes);
  return new NativeImage(pixels, pixels && bytes[0] === 0x89 ? bytes : undefined);
}

export const nativeImage = {
  createEmpty: () => new NativeImage(null),
  createFromBuffer,
  createFromPath(path: string): NativeImage {
    try {
      return createFromBuffer(readFileSync(path));
    } catch {
      // A missing file gives an empty image, as in Electron.
      return new NativeImage(null);
    }
  },
  createFromDataURL(url: string): NativeImage {
    const [, base64, data] = /^data:[^,]*?(;base64)?,(.*)$/s.exec(url) ?? [];
    if (data === undefined) return new NativeImage(null);
    return createFromBuffer(base64 ? Buffer.from(data, 'base64') : Buffer.from(decodeURIComponent(data), 'latin1'));
  },
};
