/*
 * Sets up what all chats share (seen files, output folder, commands, skills) once, then puts
 * together a fresh list of tools each time `for` is called. The shared parts outlive a single
 * call, so `forget` has to drop what they hold for a chat.
 */
import type { NativeTools, ToolEnvironment } from '../tool';
import { changeTools } from './change-files';
import { createCommands } from './commands';
import { createOutputFolder } from './output';
import { questionTool, subagentTool } from './people';
import { endOrphans } from './processes';
import { readTool } from './read';
import { searchTools } from './search';
import { createSeen } from './seen';
import { shellTool } from './shell';
import { findSkills, type Skill, skillTool } from './skills';
import { findSearchProgram } from './walk';

export function createNativeTools(env: ToolEnvironment, seen = createSeen()): NativeTools {
  const output = createOutputFolder();
  const commands = createCommands({ env: env.childEnv, shell: env.shell, output });
  const search = findSearchProgram(env.childEnv);
  // A function, since the output folder differs from chat to chat.
  const openFolders = (chat: string) => [...env.skillPaths, output.of(chat).place()];
  // One set for all chats: changes of the same file wait for each other, whichever chat makes them.
  const changing = changeTools(env.skillPaths, seen);
  // Asked for at every step of every chat.
  let known = { skills: Promise.resolve<Skill[]>([]), until: 0 };
  // Keeps the promise, not its result: calls within five seconds share one search, even while it
  // still runs. With `until` at 0, the first call starts one.
  const knownSkills = () => {
    if (Date.now() > known.until) known = { skills: findSkills(env.skillPaths), until: Date.now() + 5_000 };
    return known.skills;
  };
  const fetched = new Set<string>();
  // Not before the engine answers: it looks through every process.
  setTimeout(() => void endOrphans(), 100).unref();

  return {
    shells: commands,
    forget(chat) {
      seen.forget(chat);
      return output.forget(chat);
    },
    async skills() {
      // Searches afresh, past the five seconds of `knownSkills`, and hands out three fields only.
      return (await findSkills(env.skillPaths)).map(({ id, name, description }) => ({ id, name, description }));
    },
    async for({ helpers, allows }) {
      // Without `allows`, each skill stays. If none is left, the skill tool is left out too.
      const skills = (await knownSkills()).filter((skill) => allows?.('skill', skill.id) ?? true);
      return [
        shellTool({ commands, env: env.childEnv, openFolders, fetched, seen }),
        readTool(openFolders, seen),
        ...changing,
        ...searchTools(await search, openFolders),
        ...(skills.length ? [skillTool(skills, env.skillPaths)] : []),
        ...(helpers.length ? [subagentTool(helpers)] : []),
        questionTool,
      ];
    },
  };
}
