// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the shell has such variables, too
import { expect, it } from 'vitest';
import { lookIn } from './index';

// Each row holds a text and the command built from it, where the words are quoted anew and the
// signs between them are not. Rows with expect.any(String) only say that the text passes, since
// null is no string.
it.each([
  ['ls -la && cat "a b.txt"', "'ls' '-la' && 'cat' 'a b.txt'"],
  [' pwd;wc -l a.txt|head -2 ', "'pwd' ; 'wc' '-l' 'a.txt' | 'head' '-2'"],
  [`grep -rnE "it's|a\\|b" src`, `'grep' '-rnE' 'it'\\''s|a\\|b' 'src'`],
  ['git status -sb', "'git' '--no-pager' 'status' '--ignore-submodules=dirty' '-sb'"],
  ['git --no-pager branch -a', "'git' '--no-pager' 'branch' '-a'"],
  ['git diff HEAD~1 -- src/a.ts', "'git' '--no-pager' 'diff' '--no-ext-diff' '--no-textconv' '--ignore-submodules=dirty' 'HEAD~1' '--' 'src/a.ts'"],
  ['date +%F; du -sh .; stat -c %s a; diff -u a b; tail -n 5 a; file a; which git', expect.any(String)],
  ['git log --pretty=format:"%h %s" -20; git show HEAD^:a.txt; git ls-files -o; git diff . ":(exclude)*.lock" ":!a"', expect.any(String)],
])('%j runs as %j', (text, built) => {
  expect(lookIn(text, false)).toEqual(built);
});

// One unfit word or command turns the whole text down. "ls;" fails because the sign opens a second
// command that stays empty, and "git -C sub status" because "-C" is taken for the name of git's
// command.
it.each([
  // Words and signs that only a shell could make something of.
  'ls *',
  'ls {a,b}',
  'ls ~',
  'ls x=~',
  'ls $X',
  'ls "$X"',
  'ls `x`',
  'cat a > b',
  'cat < a',
  'ls & x',
  'ls || x',
  'ls\nx',
  'ls #',
  'ls "',
  'ls;',
  '(ls)',
  '! ls',
  'A=1 ls',
  '\\ls',
  'ls\u00a0x',
  '',
  // Programs and options that write, start or send.
  './ls',
  '/bin/ls',
  'touch x',
  'uniq a b',
  "awk '{print}' a",
  'find .',
  'env',
  'date 0101',
  'date -s x',
  'file -C -m x',
  'diff -l a b',
  'grep -f x a',
  'tail -f a',
  'git',
  'git config -- diff.external x',
  'git branch x',
  'git branch -- x',
  'git branch --list x',
  'git branch -D x',
  'git diff --output=x',
  'git diff -- --output=x',
  'git diff --outp=x',
  "git diff HEAD:a ':/link/secret'",
  'git diff HEAD:a -- ::link/secret',
  'git log -S --output=x',
  'git log -Ox',
  'git log --textconv',
  'git show --ext-diff',
  'git log --remerge-diff',
  'git status -v',
  'git -c a=b status',
  'git -C sub status',
  'git ls-files -X x',
  'git ls-files -m',
  'git stash list',
])('%j is asked for', (text) => {
  expect(lookIn(text, false)).toBeNull();
});

// Here the program's name stays unquoted, since PowerShell takes a quoted first word for a mere
// text. "wc a" is refused although its words fit, as besides git only cat, ls and pwd may run.
it('lets little pass on Windows, where a word can become another one', () => {
  const look = (text: string) => lookIn(text, true);
  expect(look('git status; cat src\\a.ts')).toBe("git '--no-pager' 'status' '--ignore-submodules=dirty' ; cat 'src\\a.ts'");
  const others = [
    'ls env:',
    'ls -Recurse',
    'cat C:\\x',
    "cat '~/x'",
    'git log "a`"b"',
    `git log 'a"b'`,
    "git log 'a b\\'",
    'git status && ls',
    'git log | cat',
    'ls *',
    'wc a',
    'ls ‘a’',
  ];
  // Filtering leaves the texts that wrongly passed, so a failure names them.
  expect(others.filter((text) => look(text) !== null)).toEqual([]);
});
