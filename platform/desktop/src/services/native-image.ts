// Images in memory. Only what a page capture needs: PNG bytes and their size.

export class NativeImage {
  constructor(private readonly png: Buffer) {}

  isEmpty(): boolean {
    return this.png.length === 0;
  }

  /** The size stands at a fixed place of a PNG's first chunk. */
  getSize(): { width: number; height: number } {
    return this.isEmpty() ? { width: 0, height: 0 } : { width: this.png.readUInt32BE(16), height: this.png.readUInt32BE(20) };
  }

  toPNG(): Buffer {
    return this.png;
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.png.toString('base64')}`;
  }
}

const isPng = (bytes: Buffer) => bytes.subarray(0, 8).equals(Buffer.from('89504e470d0a1a0a', 'hex'));

export const nativeImage = {
  createEmpty: () => new NativeImage(Buffer.alloc(0)),
  createFromBuffer: (bytes: Buffer) => new NativeImage(isPng(bytes) ? bytes : Buffer.alloc(0)),
};
