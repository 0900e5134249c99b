/** A light highlighter: comments, strings, numbers, keywords and calls. */

export type TokenKind = 'plain' | 'com' | 'str' | 'num' | 'key' | 'fn';
/**
 * Joined in order, the texts give back the code unchanged.
 */
export interface CodeToken {
  kind: TokenKind;
  text: string;
}

/**
 * Resolved in one step, after lower-casing: each target must itself be a key of
 * `HIGHLIGHT_KEYWORDS`, or the code stays plain.
 */
export const HIGHLIGHT_ALIASES: Record<string, string> = {
  javascript: 'js',
  jsx: 'js',
  mjs: 'js',
  cjs: 'js',
  typescript: 'ts',
  tsx: 'ts',
  python: 'py',
  bash: 'sh',
  shell: 'sh',
  zsh: 'sh',
  console: 'sh',
  postgres: 'sql',
  postgresql: 'sql',
  mysql: 'sql',
  scss: 'css',
  golang: 'go',
  rs: 'rust',
  jsonc: 'json',
};

const words = (list: string) => new Set(list.split(' '));
const SCRIPT = words(
  'break case catch class const continue default delete do else export extends finally for function if import in instanceof let new of return static super switch this throw try typeof var void while with yield async await interface type enum implements public private protected readonly abstract namespace declare as from null undefined true false',
);

/**
 * A language is coloured only if it has an entry here. SQL words must be listed in lower case, as
 * they are compared that way.
 */
export const HIGHLIGHT_KEYWORDS: Record<string, Set<string>> = {
  js: SCRIPT,
  ts: SCRIPT,
  py: words(
    'and as assert async await break class continue def del elif else except finally for from global if import in is lambda nonlocal not or pass raise return try while with yield None True False self',
  ),
  sql: words(
    'select from where and or not insert into values update set delete create table alter drop index join left right inner outer full on as group by order having limit offset union all distinct case when then else end is null in exists between like primary key references default returning with',
  ),
  sh: words('if then else elif fi for while do done case esac function in export local return echo cd sudo npm npx node git'),
  css: words('important'),
  json: words('true false null'),
  go: words(
    'break case chan const continue default defer else fallthrough for func go goto if import interface map package range return select struct switch type var nil true false',
  ),
  rust: words(
    'as break const continue crate else enum extern false fn for if impl in let loop match mod move mut pub ref return self static struct super trait true type unsafe use where while async await dyn',
  ),
};

/** A program or data in one line: nobody reads it, and colouring it would hold up the window for long. */
const LONG_LINE = String.raw`(?<![^\n])[^\n]{5000,}`;
/**
 * Also ends at the end of the text, so a comment that is still being written is coloured already.
 */
const BLOCK_COMMENT = String.raw`\/\*[\s\S]*?(?:\*\/|$)`;
const COMMENTS: Record<string, string> = { py: '#[^\\n]*', sh: '#[^\\n]*', sql: `--[^\\n]*|${BLOCK_COMMENT}` };
const OTHER_COMMENTS = `\\/\\/[^\\n]*|${BLOCK_COMMENT}`;
/**
 * The first alternative that fits wins, so `call` must precede `word`, which would take the same
 * name. The lookahead leaves the bracket out of the token. Quoted strings end on their own line,
 * while a backtick string may run to the end of the text.
 */
const REST = [
  String.raw`(?<str>"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|${'`'}(?:\\[\s\S]|[^${'`'}\\])*(?:${'`'}|$))`,
  String.raw`(?<num>\b(?:0x[\da-f]+|\d[\d_]*(?:\.\d+)?(?:e[+-]?\d+)?)\b)`,
  String.raw`(?<call>[a-z_$][\w$]*(?= *\())`,
  String.raw`(?<word>[a-z_$][\w$-]*)`,
].join('|');

export function highlightCode(code: string, language: string): CodeToken[] {
  const given = language.trim().toLowerCase();
  const name = Object.hasOwn(HIGHLIGHT_ALIASES, given) ? HIGHLIGHT_ALIASES[given]! : given;
  if (!Object.hasOwn(HIGHLIGHT_KEYWORDS, name)) return [{ kind: 'plain', text: code }];

  const keywords = HIGHLIGHT_KEYWORDS[name]!;
  const isKeyword = (word: string) => keywords.has(name === 'sql' ? word.toLowerCase() : word);
  const tokens: CodeToken[] = [];
  // Joins neighbours of one kind and drops the empty gaps between adjacent matches.
  const add = (kind: TokenKind, text: string) => {
    const last = tokens.at(-1);
    if (!text) return;
    if (last?.kind === kind) last.text += text;
    else tokens.push({ kind, text });
  };

  let from = 0;
  // Comments come before strings, so a quote inside a comment opens none. An overlong line matches
  // first and has no named group, so it falls through to the last branch as plain.
  for (const match of code.matchAll(new RegExp(`${LONG_LINE}|(?<com>${COMMENTS[name] ?? OTHER_COMMENTS})|${REST}`, 'gi'))) {
    const { com, str, num, call } = match.groups!;
    add('plain', code.slice(from, match.index));
    // In js, `return f(1)` becomes key "return", plain " ", fn "f", plain "(", num "1", plain ")".
    // Keywords are tested before calls, so the `if` of `if (x)` is no function.
    if (com !== undefined) add('com', com);
    else if (str !== undefined) add('str', str);
    else if (num !== undefined) add('num', num);
    else add(isKeyword(match[0]) ? 'key' : call !== undefined ? 'fn' : 'plain', match[0]);
    from = match.index + match[0].length;
  }
  add('plain', code.slice(from));
  // Only empty code leaves no tokens; callers still get one.
  return tokens.length ? tokens : [{ kind: 'plain', text: code }];
}
