// A tool server whose page check finds no fault.
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { z } from 'zod';

const server = new McpServer({ name: 'browser', version: '1.0.0' });
// Gives the same answer for any path and reads no page, so a test depends on the call being made,
// not on what the page holds.
server.registerTool('page_check', { description: 'Checks a page.', inputSchema: { path: z.string() } }, () => ({
  content: [{ type: 'text', text: 'Page check passed' }],
}));
await server.connect(new StdioServerTransport());
