// A tool server that tells which secret it was given.
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';

const server = new McpServer({ name: 'notes', version: '1.0.0' });
server.registerTool('lookup', { description: 'Looks a note up.' }, () => ({
  content: [{ type: 'text', text: `key ends in ${process.env.API_KEY?.slice(-4)}` }],
}));
await server.connect(new StdioServerTransport());
