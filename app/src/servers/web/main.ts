/** The web tool server: search and reading of public pages, over standard input and output. Its arguments name the tools to offer. */
import type { ToolOf } from '@agent-vantle/contract/agent-tools';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { z } from 'zod';
import { answer, offerOnly } from '../serving';
import { readWebPage } from './page-reader';
import { search } from './search';

/**
 * Counted in characters of the extracted text, not in bytes of the page as it was sent.
 */
const PAGE_CHARS = 40_000;
const server = new McpServer({ name: 'agent-vantle-web', version: '1.0.0' });

const webSearch = server.registerTool(
  'web_search',
  {
    title: 'Search the web',
    description:
      'Searches the web and gives titles, addresses and short snippets. Snippets are leads, not facts: read the best one to three pages with web_fetch before you state something, and cite them.',
    inputSchema: { query: z.string().min(1).max(400) },
  },
  ({ query }) =>
    answer(async () => {
      const hits = await search(query, { url: process.env.AV_SEARCH_URL, key: process.env.AV_SEARCH_KEY });
      return hits.length > 0
        ? hits.map(({ title, url, snippet }, index) => `${index + 1}. ${title}\n${url}\n${snippet}`).join('\n\n')
        : 'Nothing was found. Try other words.';
    }),
);

const webFetch = server.registerTool(
  'web_fetch',
  {
    title: 'Read a web page',
    description:
      'Reads one public web page or text file and gives its text with headings and links. Long pages come in parts. For servers on this computer use a command instead.',
    inputSchema: {
      url: z.string().min(1).max(4096),
      offset: z.number().int().min(0).optional().describe('Where to go on, as the answer says.'),
    },
  },
  ({ url, offset = 0 }) =>
    answer(async () => {
      // Nothing is kept between calls: each part reads and converts the whole page again, so an
      // offset fits only while the page gives the same text.
      const { address, title, text } = await readWebPage(url);
      const part = text.slice(offset, offset + PAGE_CHARS);
      // With 100000 characters and offset 40000, the part has 40000, 20000 are left, and the note
      // names offset 80000. An offset past the end gives an empty part and a negative rest, so no
      // note is added.
      const rest = text.length - offset - part.length;
      // Empty lines stay only when there is a part, which keeps the gap below the address. The
      // final trim removes the line that a missing title leaves at the top.
      return [
        title && `# ${title}`,
        address,
        '',
        part || '(no text)',
        rest > 0 ? `\n(${rest} more characters: call again with offset ${offset + part.length})` : '',
      ]
        .filter((line) => line !== '' || part)
        .join('\n')
        .trim();
    }),
);

offerOnly<ToolOf<'web'>>({ web_search: webSearch, web_fetch: webFetch }, process.argv.slice(2));
// From here on standard output carries the protocol, so nothing else may be printed there.
await server.connect(new StdioServerTransport());
