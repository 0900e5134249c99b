import type { CommandReading, ShellCommand } from './read';

/** Nothing in these means anything to PowerShell or the command prompt beyond itself; no kept library reads those languages. */
const PIECE = /[ \t]+|(\r?\n|;|&&|\|\|?)|'([^'‘’‚‛]*)'|"([^"“”„$`%!^]*)"|([\w./\\:=+*?~-]+)/y;

/** Plain words with their joints. Everything else is left unread: rules then see a text that nobody vouches for. */
export function readWindowsCommand(text: string): CommandReading {
  const shell = { parent: null };
  const commands: ShellCommand[] = [];
  let words: string[] = [];
  let isJoined = false;
  let start = 0;
  const end = (at: number) => {
    if (words.length) {
      const fixed = words.map((word) => (/[*?~]/.test(word) ? null : word));
      commands.push({ text: text.slice(start, at).trim(), words: fixed, written: words, sets: [], redirects: [], input: '', mentions: [], shell });
    }
    words = [];
  };
  PIECE.lastIndex = 0;
  for (let at = 0; at < text.length; at = PIECE.lastIndex) {
    const found = PIECE.exec(text);
    if (!found) return { ok: false };
    const [, joint, single, double, bare] = found;
    const word = single ?? double ?? bare;
    if (word !== undefined) {
      // Pieces without a blank between them are one word here and two there.
      if (isJoined) return { ok: false };
      words.push(word);
    } else if (joint) {
      end(at);
      start = PIECE.lastIndex;
    }
    isJoined = word !== undefined;
  }
  end(text.length);
  return { ok: true, commands, plain: true };
}
