/** What may be attached, and how each file gets to where the agent can read it. */
import type { AttachedFile } from '@agent-vantle/contract';
import { kindOfFile } from '@agent-vantle/contract/file-kinds';
import type { AttachmentRules, ComposerFile } from '@agent-vantle/ui';
import { useEffect, useMemo } from 'react';
import { host } from '../../bridge';
import { hostErrorText } from '../../host-errors';
import { t } from '../../i18n';

const MAX_FILES = 10;
const MIB = 1024 * 1024;
const MAX_DOC_BYTES = 20 * MIB;
const MAX_FILE_BYTES = 10 * MIB;

/** Pictures that may come without a file, such as a pasted screenshot. */
const PASTED_TYPES = new Map([
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
]);

/** Kept as a private copy, which the document tools can read wherever the person's own file lies. */
function isDocument({ name }: File): boolean {
  const { label, view, whole } = kindOfFile(name);
  return Boolean(label && (whole || view === 'pdf' || view === 'html'));
}

function validate(file: File): void {
  if (isDocument(file) && file.size > MAX_DOC_BYTES) throw new Error(t('Attach a document no larger than 20 MB.'));
  if (!isDocument(file) && file.size > MAX_FILE_BYTES) throw new Error(t('Attach a file no larger than 10 MB.'));
}

/** Has the main process keep the file, and answers under its own name. */
async function keepCopy(file: File, name: string, failure: string): Promise<AttachedFile> {
  const answer = await host().attachmentPrepare({ name, bytes: new Uint8Array(await file.arrayBuffer()) });
  if (!answer?.path || answer.error) throw new Error(answer?.error ? hostErrorText(answer.error) : failure);
  return { path: answer.path, name };
}

function pastedName({ name }: File, extension: string): string {
  if (name && !/^image\.\w+$/i.test(name)) return name;
  return `Screenshot ${new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-')}${extension}`;
}

async function save(file: File): Promise<AttachedFile> {
  if (isDocument(file)) return keepCopy(file, file.name, t('The document could not be read.'));
  // Some shells look the path up outside the page, so the answer may be a promise.
  const path = await host().droppedPath(file);
  if (path) return { path, name: file.name };
  const failure = t('This file could not be attached. Drag it from a folder instead.');
  const extension = PASTED_TYPES.get(file.type);
  if (!extension) throw new Error(failure);
  return keepCopy(file, pastedName(file, extension), failure);
}

const build = (text: string, files: ComposerFile[]) => ({ text, files: files.flatMap(({ saved }) => (saved ? [{ path: saved.path, name: saved.name }] : [])) });

/** The composer's rules, the same for as long as the dock shows; its thumbnails are given back afterwards. */
export function useComposerHandlers(): AttachmentRules & { build: typeof build } {
  const thumbnails = useMemo(() => new Set<string>(), []);
  useEffect(
    () => () => {
      for (const address of thumbnails) URL.revokeObjectURL(address);
    },
    [thumbnails],
  );
  return useMemo(
    () => ({
      maxFiles: MAX_FILES,
      validate,
      build,
      async upload(file) {
        const saved = await save(file);
        if (!file.type.startsWith('image/')) return { saved };
        const imageUrl = URL.createObjectURL(file);
        thumbnails.add(imageUrl);
        return { saved, imageUrl };
      },
    }),
    [thumbnails],
  );
}
