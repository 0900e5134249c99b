/**
 * What the application's own tool servers offer, kept from one run to the next. It stands in their programs and is the same
 * in every folder, so a server need not run before its first tool is called.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord } from '@agent-vantle/contract/reading';
import type { WireMcpServer } from '@agent-vantle/contract/wire';
import { putInPlaceSync } from '@agent-vantle/system/files';
import type { OfferedTool } from './server';

export interface ToolLists {
  find(name: string, config: WireMcpServer): OfferedTool[] | undefined;
  keep(name: string, config: WireMcpServer, tools: OfferedTool[]): void;
}

/** The program as it stands on disk, and what it is told to offer; null for servers of the person, which may offer anything. */
function identity(name: string, config: WireMcpServer): string | null {
  if (config.type !== 'local' || !name.startsWith('agent-vantle-')) return null;
  const files = config.command.map((word) => {
    const found = statSync(word, { throwIfNoEntry: false });
    return found?.isFile() ? [word, found.size, found.mtimeMs] : [word];
  });
  return createHash('sha256').update(JSON.stringify(files)).digest('hex');
}

const isTool = (value: unknown): value is OfferedTool =>
  isRecord(value) && typeof value.name === 'string' && typeof value.description === 'string' && isRecord(value.inputSchema);

function read(file: string): Map<string, { id: string; tools: OfferedTool[] }> {
  try {
    const kept = Object.entries(JSON.parse(readFileSync(file, 'utf8')) as Record<string, { id: string; tools: OfferedTool[] }>);
    return new Map(kept.filter(([, entry]) => Array.isArray(entry?.tools) && entry.tools.every(isTool)));
  } catch {
    // The first run, or a damaged file: the servers tell again.
    return new Map();
  }
}

export function createToolLists(file: string | undefined, log: (message: string) => void): ToolLists {
  const lists = file ? read(file) : new Map<string, { id: string; tools: OfferedTool[] }>();
  return {
    find(name, config) {
      const id = identity(name, config);
      const known = lists.get(name);
      return id && known?.id === id ? known.tools : undefined;
    },
    keep(name, config, tools) {
      const id = identity(name, config);
      if (!id || lists.get(name)?.id === id) return;
      lists.set(name, { id, tools });
      if (!file) return;
      try {
        mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
        writeFileSync(`${file}.next`, JSON.stringify(Object.fromEntries(lists)), { mode: 0o600 });
        putInPlaceSync(`${file}.next`, file);
      } catch (error) {
        log(`tool lists: ${(error as Error).message}`);
      }
    },
  };
}
