/** Shell commands by how much care they need. "*" stands for any text, "?" for one character. */

/** Only look at things. */
export const SHELL_ALLOW = [
  'ls',
  'ls *',
  'pwd',
  'git status',
  'git status *',
  'git diff',
  'git diff *',
  'git log',
  'git log *',
  'git show *',
  'git branch',
  'which *',
  'wc *',
];

const FORCED = [
  'git push --force*',
  'git push -f*',
  'git push *--force*',
  'git push * -f*',
  'git reset --hard*',
  'git clean -f*',
  'git checkout -- *',
  'rm -rf /*',
  'rm -rf ~*',
  'rm -rf ..*',
  'rm -rf $HOME*',
  'rm -fr /*',
  'rm -fr ~*',
  'rm -fr ..*',
  'rm -fr $HOME*',
];

const DESTRUCTIVE = [
  'rm -r',
  'rm -R',
  'rm -fr',
  'rm -fR',
  'rm --recursive',
  'rmdir /s',
  'rd /s',
  'del /s',
  'del /q',
  'Remove-Item',
  'remove-item',
  'mkfs',
  'diskpart',
  'format ?:',
  'dd *of=/dev/',
  'dropdb',
  'reg delete',
  'reg add',
  'reg import',
  'reg.exe',
  'Set-ItemProperty',
  'Remove-ItemProperty',
  'shutdown',
  'reboot',
  'halt',
  'Stop-Computer',
  'Restart-Computer',
];

const SQL = ['DROP DATABASE', 'DROP SCHEMA', 'DROP TABLE', 'TRUNCATE TABLE'];

/** Hard or impossible to undo, also as a later link of a command chain. */
export const RISKY_SHELL = [
  ...FORCED,
  ...DESTRUCTIVE.flatMap((command) => [`${command}*`, `* ${command}*`, `*&&${command}*`, `*;${command}*`]),
  ...[...SQL, ...SQL.map((phrase) => phrase.toLowerCase())].map((phrase) => `*${phrase}*`),
];
