import type { SpawnOptions, spawn } from 'node:child_process';
import crossSpawn from 'cross-spawn';
import { needProgram, pathFolders } from './programs.mjs';

/** Starts a program by name or path. On Windows many are `.cmd` files, which need a shell and its quoting. */
export const start = ((command: string, args: readonly string[], options: SpawnOptions) =>
  crossSpawn(needProgram(command, pathFolders(options.env)), args, options)) as typeof spawn;
