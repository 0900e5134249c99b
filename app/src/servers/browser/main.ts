/** The browser tool server, over standard input and output. Its arguments name the tools to offer. */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { registerPersonBrowser } from './person/tools';

const server = new McpServer({ name: 'agent-vantle-browser', version: '1.0.0' });
registerPersonBrowser(server, process.argv.slice(2));
await server.connect(new StdioServerTransport());
