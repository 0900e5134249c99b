/** Shell commands that only look at things. "*" stands for any text. */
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
