/**
 * Which commands are asked for in every mode: they take away what can't be brought back, hand something out, or change the computer
 * itself. Harmless programs pass, those below are judged by what they are told, and all others may only look.
 */
import { callsIn, codeLoses } from './code';
import { containers } from './containers';
import { CLIENTS, client, onlyAsks } from './databases';
import { isLed, ssh } from './elsewhere';
import { TOKEN } from './expand';
import { git } from './git';
import { isHarmless } from './harmless';
import { onlyLooks } from './only-looks';
import { manager, PACKAGES, packages, TOOLS, takesBack, tool } from './projects';
import { readCommand } from './read';
import { isHere, isUnknown, names, rulesFor, told } from './rule';
import { programIn } from './runners';
import { SENDERS } from './sends';
import { nameOf } from './windows';

/** They run what they read. */
export const INTERPRETERS =
  /^(?:\.|source|(?:ba|c|da|fi|k|tc|z)?sh|bun|deno|java|julia|lua|node|perl|php|powershell|pwsh|py|python[\d.]*|rscript|ruby|tclsh|ts-node|tsx)$/;
const SHELLS = /^(?:cmd|eval|nix-shell|nodemon|powershell|pwsh|script|tmux|(?:ba|c|da|fi|k|z)?sh)$/;

/** Programs from the system's own collection, by their names. */
const INSTALLS = /^(?:-y )?(?:apt|apt-get|dnf|yum|zypper) (?:-y )?(?:install|update)(?: [\w.+-]+)*$/;

/** These are judged by what they are told. */
const RULES = rulesFor({
  ...SENDERS,
  // All of a folder, or what stands in the registry.
  'del erase rd remove-item ri rm rmdir': / (?:-[dfiIv]*[rR][dfiIrRv]*|--?rec\w*|\/[sq]|hk\w+:\S*) /i,
  'copy-item new-item ni set-item': / hk\w+:/i,
  // What they unpack may lie anywhere.
  'bsdtar tar': /^ -?\w*P| [^-/ ]\S*:/,
  unzip: / -\w*:/,
  dd: / of=\/dev\//,
  kill: / -\S+ -1 /,
  'killall pkill': / -[uU]/,
  // As the administrator, everything on the computer.
  'doas sudo': (args) => !INSTALLS.test(args.join(' ')),
  'saps start start-process': / runas /i,
  'set-executionpolicy': /^(?!.* process )/i,
  git,
  'docker docker-compose podman': containers,
  'plink ssh': ssh,
  kamal: (args) => !onlyLooks(args),
  [CLIENTS]: client,
  pg_restore: (args, input) => told(/ -c| --clean/)(args) || client(args, input),
  'dbmate drizzle-kit liquibase migrate': / (?:down|drop|rollback|--force)/,
  prisma: takesBack,
  [TOOLS]: tool,
  [PACKAGES]: packages,
  // It publishes into a folder, unless a profile says where.
  dotnet: (args, input) => (args[0] !== 'publish' || told(/Profile=/)(args)) && tool(args, input),
  'cargo gem pipx': (args, input) => args[0] === 'uninstall' || manager(args, input),
  'bun bunx conda corepack deno npm npx pip pip3 pnpm poetry uv uvx yarn': manager,
  go: /^ env .*-[uw] /,
  gpg: / --(?:delete|export-secret|send-k)/,
  // To look into them is to take out the person's passwords, and "shutdown -h" gives no help.
  'bw gopass keyring lpass op pass security shutdown': () => true,
});

/** Whether a text holds such a command. What can't be read may be one where a shell gets it. */
function runs(text: string, isSure: boolean): boolean {
  const own = [...text.matchAll(/(?<![\w-])([\w-]{1,99})\s*\(\)/g)].map(([, name]) => name);
  return readCommand(text, 'posix')?.some(({ written }) => losesForGood(written, [], isSure && !own.includes(written[0]))) ?? isSure;
}

/** An address elsewhere that is completed by what only the running shell knows: the start of a file, a line of it. */
const tells = (word: string) => /^https?:\/\/./i.test(word) && (isUnknown(word) || word.includes('*')) && !isHere(word);
/** Programs that were installed; all others that are named by a path are the project's own, and "start a.pdf" opens a file. */
const INSTALLED = /@|^[a-z][\w.+-]*$|^\/(?:usr|.*bin)\/|(?:[\\/]\.|vendor[\\/]|env[\\/])bin[\\/]/i;
const FILES =
  /\.(?:csv|docx?|epub|gif|go|html?|ipynb|jpe?g|json|jsx?|md|mjs|mov|mp[34]|od[pst]|pdf|png|pptx|py|r|rb|rtf|svg|tex|tsx?|txt|webp|xlsx?|xml|ya?ml|zip)$/;

const PROJECT_TOOLS = names(TOOLS);
/** What an interpreter is given: "curl address | sh" runs what nobody has seen, and "python3 reset_db.py" the project's own. */
function interprets(name: string, args: readonly string[], input: readonly string[]): boolean {
  const at = args.findIndex((word) => !/^-|^run$/.test(word));
  const script = args[at] ?? '';
  if (script === TOKEN || ((at < 0 || args.includes('-s')) && input.some(isUnknown))) return true;
  if ((args[at - 1] === '-m' || PROJECT_TOOLS.has(nameOf(script))) && RULES.get(nameOf(script))?.(args.slice(at + 1), input)) return true;
  if (givesAway(script) || takesBack(args)) return true;
  const texts = [...args, ...input];
  return texts.some((text) => codeLoses(name, text) || callsIn(text).some((call) => runs(call.text, call.isSure)));
}
/** "./deploy_shop.sh", "scripts/reset_db.py" */
const givesAway = (script: string) => /^[\w./\\-]+$/.test(script) && tool([nameOf(script).replace(/(?<=^(?:deploy|publish|upload))_.*|\.\w+$/, '')], []);

/** `input` is text that the command reads; `isSure`: the words are a command also where no rule knows the program. */
export function losesForGood(words: readonly string[], input: readonly string[] = [], isSure = true): boolean {
  const at = programIn(words);
  const program = (words[at] ?? '').replace(/^(?:jsr:|nixpkgs#|npm:)/, '');
  const rest = words.slice(at + 1);
  // "npx -c 'git push'" has a text for a program.
  const isText = /\s/.test(program);
  const name = isText ? '' : nameOf(program);
  // What leads to a program is judged, too: "sudo", "npx", "docker".
  if (words.slice(0, at + 1).some((word, index) => !/\s/.test(word) && RULES.get(nameOf(word))?.(words.slice(index + 1), input))) return true;
  if ((isText || SHELLS.test(name)) && [program, ...rest, ...input].some((text) => /\s/.test(text) && runs(text, isSure))) return true;
  if (rest.some(tells) || told(/ --(?:deploy|push|record|share|upload)[ =]/)(rest) || givesAway(program)) return true;
  if (words.some(isLed) && !onlyLooks(rest) && !onlyAsks([...words.slice(at), ...input])) return true;
  if (INTERPRETERS.test(name)) return interprets(name, rest, input);
  return isSure && INSTALLED.test(program) && !(at && FILES.test(name)) && !RULES.has(name) && !isHarmless(name) && !onlyLooks(rest);
}
