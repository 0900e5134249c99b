/** The official library's parts used for sign-ins, in one module: loading it takes a while, which only a sign-in needs to wait for. */
export { auth } from '@modelcontextprotocol/sdk/client/auth.js';
export { Client } from '@modelcontextprotocol/sdk/client/index.js';
export { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
