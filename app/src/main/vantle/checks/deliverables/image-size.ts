/** The pixel size of an image, read from the first bytes of its file. */

const format = (width: number, height: number) => `${width}x${height}`;
const startsWith = (bytes: Buffer, text: string, offset = 0) => bytes.toString('latin1', offset, offset + text.length) === text;

/**
 * The four letters at byte 12 name the first chunk, and each kind stores its size differently.
 * VP8X and VP8L hold it less one; "VP8 " has two scaling bits above the 14 of the size, which the
 * mask removes.
 */
function webp(bytes: Buffer): string | null {
  switch (bytes.toString('latin1', 12, 16)) {
    case 'VP8X':
      return format(1 + bytes.readUIntLE(24, 3), 1 + bytes.readUIntLE(27, 3));
    case 'VP8 ':
      return format(bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff);
    case 'VP8L': {
      const packed = bytes.readUInt32LE(21);
      return format((packed & 0x3fff) + 1, ((packed >>> 14) & 0x3fff) + 1);
    }
    default:
      return null;
  }
}

/**
 * These markers carry the size, except 196, 200 and 204, which lie in the same range but start no
 * frame.
 */
const isFrameStart = (marker: number) => marker >= 192 && marker <= 207 && ![196, 200, 204].includes(marker);

function jpeg(bytes: Buffer): string | null {
  let offset = 2;
  // The last byte read for a size is at offset + 8, so this bound keeps the reads inside the
  // buffer.
  while (offset + 9 < bytes.length) {
    if (bytes[offset] !== 255) {
      offset += 1;
      continue;
    }
    if (isFrameStart(bytes[offset + 1] as number)) return format(bytes.readUInt16BE(offset + 7), bytes.readUInt16BE(offset + 5));
    // The length counts its own two bytes but not the two of the marker.
    offset += 2 + bytes.readUInt16BE(offset + 2);
  }
  return null;
}

/** As "1080x1350"; null when the header can't be read. */
export function imageSizeOf(content: Uint8Array): string | null {
  // A view of the same memory. Offset and length must be passed on, since the content may be a
  // slice of a larger buffer.
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength);
  if (bytes[0] === 137 && bytes[1] === 80 && bytes.length > 24) return format(bytes.readUInt32BE(16), bytes.readUInt32BE(20));
  if (startsWith(bytes, 'GI') && bytes.length > 10) return format(bytes.readUInt16LE(6), bytes.readUInt16LE(8));
  if (startsWith(bytes, 'WEBP', 8) && bytes.length > 30) return webp(bytes);
  if (bytes[0] === 255 && bytes[1] === 216 && bytes.length > 4) return jpeg(bytes);
  return null;
}
