/** Which program a command runs in the end, and whether it works on this computer: "sudo -u a", "poetry run" and "DOCKER_HOST=b" only lead there. */
import { CONTAINER_OPTIONS } from './containers';
import { programName } from './read';
import { isHere, isUnknown } from './sends';

/** The options of "ssh", and the host. */
export const SSH = String.raw`(?: -\w*[BbcDEeFIiJLlmOopQRSWw] \S+| -\S+)* \S+`;
/** What may stand before the program's name. */
const RUNNERS = new RegExp(
  `^(?:(?:${[
    // The program follows them.
    'builtin|bunx|busybox|caffeinate|command|corepack|cross-env|doas|dotenv(?: -f \\S+)?|entr|env|exec|hyperfine|ionice|ltrace|nice|nohup|npx|parallel|saps',
    'screen(?: -r \\S+)?|setsid|start|[Ss]tart-[Pp]rocess|stdbuf|strace|sudo|time|timeout|uvx|valgrind|watch|xargs(?: -d \\S+)?|xcrun|xvfb-run',
    // It follows a step of theirs.
    String.raw`git (?:bisect run|submodule foreach)|go run(?! \.)|nix (?:develop|run|shell)|perf (?:record|stat)|tmux(?: -\S+ \S+)* (?:new|split)\S*|direnv exec \S+`,
    String.raw`(?:bun|deno|npm)(?: -\S+)* x|(?:asdf|bundle|fd|fnm|lerna|nvm|nx|p?npm|yarn|\w+env)(?: \S+){0,3}? (?:dlx|exec|--exec\S*|-[xX])`,
    String.raw`(?:conda|deno|mamba|pipenv|pipx|poetry|uv|volta)(?: \S+){0,3}? run`,
    // It runs in a container, or on another computer.
    String.raw`(?:docker|podman|docker-compose)(?: \S+){0,5}? (?:exec|run)${CONTAINER_OPTIONS} [^\s/-][^\s/]*(?= )`,
    `ssh${SSH}`,
    // Options, settings and numbers belong to those before.
    String.raw`-(?:\w*S|[CIenosu]|-(?:env-file|extra|from|group|package|python|with)) \S+|-\S*|\w+=\S*|[%{,\\]\S*|\d[\d.]*[smhd]?`,
  ].join('|')}) )*`,
);

/** Where the program's name stands; behind the last word where there is none. */
export const programIn = (words: readonly string[]): number =>
  RUNNERS.exec(words.map((word) => `${programName(word).replace(/\s/g, '_') || '_'} `).join(''))![0].split(' ').length - 1;

/** What the program does, it does there: "DOCKER_HOST=ssh://live", "postgres://me@live/shop", "psql -h live". */
const LEADS =
  / (?:(?:container|d(?:ata)?b(?:ase)?|docker|mongo|mysql|pg|postgres|redis)_?(?:context|host(?:addr)?|service)=|\w+_proxy=|(?:[\w-]+=)?(?:jdbc:)?(?:mariadb|mongodb|mysql|postgres|redis)[\w+]*:\/\/(?:[^@/ ]*@)?|(?:createdb|mariadb|mongo\w*|[mpu]y?sql\w*|pg\w+|redis-cli|sqlcmd) (?:.* )?(?:-[hS] ?|--host[ =]))(?!(?:\/|file:|sqlite|unix:|default ))(\S+)/gi;
export const isLed = (words: readonly string[]) =>
  [...` ${words.filter((word) => !/\s/.test(word)).join(' ')} `.matchAll(LEADS)].some(([, place]) => !isHere(place!) && !isUnknown(place!));
