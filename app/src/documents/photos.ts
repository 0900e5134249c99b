/** Photos for documents: as upright as they were taken, and with no more pixels than a page shows. */
import jpeg from 'jpeg-js';
import { turnOf } from './deck/orientation';
import { lighter } from './deck/photo-size';
import type { LoadedImage } from './images';

const QUALITY = 88;
const PROFILE = 0xe2;

/** The segments that say which colours the numbers mean; without them a photo turns pale. */
function colorProfile(bytes: Buffer): Buffer {
  const found: Buffer[] = [];
  for (let at = 2; at + 4 < bytes.length && bytes[at] === 0xff && bytes[at + 1] !== 0xda; at += 2 + bytes.readUInt16BE(at + 2))
    if (bytes[at + 1] === PROFILE) found.push(bytes.subarray(at, at + 2 + bytes.readUInt16BE(at + 2)));
  return Buffer.concat(found);
}

function turned(bytes: Buffer, turn: 90 | 180 | 270): Buffer {
  const { data, width, height } = jpeg.decode(bytes, { useTArray: true, maxMemoryUsageInMB: 1024 });
  const [from, to] = [new Uint32Array(data.buffer, data.byteOffset, width * height), new Uint32Array(width * height)];
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const place = turn === 180 ? (height - 1 - y) * width + (width - 1 - x) : turn === 90 ? x * height + (height - 1 - y) : (width - 1 - x) * height + y;
      to[place] = from[y * width + x]!;
    }
  const size = turn === 180 ? { width, height } : { width: height, height: width };
  const encoded = jpeg.encode({ data: Buffer.from(to.buffer), ...size }, QUALITY).data;
  return Buffer.concat([encoded.subarray(0, 2), colorProfile(bytes), encoded.subarray(2)]);
}

/** Neither Word nor PDF readers heed the camera's note on how to turn a photo. */
export function readyPhoto(picture: LoadedImage): LoadedImage {
  const { data: plain, turn } = picture.type === 'jpg' ? turnOf(picture.data) : { data: picture.data, turn: 0 as const };
  const data = lighter(plain, picture) ?? plain;
  const kind = data[0] === 0xff ? ({ type: 'jpg', mime: 'image/jpeg' } as const) : {};
  if (turn === 0) return { ...picture, ...kind, data };
  const { width, height } = picture;
  return { ...picture, ...kind, data: turned(data, turn), ...(turn !== 180 && { width: height, height: width }) };
}
