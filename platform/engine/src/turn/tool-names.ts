import type { Tool } from '../tool';

/** What models call these tools out of habit. */
const HABITS: Record<string, string> = {
  bash: 'shell',
  run_command: 'shell',
  execute_command: 'shell',
  task: 'subagent',
  ls: 'list',
  list_dir: 'list',
  list_files: 'list',
  view: 'read',
  read_file: 'read',
  write_file: 'write',
  create_file: 'write',
  edit_file: 'edit',
  str_replace: 'edit',
  search: 'grep',
  search_files: 'grep',
};

const plain = (name: string) => name.replace(/[^a-z0-9]/gi, '').toLowerCase();

/**
 * The tool that a model means. Instructions use the short names of the application's own tools,
 * and some models put a family's name in front or change the spelling.
 */
export function findTool(tools: Map<string, Tool>, given: string): Tool | undefined {
  const exact = tools.get(given);
  if (exact) return exact;
  const name = given.replace(/^.*[.:/]/, '').trim();
  const all = [...tools.values()];
  const only = (found: Tool[]) => (found.length === 1 ? found[0] : undefined);
  return (
    tools.get(HABITS[name.toLowerCase()] ?? name) ??
    only(all.filter((tool) => plain(tool.name) === plain(name))) ??
    only(all.filter((tool) => tool.name.startsWith('agent-vantle-') && tool.name.endsWith(`_${name}`)))
  );
}

/** A name that the service takes back: one it refuses would make the whole chat unusable. */
export const usableName = (given: string): string => given.replace(/[^\w-]/g, '_').slice(0, 64) || 'unknown';
