/** Why a program ended, as far as what it printed last says so. */

/** Around the reason most languages print where it happened, and what they are. */
const AROUND = /^\s|^[\s^~})\]]*$|^Node\.js v\d|^goroutine \d|^note: |^exit status \d|complete log of this run|^file:\/\/.*:\d+$/i;
const REASON =
  /^(?:Uncaught |Exception in thread "[^"]*" )?[\w.$]*(?:Error|Exception)(?: \[\w+\])?: *\S|^(?:panic|fatal(?: error)?|error): *\S|^npm (?:ERR!|error) (?!code )\S/i;
const PANIC = /^thread '.*' .*panicked at /;

export function reasonIn(printed: string): string {
  const lines = printed.split(/\r?\n/).map((line) => line.trimEnd());
  const panic = lines.findIndex((line) => PANIC.test(line));
  if (panic >= 0 && lines[panic + 1]) return lines[panic + 1]!;
  const telling = lines.filter((line) => REASON.test(line) && !AROUND.test(line));
  // Each of npm's lines looks alike, and the first one tells; elsewhere the last failure is the one that ended the program.
  const reason = telling.find((line) => line.startsWith('npm ')) ?? telling.at(-1);
  return reason ?? lines.findLast((line) => line && !AROUND.test(line)) ?? printed.trim().split('\n').at(-1)!.trim();
}
