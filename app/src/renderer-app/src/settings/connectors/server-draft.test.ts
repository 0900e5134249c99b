import type { McpServerConfig } from '@agent-vantle/contract';
import { expect, it } from 'vitest';
import { fromDraft, NEW_SERVER, toDraft } from './server-draft';

const program: McpServerConfig = { transport: 'stdio', command: 'npx', args: [], disabled: false };

it('reads a command line and its variables', () => {
  const draft = { ...NEW_SERVER, command: ' npx -y "my server" "" --flag', env: ' TOKEN=a=b \n\n=x\nTOKEN=c\nEMPTY' };
  expect(fromDraft(draft)).toEqual({
    transport: 'stdio',
    command: 'npx',
    args: ['-y', 'my server', '', '--flag'],
    env: { TOKEN: 'c', '=x': '', EMPTY: '' },
    disabled: false,
  });
});

it.each<McpServerConfig>([
  { ...program, args: ['-y', 'a b', '', 'say "hi"'], cwd: '/home/ada', env: { TOKEN: '********' } },
  { transport: 'streamable-http', url: 'https://mcp.example/mcp', headers: { Authorization: '********' }, env: { REGION: '********' }, disabled: true },
])('gives back unchanged what was only looked at', (server) => {
  expect(fromDraft(toDraft('own', server), server)).toEqual(server);
});

it('changes only what was edited', () => {
  const server = { ...program, args: ['say "hi"'], cwd: '/home/ada', env: { TOKEN: '********' } };
  expect(fromDraft({ ...toDraft('own', server), command: 'node server.js', env: '' }, server)).toEqual({
    ...program,
    command: 'node',
    args: ['server.js'],
    cwd: '/home/ada',
  });
  const remote = fromDraft({ ...toDraft('own', server), kind: 'remote', url: ' https://mcp.example/mcp ', env: '' }, server);
  expect(remote).toEqual({ transport: 'streamable-http', url: 'https://mcp.example/mcp', disabled: false });
});
