import type { NativeTools, Tool, ToolEnvironment } from '../tool';
import { changeTools } from './change-files';
import { createCommands } from './commands';
import { createOutputFolder } from './output';
import { questionTool, subagentTool } from './people';
import { endOrphans } from './processes';
import { readTool } from './read';
import { searchTools } from './search';
import { shellTool } from './shell';
import { findSkills, skillTool } from './skills';
import { findSearchProgram } from './walk';

export function createNativeTools(env: ToolEnvironment): NativeTools {
  const output = createOutputFolder();
  const commands = createCommands({ env: env.childEnv, shell: env.shell, output });
  const search = findSearchProgram(env.childEnv);
  const openFolders = () => [...env.skillPaths, output.path()];
  // One set of file tools for a folder: changes of the same file wait for each other, whichever chat makes them.
  const changing = new Map<string, Tool[]>();
  void endOrphans();

  return {
    shells: commands,
    async skills() {
      return (await findSkills(env.skillPaths)).map(({ id, name, description }) => ({ id, name, description }));
    },
    async for(agent, directory) {
      const skills = (await findSkills(env.skillPaths)).filter((skill) => env.allows?.(agent, 'skill', skill.id) ?? true);
      const helpers = env.helpers(agent);
      if (!changing.has(directory)) changing.set(directory, changeTools(directory));
      return [
        shellTool({ directory, commands, env: env.childEnv, openFolders }),
        readTool(directory, openFolders),
        ...changing.get(directory)!,
        ...searchTools(directory, await search, openFolders),
        ...(skills.length ? [skillTool(skills, env.skillPaths)] : []),
        ...(helpers.length ? [subagentTool(helpers)] : []),
        questionTool,
      ];
    },
  };
}
