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
    ['echo "unclosed $(', ['echo "unclosed $(']],
    ['', []],
  ])('%j', (command, expected) => {
    expect(parts(command)).toEqual(expected);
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
  });

  it.each([
    ['git push origin main', ['git *']],
    ['CI=1 npm test && ls', ['npm *', 'ls *', 'ls']],
    ['if true; then ./run.sh a; fi', ['true *', 'true', './run.sh *']],
    // A yes to one of these must not become a yes to everything.
    ['sudo rm -rf build', ['sudo rm -rf build']],
    ['bash -c "x"', ['bash -c "x"', 'bash -c x']],
  ])('remembers %j as %j', (command, expected) => {
    expect(patternsToSave(readCommand(command))).toEqual(expected);
  });
});
