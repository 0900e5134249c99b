/** Which program a command runs in the end: "sudo -u a", "poetry run" and "docker exec web" only lead there. */
import { TAKES } from './follow';
import { names } from './rule';
import { nameOf } from './windows';

/** The program follows them. */
const RUNNERS = names(
  'bunx busybox caffeinate concurrently cross-env doas dotenv entr env exec hyperfine ionice ltrace nice nohup npx parallel saps screen setsid start ' +
    'start-process stdbuf strace sudo time timeout uvx valgrind watch xargs xcrun xvfb-run',
);
/** It follows one of their steps. */
const STEPS = names(
  'asdf:exec bun:x bundle:exec conda:run docker-compose:exec docker-compose:run docker:exec docker:run fd:--exec fd:-X fd:-x fnm:exec git:foreach git:run go:run ' +
    'lerna:exec mamba:run nix:develop nix:run nix:shell npm:exec npm:x nvm:exec nx:exec perf:record perf:stat pipenv:run pipx:run pnpm:dlx pnpm:exec podman:exec ' +
    'podman:run poetry:run pyenv:exec rbenv:exec tmux:new tmux:new-session tmux:split-window uv:run volta:run yarn:dlx yarn:exec',
);
/** Their options that take the next word, where they have none of their own. */
const VALUED = /^-(?:[Cenosu]|-(?:env-file|extra|from|group|package|python|with))$/;

/** Options of containers without a value; all others have one. */
export const CONTAINER_FLAGS = /^-(?:[dithPqT]+|-(?:build|detach|init|interactive|no-\w+|privileged|quiet|read-only|rm|service-ports|tty))$|[/:=]/;
/** Where the first word stands that is neither an option nor the value of one. */
export function afterOptions(words: readonly string[], start: number, flags: RegExp): number {
  let at = start;
  while (words[at]?.startsWith('-')) at += flags.test(words[at]!) ? 1 : 2;
  return at;
}

/** Where the program's name stands; behind the last word where there is none. */
export function programIn(words: readonly string[]): number {
  let runner = '';
  let at = 0;
  for (; at < words.length; at++) {
    const word = words[at]!;
    if (word.startsWith('-')) at += (TAKES[runner] ?? VALUED).test(word) ? 1 : 0;
    else if (!/^\w+=|^\d[\d.]*[smhd]?$/.test(word)) {
      const name = nameOf(word);
      const step = words.slice(at + 1, at + 6).findIndex((each) => STEPS.has(`${name}:${each}`));
      if (step < 0 && !RUNNERS.has(name)) break;
      runner = name;
      at += step + 1;
      // The container or its image stands between.
      if (/^(?:docker|podman)/.test(name)) at = afterOptions(words, at + 1, CONTAINER_FLAGS);
    }
  }
  return Math.min(at, words.length);
}
