/** Downloading and copying a picture with what a page can do by itself. */
import type { UiFile } from '../rows';

const EXTENSIONS: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/avif': 'avif',
  'image/svg+xml': 'svg',
  'image/bmp': 'bmp',
};
const LONGEST_NAME = 120;
const KEPT_FOR_MS = 60_000;

const extensionAt = (address: string) => /\.(png|jpe?g|gif|webp|avif|svg)$/i.exec(address.split(/[?#]/)[0]!)?.[1]?.toLowerCase().replace('jpeg', 'jpg');

/** A file name that every system accepts, with an extension. */
export function imageFileName(file: UiFile, src: string): string {
  const segment = file.name.split(/[\\/]/).at(-1)!;
  const name =
    segment
      .replace(/[\u0000-\u001f<>:"|?*]/g, '')
      .trim()
      .slice(0, LONGEST_NAME) || 'image';
  if (/\.(?:png|jpe?g|gif|webp|avif|svg|bmp)$/i.test(name)) return name;
  const type = file.mediaType ?? /^data:([^;,]+)/.exec(src)?.[1] ?? '';
  return `${name.replace(/\s+/g, '-')}.${EXTENSIONS[type.toLowerCase()] ?? extensionAt(file.url) ?? extensionAt(src) ?? 'png'}`;
}

function saveAddress(address: string, name: string): void {
  const link = document.createElement('a');
  link.href = address;
  link.download = name;
  link.rel = 'noopener';
  document.body.append(link);
  link.click();
  link.remove();
}

export async function downloadImage(file: UiFile, src: string): Promise<void> {
  const name = imageFileName(file, src);
  if (/^\/(?!\/)/.test(src)) return saveAddress(`${src}${src.includes('?') ? '&' : '?'}download=1`, name);
  if (/^(?:data|blob):/i.test(src)) return saveAddress(src, name);
  try {
    const response = await fetch(src, { credentials: 'omit', mode: 'cors' });
    if (!response.ok) throw new Error(`Download answered ${response.status}`);
    const address = URL.createObjectURL(await response.blob());
    saveAddress(address, name);
    setTimeout(() => URL.revokeObjectURL(address), KEPT_FOR_MS);
  } catch {
    // A picture the page may not read can still be opened, and saved from there.
    window.open(src, '_blank', 'noopener,noreferrer');
  }
}

async function asPng(src: string): Promise<Blob> {
  const image = new Image();
  if (/^https?:/i.test(src)) image.crossOrigin = 'anonymous';
  image.src = src;
  await image.decode();
  const canvas = document.createElement('canvas');
  canvas.width = image.naturalWidth;
  canvas.height = image.naturalHeight;
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  if (!blob) throw new Error('No image');
  return blob;
}

export async function copyImage(src: string): Promise<void> {
  if (typeof ClipboardItem === 'undefined' || !navigator.clipboard?.write) throw new Error('Clipboard unavailable');
  // The clipboard takes the picture as a promise: waiting for it first would lose the person's click as the permission.
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': asPng(src) })]);
}
