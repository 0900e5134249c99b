/** Every tool that a server offers; long lists come in pages. */
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Tool } from '@modelcontextprotocol/sdk/types.js';

const MOST_PAGES = 50;

export async function allTools(client: Client): Promise<Tool[]> {
  if (!client.getServerCapabilities()?.tools) return [];
  const tools: Tool[] = [];
  let cursor: string | undefined;
  // A server that goes on sending cursors is asked 50 times at most; the tools gathered by then
  // are returned without an error.
  for (let page = 0; page < MOST_PAGES; page += 1) {
    const { tools: found, nextCursor } = await client.listTools({ cursor });
    tools.push(...found);
    // A missing or empty cursor marks the last page.
    if (!nextCursor) break;
    cursor = nextCursor;
  }
  return tools;
}
