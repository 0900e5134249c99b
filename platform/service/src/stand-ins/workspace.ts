/** What a stand-in app holds: a few pages that the agent can search, read and add to. They last as long as the service runs. */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';

export { StreamableHTTPServerTransport as Transport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';

interface Page {
  id: string;
  title: string;
  text: string;
}

/**
 * Keyed by the page's id. A map keeps the order of insertion, so search results list new pages
 * last.
 */
export type Workspace = Map<string, Page>;

/**
 * Each call builds a new map, so additions to one workspace do not show in another.
 */
export const createWorkspace = (): Workspace =>
  new Map(
    [
      { id: 'page-1', title: 'Launch plan', text: 'The boat tours open on 2 May. Still to do: tickets, the tide table for the pier, a rain plan.' },
      { id: 'page-2', title: 'Suppliers', text: 'Life jackets: Norrland Safety. Fuel: Quay 4. Both want an answer by Friday.' },
      { id: 'page-3', title: 'Meeting notes', text: 'Noor takes the posters, Sam asks the harbour office about the second berth.' },
    ].map((page) => [page.id, page]),
  );

/**
 * The pages come from outside, so what a tool adds stays in the caller's map and is seen by any
 * other server given the same one.
 */
export function workspaceServer(app: string, pages: Workspace): McpServer {
  const server = new McpServer({ name: `${app} (development service)`, version: '1.0.0' });
  // A failure travels as a normal result with `isError` set, so the agent can read the reason.
  const say = (text: string, isError = false) => ({ content: [{ type: 'text' as const, text }], isError });

  server.registerTool(
    'search_pages',
    { description: 'Searches the pages of the workspace; without words it lists them all.', inputSchema: { query: z.string().optional() } },
    ({ query = '' }) => {
      // The query is matched as one phrase, not word by word: 'tide table' finds page-1, 'table
      // tide' does not. An empty query is contained in every text.
      const found = [...pages.values()].filter(({ title, text }) => `${title} ${text}`.toLowerCase().includes(query.toLowerCase()));
      return say(found.map(({ id, title }) => `${id}: ${title}`).join('\n') || 'Nothing was found.');
    },
  );
  server.registerTool('read_page', { description: 'Reads a page.', inputSchema: { id: z.string() } }, ({ id }) => {
    const page = pages.get(id);
    return page ? say(`# ${page.title}\n\n${page.text}`) : say(`There is no page ${id}.`, true);
  });
  // The schema is checked before the function runs: an empty title is refused, an empty text is
  // allowed.
  server.registerTool('create_page', { description: 'Adds a page.', inputSchema: { title: z.string().min(1), text: z.string() } }, ({ title, text }) => {
    // With the three first pages the next id is page-4. Counting works because no tool removes a
    // page; after a removal the id could repeat and `set` would replace an existing page.
    const id = `page-${pages.size + 1}`;
    pages.set(id, { id, title, text });
    return say(`Created ${id}: ${title}`);
  });
  return server;
}
