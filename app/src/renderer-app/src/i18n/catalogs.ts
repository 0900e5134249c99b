/** The translation catalogs, and what the build's check holds them to. */
import type { Catalog } from './lookup';

export { EN_STRINGS } from '@agent-vantle/ui/strings';

/** By language id. English needs none; a language without a catalog is not offered by the system's preferences. */
export const CATALOGS: Record<string, Catalog> = {};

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
