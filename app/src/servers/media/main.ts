/** The media tool server: pictures for the agent, over standard input and output. Its arguments name the tools to offer. */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { registerMedia } from './tools';

const server = new McpServer({ name: 'agent-vantle-media', version: '1.0.0' });
registerMedia(server, process.argv.slice(2));
await server.connect(new StdioServerTransport());
