/** The GitHub tool server: reads what the person's GitHub account can see, over standard input and output. Its arguments name the tools to offer. */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { Octokit } from '@octokit/rest';
import { registerGithub } from './tools';

const { AV_GITHUB_TOKEN: auth, AV_GITHUB_API: baseUrl } = process.env;
const silent = { debug() {}, info() {}, warn: console.error, error() {} };
const github = new Octokit({ auth, userAgent: 'agent-vantle', log: silent, ...(baseUrl && { baseUrl }) });

const server = new McpServer({ name: 'agent-vantle-github', version: '1.0.0' });
registerGithub(server, github, process.argv.slice(2));
await server.connect(new StdioServerTransport());
