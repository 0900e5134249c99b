/*
 * Checks the conversion between a stored server and the text in its form, with plain calls and no
 * rendering. One group gives `fromDraft` typed text and compares the arguments and variables read
 * from it. The other sends a server through `toDraft` and back, with the stored entry alongside
 * where hidden fields have to survive.
 */
import type { McpServerConfig } from '@agent-vantle/contract';
import { expect, it } from 'vitest';
import { fromDraft, NEW_SERVER, toDraft } from './server-draft';

const program: McpServerConfig = { transport: 'stdio', command: 'npx', args: [], disabled: false };

it('reads a command line and its variables', () => {
  // The first `=` splits a line, so TOKEN is `a=b` until the later line makes it `c`. `=x` has
  // nothing before its sign and becomes a name as a whole.
  const draft = { ...NEW_SERVER, command: ' npx -y "my server" "" --flag', env: ' TOKEN=a=b \n\n=x\nTOKEN=c\nEMPTY' };
  expect(fromDraft(draft)).toEqual({
    transport: 'stdio',
    command: 'npx',
    args: ['-y', 'my server', '', '--flag'],
    env: { TOKEN: 'c', '=x': '', EMPTY: '' },
    disabled: false,
  });
});

it.each([
  ['--root="/my docs"', ['--root=/my docs']],
  [`--json='{"a": 1}' x`, ['--json={"a": 1}', 'x']],
  ['"say \\"hi there\\""', ['say "hi there"']],
  ['"C:\\My files\\" C:\\temp', ['C:\\My files\\', 'C:\\temp']],
  [`O'Brien`, [`O'Brien`]],
])('reads the arguments %s as a shell does', (line, args) => {
  // `run` takes the program's place, so that the whole line under test ends up in `args`.
  expect(fromDraft({ ...NEW_SERVER, command: `run ${line}` }).args).toEqual(args);
});

it('writes every argument so that it is read back as it was', () => {
  const signs = ['a', ' ', '"', "'", '\\'];
  // All strings of one to three signs; the `Set` below reduces the 375 made here to 155.
  const words = signs.flatMap((a) => signs.flatMap((b) => signs.flatMap((c) => [a, a + b, a + b + c])));
  for (const word of new Set(words)) {
    // A plain neighbour between two copies shows that no quote runs on into the next argument.
    const args = [word, 'next one', word];
    expect(fromDraft(toDraft('own', { ...program, args })).args).toEqual(args);
  }
});

it.each<McpServerConfig>([
  { ...program, args: ['-y', 'a b', '', 'say "hi"'], cwd: '/home/ada', env: { TOKEN: '********' } },
  { transport: 'streamable-http', url: 'https://mcp.example/mcp', headers: { Authorization: '********' }, env: { REGION: '********' }, disabled: true },
])('gives back unchanged what was only looked at', (server) => {
  expect(fromDraft(toDraft('own', server), server)).toEqual(server);
});

it('leaves a server off that was switched off while its form was open', () => {
  // The draft has no field for `disabled`; it comes from the stored entry at the time of saving.
  expect(fromDraft(toDraft('own', program), { ...program, disabled: true }).disabled).toBe(true);
});

it('changes only what was edited', () => {
  const server = { ...program, args: ['say "hi"'], cwd: '/home/ada', env: { TOKEN: '********' } };
  // Emptied variables vanish as a key, while `cwd`, which the form doesn't show, stays.
  expect(fromDraft({ ...toDraft('own', server), command: 'node server.js', env: '' }, server)).toEqual({
    ...program,
    command: 'node',
    args: ['server.js'],
    cwd: '/home/ada',
  });
  // With another kind, only `disabled` is taken over from the old entry; its `cwd` and command
  // would mean nothing for a URL.
  const remote = fromDraft({ ...toDraft('own', server), kind: 'remote', url: ' https://mcp.example/mcp ', env: '' }, server);
  expect(remote).toEqual({ transport: 'streamable-http', url: 'https://mcp.example/mcp', disabled: false });
});
