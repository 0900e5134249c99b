/** The tasks tool server: started by the engine in the project folder, spoken to over standard input and output. Its arguments name the tools to offer. */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { registerTasks } from './tools';

const server = new McpServer({ name: 'agent-vantle-tasks', version: '1.0.0' });
registerTasks(server, process.cwd(), process.argv.slice(2));
await server.connect(new StdioServerTransport());
