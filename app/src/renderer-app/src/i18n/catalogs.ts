/** All translation catalogs at once, and what the tests hold them to. */
import type { Catalog } from './lookup';

export { EN_STRINGS } from '@agent-vantle/ui/strings';

const files = import.meta.glob<Catalog>('./languages/*.ts', { import: 'default', eager: true });

/** By language id. English needs none. The page itself reads only the one it shows. */
export const CATALOGS: Record<string, Catalog> = Object.fromEntries(
  Object.entries(files).map(([file, catalog]) => [file.replace(/^.*\/|\.ts$/g, ''), catalog]),
);

/** Sentences with placeholders that the code builds outside a literal call. */
export const TEMPLATES = [
  'Preview {name}',
  'Download {name}',
  'Attached image {n}',
  'Thought for a moment',
  'Thought for {n}s',
  'Remove {name}',
  'Attach up to {n} files per message.',
  'Actions for {title}',
  '{n}% of monthly allowance left',
  '{n}% left',
  'Always allow: {pattern}',
  '{done} of {total} done',
  '{n} of {total}',
  '1 step',
  '{n} steps',
  '{n} failed',
  'Attached: {names}',
  'Generating {n} images',
  'About {n} seconds',
  '{n} images ready',
  'View {name}',
  'Reading {name}',
  'Writing {name}',
  'Running {name}',
  'Stopped: {what}',
  'More for {name}',
  '+ {n} more',
  'Play {name}',
  'used {name}',
  '{list}, and 1 more step',
  '{list}, and {n} more steps',
  '{running} of {n} agents working',
  '{n} agents',
];
