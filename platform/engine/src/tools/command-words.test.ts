// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the shell has such variables, too

import { isPosix, onPosix } from '@agent-vantle/system/testing';
import { describe, expect, it } from 'vitest';
import { outsideFolders } from './command-places';
import { commandsIn, patternsToSave, plainForm, removalsAround, resourcesOf } from './command-words';

describe.runIf(isPosix)('naming a command for rules', () => {
  it.each([
    ['\\rm   -f -v "a b" -r', ["rm -rfv 'a b'"]],
    ['/bin/rm x -R', ['rm -R x']],
    ['git -C sub  clean -xdf .', ['git clean -fxd .']],
    ['X=1 npm test > log', ['npm test']],
    ['./open x', ['./open x']],
    ['bash -c "cd a; rm  -r b"', ["bash -c 'cd a; rm  -r b'", 'cd a', 'rm -r b']],
  ])('%j is %j', (text, expected) => {
    expect(commandsIn(text)!.map((command) => plainForm(command))).toEqual(expected);
  });

  it.each([
    ['git status -s', ['git status -s']],
    [
      'git log >a 2>&1; ls >> "b c" 2>/dev/null',
      ['git log >a 2>&1; ls >> "b c" 2>/dev/null', 'git log >a 2>&1', 'ls >> "b c" 2>/dev/null', 'git log', 'ls', '> a', '> b c'],
    ],
    ['git difftool -x y', ['git difftool -x y', '(git difftool -x y)']],
    ['git log *', ['git log *', '(git log *)']],
    ['ls "', ['ls "', '(ls ")']],
    // What a message says isn't done; what is done is named all the same.
    ['git commit -m "Fix; open x"', ['git commit -m "…"', 'git commit -m …', '(git commit -m …)']],
    ['git tag -m "rm -r x"; rm -r x', ['git tag -m "…"; rm -r x', 'git tag -m "…"', 'rm -r x', 'git tag -m …', '(git tag -m …)']],
  ])('%j must pass as %j', (text, expected) => {
    expect(resourcesOf(text, commandsIn(text))).toEqual(expected);
  });

  it.each([
    ['git push origin main', ['git *', '(git *']],
    ['git status', ['git *']],
    ['CI=1 npm test && ls', ['npm *', 'ls *', 'ls']],
    ['if true; then ./run.sh a; fi', ['true *', 'true', './run.sh *']],
    // A yes to one of these must not become a yes to everything.
    ['sudo rm -rf build', ['sudo rm -rf build']],
    ['$X y', ['$X y']],
    ['bash -c "x"', ['bash -c "x"', 'bash -c x', 'x *', 'x']],
    ['python3 -c "x"', ['python3 -c "x"', 'python3 -c x']],
    ['python3 report.py may', ['python3 report.py', 'python3 report.py *']],
  ])('"always" for %j covers %j', (text, expected) => {
    expect(patternsToSave(text, commandsIn(text))).toEqual(expected);
  });
});

onPosix.each(['rm${X} -rf sub', '{rm,-rf,sub}', "X='rm -rf sub'; $X", 'A=-rf; rm $A sub', '$(echo rm) -rf sub', "bash -c '$0 $1 sub' rm -rf"])(
  'names %j as what it does',
  async (text) => {
    const { steps } = await outsideFolders(text, { directory: '/', env: {}, open: [] });
    expect(resourcesOf(text, commandsIn(text), steps)).toContain('rm -rf sub');
  },
);

onPosix.each([
  ['find .. -delete', ['rm -r ..']],
  ['find -L .. sub -name "*.txt" -delete', ['rm -r ..']],
  ['cd .. && find . -type f -exec rm {} +', ['rm -r .']],
  ['cd ..; find -name x -delete', ['rm -r .']],
  ['/usr/bin/find .. -delete', ['rm -r ..']],
  ['P=..; find $P -delete', ['rm -r ..']],
  ['find . -name "*.pyc" -delete', []],
  ['cd sub && find .. -delete', []],
  ['find .. -name "*-delete"', []],
  ['find .. -exec grep rm {} +', []],
])('%j removes around the folder: %j', async (text, expected) => {
  const directory = '/usr/share';
  const { steps } = await outsideFolders(text, { directory, env: {}, open: [] });
  expect(removalsAround(steps, directory)).toEqual(expected);
});

it('names what removes whole folders on Windows alike', () => {
  const named = (...written: string[]) => plainForm({ text: '', written }, true);
  expect([named('RI', 'src', '-rec'), named('rd', '/s', 'src'), named('del', 'a.txt')]).toEqual(['Remove-Item src -rec', 'Remove-Item /s src', 'del a.txt']);
});
