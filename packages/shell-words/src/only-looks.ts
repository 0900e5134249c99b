/** What any program, even one that nobody knows, may be told. */
import { dropsData } from './databases';
import { copiesHere, names, plain } from './rule';

/** Steps that only look or begin something, as most tools call them. */
const LOOKS = names(
  'cat check current describe dev devices df diff doctor enum explain filter fmt format get graph head help history info init inspect kustomize lint list listen ' +
    'log logcat logs ls offline output outputs ping plan preview ps pull query render search show stat status synth tail template top validate verify version ' +
    'versions view whoami',
);
/** Beside these, such a word is only a name. */
const ACTS = names(
  'add annotate apply call cancel clear connect copy cordon create delete deploy destroy disconnect drain edit exec install kill move patch post publish purge push ' +
    'put remove restart rm rollback scale send set share start stop sync terminate uninstall up update upgrade upload',
);
const SECRETS = /secret|token|credential|passw|decrypt|raw|reveal|key=clear|(?:config|env):|config show|keys list|kv get/i;

/** "describe-instances", but no "log-1.txt" */
const looks = (word: string) => LOOKS.has(word.toLowerCase().replace(/^\/?([a-z]+)(?:-[\w-]+)?$/, '$1'));
const acts = (word: string) => word.split(/[-:]/).some((part) => ACTS.has(part.toLowerCase()));

/** Whether it takes nothing away and hands nothing out. */
export function onlyLooks(args: readonly string[]): boolean {
  // What follows most options may be their value.
  const steps = plain(args.filter((_, index) => !/^-[^=]+$/.test(args[index - 1] ?? ''))).slice(0, 3);
  const at = steps.findIndex((word, index) => looks(index ? word : word.replace(/^[\w-]+:/, '')));
  // "get deploy web" names what it looks at.
  const isActing = steps.some((word, index) => acts(word) && (index < at || word !== 'deploy'));
  return (
    (at >= 0 && !isActing && !SECRETS.test(args.join(' ')) && !args.some(dropsData)) ||
    (/^--(?:help|version|syntax-check)$/.test(args.at(-1) ?? '') && !args.at(-2)?.startsWith('-')) ||
    /^-[hlvV]$/.test(args.join(' ')) ||
    (steps.some((word) => /^(?:copy|copyto|cp|sync)$/.test(word)) && copiesHere(args))
  );
}
