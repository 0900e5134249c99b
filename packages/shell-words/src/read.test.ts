// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the shell has such variables, too
import { describe, expect, it } from 'vitest';
import { readCommand } from './index';

/**
 * Names the shell kind outright, since `readCommand` otherwise picks it by the platform the tests
 * run on. A null becomes an error that shows the text.
 */
const read = (text: string) => {
  const commands = readCommand(text, 'posix');
  if (!commands) throw new Error(`unreadable: ${text}`);
  return commands;
};

describe('reading a command', () => {
  // Commands inside a substitution come before the command that holds them, while text handed to
  // "sh -c" or "eval" comes after it.
  it.each([
    ['git status && rm -rf x; ls | wc -l', ['git status', 'rm -rf x', 'ls', 'wc -l']],
    ["echo 'a && b' f\\;g # ; not this", ["echo 'a && b' f\\;g"]],
    ['echo $(rm x) "`touch y`"', ['rm x', 'touch y', 'echo $(rm x) "`touch y`"']],
    ["cat > a <<'END'\nrm -rf /\n$(no)\nEND\nls", ["cat > a <<'END'", 'ls']],
    ['cat <<-E | sh\n\t$(whoami)\n\tE\ndate', ['whoami', 'cat <<-E', 'sh', 'date']],
    ['if a; then (b); fi\nf() { c; }\n[[ -n $(d) ]]', ['a', 'b', 'c', 'd']],
    ['bash -lc "cd a; rm -r b"; eval rm c; sh <<E\nrm d\nE', ['bash -lc "cd a; rm -r b"', 'cd a', 'rm -r b', 'eval rm c', 'rm c', 'sh <<E', 'rm d']],
    // A simple reading takes "rm x" for text in each of these.
    ["ls $'\\''; rm x; echo ''", ["ls $'\\''", 'rm x', "echo ''"]],
    ['ls `ls \\`rm x\\``', ['rm x', 'ls `rm x`', 'ls `ls \\`rm x\\``']],
    ["ls <<E\n\\\nE\nls '\nE\nrm x #'", ['ls <<E', "ls '\nE\nrm x #'"]],
    ['ls\u00a0#a; rm x', ['ls\u00a0#a', 'rm x']],
  ])('%j', (text, expected) => {
    // Entries without words, such as a bare redirection around a group, would show up as extra
    // texts.
    const commands = read(text).filter(({ words }) => words.length);
    expect(commands.map((command) => command.text)).toEqual(expected);
  });

  it('gives only words that the text alone decides', () => {
    const [command] = read('A=1 cp "a b" $\'\\x41\' c\\ d ${A}--x * ~/y {a,b} --to=~/z n=~/z "$A" x\u00a0y > $B 2>&1');
    // "--to=~/z" stays fixed because "~" counts after "=" only behind a plain variable name, as in
    // "n=~/z", which is null.
    expect(command!.words).toEqual(['cp', 'a b', 'A', 'c d', null, null, null, null, '--to=~/z', null, null, null]);
    expect(command!.written.slice(4, 8)).toEqual(['${A}--x', '*', '~/y', '{a,b}']);
    expect(command).toMatchObject({ sets: ['A'], redirects: [{ written: '$B', writes: true }] });
  });

  // The last text nests 50 substitutions, far beyond the depth of 4 at which reading gives up.
  it.each(['echo "unclosed $(', 'ls )', 'ls $(ls "', `${'$('.repeat(50)}ls${')'.repeat(50)}`])('leaves %j unread', (text) => {
    expect(readCommand(text, 'posix')).toBeNull();
  });
});
