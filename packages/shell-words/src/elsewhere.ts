/** What a command does on another computer, where no Undo reaches. */
import { onlyLooks } from './only-looks';
import { readCommand } from './read';
import { isHere, names, type Rule, told } from './rule';
import { afterOptions } from './runners';

/** It may only look there. */
const READS = names('cat cd date df du echo find free grep head id journalctl ls nproc ps pwd ss stat tail uname uptime wc which who whoami');
/**
 * Every command in the text has to pass, and none may write through a redirect. Text that can't be
 * read yields nothing, which `ssh` takes as more than looking.
 */
const looksThere = (text: string) =>
  readCommand(text, 'posix')?.every(
    ({ written: [program = '', ...rest], redirects }) =>
      (READS.has(program) ||
        (/^(?:ba)?sh$/.test(program) && rest[0] === '-s') ||
        (/^(?:crontab|docker|git|kubectl|nginx|node|pm2|python|service|systemctl)/.test(program) && rest[0] !== 'pull' && onlyLooks(rest))) &&
      !told(/ -(?:delete|exec|-vacuum)/)(rest) &&
      !redirects.some(({ writes }) => writes),
  );
export const ssh: Rule = (args, input) => {
  // The first word after the options is the host, so the command begins one further: "-v box ls"
  // leaves "ls".
  const command = args.slice(afterOptions(args, 0, /^-[46AaCfGghKkMNnqsTtVvXxYy]+$/) + 1);
  // "-R" opens a way back from there, so it counts whatever the command is.
  return told(/ -\w*R/)(args) || ![command.join(' '), ...input].every(looksThere);
};

/** "DOCKER_HOST=ssh://live", "DATABASE_URL=postgres://me@live/shop": what the program does, it does there. */
const SETTING = /^(?:database|db|docker|https?|mongo|mysql|pg|postgres|redis)_?(?:context|host|proxy)=(.+)/i;
const ADDRESS = /^(?:\w+=)?(?:mariadb|mongodb|mysql|postgres|redis)[\w+]*:\/\/(?:\S*@)?(.+)/i;
export function isLed(word: string): boolean {
  const [, place = 'localhost'] = SETTING.exec(word) ?? ADDRESS.exec(word) ?? [];
  // Paths, "unix:" sockets and the context "default" count as this computer too.
  return !isHere(place) && !/^(?:\/|unix:|default$)/.test(place);
}
