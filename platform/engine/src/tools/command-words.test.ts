// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the shell has such variables, too
import { describe, expect, it } from 'vitest';
import { overwrites, patternsToSave, plainForm, readCommand, withHandedOver } from './command-words';

const parts = (command: string) => readCommand(command).map((part) => part.text);

describe('reading a command', () => {
  it.each([
    ['git status && rm -rf x; ls | wc -l', ['git status', 'rm -rf x', 'ls', 'wc -l']],
    ['echo "a && b; c" \'d | e\' f\\;g', ['echo "a && b; c" \'d | e\' f\\;g']],
    ['echo $(rm x) "`touch y`" # ; not this', ['echo $(rm x) "`touch y`" # ; not this', 'rm x', 'touch y']],
    ['make 2>&1 >log &> all &', ['make 2>&1 >log &> all']],
    ["cat > a.txt <<'END'\nrm -rf /\n$(no)\nEND\nls", ["cat > a.txt <<'END'", 'ls']],
    ['cat <<-E | sh\n\t$(whoami)\n\tE\ndate', ['cat <<-E', 'sh', 'date', 'whoami']],
    ['(cd a; ls)\nfor f in *; do rm $f; done', ['cd a', 'ls', 'for f in *', 'do rm $f', 'done']],
    ['echo "unclosed $(', ['echo "unclosed $(', '(echo "unclosed $()']],
    ['ls $(echo ")"; rm x)', ['ls $(echo ")"; rm x)', 'echo ")"', 'rm x']],
    ['', []],
  ])('%j', (command, expected) => {
    expect(parts(command)).toEqual(expected);
  });

  // In each of these the shell runs "rm x", and a simple reading takes it for text.
  it.each([
    "ls $'\\''; rm x; echo ''",
    'ls; ((1<<x))\nrm x\nx',
    'ls {/etc/x,}; rm x',
    'ls ${y:1<<x}\nrm x\nx}',
    "ls ${y:-'} ; rm x; echo '}",
    'ls <<E\n`rm x`\nE',
    "ls <<E\n\\\nE\nls '\nE\nrm x #'",
    'ls `ls \\`rm x\\``',
    "ls $(ls # ')\nrm x) #'",
  ])('never takes %j for "ls" alone', (command) => {
    expect(parts(command)).toContain(`(${command})`);
  });

  it('is sure of everyday commands', () => {
    for (const command of ['ls "$HOME/a b" ${PWD} $1 2>/dev/null', "cat <<'E'\nit's ${x} `y`\nE", 'wc -l $(ls "(a)" | sort)', 'echo "$((1 + 2))"'])
      expect(parts(command)).not.toContain(`(${command})`);
  });

  it.each([
    ['\\rm   -f -v "a b" -r', ["rm -rfv 'a b'"]],
    ['/bin/rm x -R', ['rm -R x']],
    ['git -C sub  clean -xdf .', ['git clean -fxd .']],
    ['X=1 npm test > log', ['npm test']],
    ['./open x', ['./open x']],
    ['bash -c "cd a; rm  -r b"', ["bash -c 'cd a; rm  -r b'", 'cd a', 'rm -r b']],
    ['sh <<END\nrm  -r b\nEND', ['sh', 'rm -r b']],
  ])('judges %j as %j', (command, expected) => {
    expect(withHandedOver(readCommand(command)).map(plainForm)).toEqual(expected);
  });

  it('finds the files that are written over', () => {
    expect(overwrites(readCommand('git log >a.txt 2>&1 </in; ls >> "b c" 2>/dev/null; x &> y'))).toEqual(['> a.txt', '> b c', '> y']);
    expect(overwrites(readCommand('git -C a diff --output=b; ls > /dev/fd/../../x'))).toEqual(['> --output=b', '> /dev/fd/../../x']);
  });

  it.each([
    ['git push origin main', ['git *']],
    ['CI=1 npm test && ls', ['npm *', 'ls *', 'ls']],
    ['if true; then ./run.sh a; fi', ['true *', 'true', './run.sh *', 'fi']],
    // A yes to one of these must not become a yes to everything.
    ['sudo rm -rf build', ['sudo rm -rf build']],
    ['bash -c "x"', ['bash -c "x"', 'bash -c x']],
    ['python3 -c "x"', ['python3 -c "x"', 'python3 -c x']],
    ['python3 report.py may', ['python3 report.py', 'python3 report.py *']],
  ])('remembers %j as %j', (command, expected) => {
    expect(patternsToSave(readCommand(command))).toEqual(expected);
  });
});
