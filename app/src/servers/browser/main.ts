/** The browser tool server, over standard input and output. Its arguments name the tools to offer. */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { askApplication } from '../door';
import { registerBrandTools } from './brand-tools';
import { registerPageTools } from './pages';
import { registerPersonBrowser } from './person/tools';

const server = new McpServer({ name: 'agent-vantle-browser', version: '1.0.0' });
const [folder, offered] = [process.cwd(), process.argv.slice(2)];
registerPersonBrowser(server, offered);
registerPageTools(server, folder, offered);
registerBrandTools(server, folder, offered, { analyze: (request) => askApplication('brand-analyze', { ...request, folder }) });
await server.connect(new StdioServerTransport());
