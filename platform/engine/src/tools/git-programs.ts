/**
 * A project's own git settings can name programs that even "git status" starts. A repository that came from elsewhere
 * must not run them under a rule that only lets the agent look.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { invocation, type Part } from './command-words';

const NAMING = '^(core\\.fsmonitor|diff\\.external|diff\\..*\\.(command|textconv)|filter\\..*\\.(clean|smudge|process)|gpg\\.(.*\\.)?program)$';
/** Switches, and the large file storage that many repositories are set up with. */
const HARMLESS = /^(?:|true|false|yes|no|on|off|\d+|git-lfs (?:clean|smudge|filter-process)(?: --skip)?(?: -- %f)?)$/i;

/** Programs that the folder's repository makes git start. */
export async function gitPrograms(parts: readonly Part[], directory: string, env: NodeJS.ProcessEnv): Promise<string[]> {
  if (!parts.some((part) => /(?:^|[\\/])git(?:\.exe)?$/.test(invocation(part)[0]?.text ?? ''))) return [];
  const args = ['config', '--show-scope', '--includes', '-z', '--get-regexp', NAMING];
  const { stdout } = await promisify(execFile)('git', args, { cwd: directory, env, timeout: 5000 }).catch(() => ({ stdout: '' })); // nothing is set
  const fields = stdout.split('\0');
  return fields.flatMap((setting, index) => {
    const program = setting.slice(setting.indexOf('\n') + 1);
    // What stands in the person's own settings is theirs.
    return index % 2 && /^(?:local|worktree)$/.test(fields[index - 1]!) && !HARMLESS.test(program) ? program : [];
  });
}
