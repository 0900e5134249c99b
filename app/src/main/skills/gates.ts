/** Skills that only some computers or projects can use. */
import { join } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import { readJson } from '../programs/json-file';
import type { SkillsState } from './records';

/**
 * Names are matched exactly, so a skill missing from this list is not held back by the platform.
 */
export const MACOS_ONLY: ReadonlySet<string> = new Set([
  'caption-templates',
  'character-pipeline',
  'cinematic-motion',
  'color-grading',
  'create-skill-from-timeline',
  'motion-graphics',
  'multi-cam-editing',
  'podcast-ad',
  'ugc-editing',
  'ugc-photo-prompts',
  'ugc-video-prompts',
  'video-prompting',
  'timeless-love-story',
]);

export interface GateContext {
  platform: string;
  expoProject: boolean;
  disabledClusters: ReadonlySet<string>;
  forcedClusters: ReadonlySet<string>;
}

interface Cluster {
  id: string;
  has(name: string): boolean;
  allowed(context: GateContext): boolean;
}

/**
 * The stored disabled and forced lists are compared with these ids, so renaming one makes earlier
 * choices lose their effect.
 */
export const CLUSTERS: readonly Cluster[] = [
  { id: 'expo', has: (name) => /^(expo|eas)-/.test(name), allowed: ({ expoProject }) => expoProject },
  { id: 'palmier', has: (name) => MACOS_ONLY.has(name), allowed: ({ platform }) => platform === 'darwin' },
];

/**
 * Either sign is enough: a filled `expo` entry in app.json, or `expo` among the two dependency
 * lists of package.json.
 */
export function isExpoProject(folder: unknown): boolean {
  if (typeof folder !== 'string' || !folder) return false;
  if (record(readJson(join(folder, 'app.json'))).expo) return true;
  const { dependencies, devDependencies } = record(readJson(join(folder, 'package.json')));
  return [dependencies, devDependencies].some((list) => Object.hasOwn(record(list), 'expo'));
}

export interface GateOptions {
  platform?: string;
  projectRoots?: string[];
}

/** `recentFolders`: the person's projects, asked for only when the options name none. */
export function gateContext(state: SkillsState, recentFolders: () => unknown[], { platform = process.platform, projectRoots }: GateOptions = {}): GateContext {
  // An empty `projectRoots` still counts as given: `recentFolders` is not asked and `expoProject`
  // is false.
  return {
    platform,
    expoProject: (projectRoots ?? recentFolders()).some(isExpoProject),
    disabledClusters: new Set(state.disabledClusters),
    forcedClusters: new Set(state.forcedClusters),
  };
}

/**
 * A name in no cluster passes, since `every` is true for an empty list. Disabled beats forced, and
 * forced beats the cluster's own test: `expo-router` without an Expo project is refused, passes
 * once `expo` is forced, and is refused again if `expo` is disabled as well.
 */
export const gateAllows = (name: string, context: GateContext): boolean =>
  CLUSTERS.filter((cluster) => cluster.has(name)).every(
    ({ id, allowed }) => !context.disabledClusters.has(id) && (context.forcedClusters.has(id) || allowed(context)),
  );
