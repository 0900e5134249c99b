/** The skills on this computer, and the tool that opens one. */
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { WireSkill } from '@agent-vantle/contract/wire';
import { parse } from 'yaml';
import { type Tool, ToolError } from '../tool';
import { schema, text } from './input';

export interface Skill extends WireSkill {
  file: string;
  /** The work it is for, in the few words that each request can afford. */
  when: string;
  text: string;
}

const FRONT = /^\ufeff?---\r?\n([\s\S]*?)\r?\n---\s*(?:\r?\n|$)/;

function readFrontMatter(source: string): { fields: Record<string, unknown>; body: string } {
  const found = FRONT.exec(source);
  if (!found) return { fields: {}, body: source };
  const body = source.slice(found[0].length);
  try {
    const fields = parse(found[1]!);
    if (fields && typeof fields === 'object') return { fields, body };
  } catch {
    // Descriptions are often written without quotes although they hold a colon: take the lines as they are.
  }
  return { fields: Object.fromEntries([...found[1]!.matchAll(/^(\w+):[ \t]*(.*)$/gm)].map((line) => [line[1], line[2]!.trim()])), body };
}

/** The first folder that has a skill wins. */
export async function findSkills(roots: readonly string[]): Promise<Skill[]> {
  const skills = new Map<string, Skill>();
  for (const root of roots) {
    const names = await readdir(root).catch(() => []); // not there yet: no skills
    const found = await Promise.all(
      names.sort().map(async (id) => {
        const file = join(root, id, 'SKILL.md');
        const source = await readFile(file, 'utf8').catch(() => null);
        if (source === null) return null;
        const { fields, body } = readFrontMatter(source);
        const line = (field: string) => (typeof fields[field] === 'string' ? fields[field].replace(/\s+/g, ' ').trim() : '');
        const description = line('description');
        return { id, name: line('name') || id, description, when: line('when') || description, file, text: body.trim() };
      }),
    );
    for (const skill of found) if (skill && !skills.has(skill.id)) skills.set(skill.id, skill);
  }
  return [...skills.values()];
}

export function skillTool(skills: Skill[], roots: readonly string[]): Tool {
  const list = skills.map((skill) => `- ${skill.id}: ${skill.when.slice(0, 500)}`).join('\n');
  return {
    name: 'skill',
    otherNames: { name: ['skill', 'id'] },
    action: 'skill',
    description: `Loads a skill: instructions, often with scripts and samples, for one kind of work. When one fits the task, load it before you start that part, and follow it.
${list}`,
    parameters: schema({ name: { type: 'string', description: 'Name of the skill, as in the list.' } }, ['name']),
    async run(input, context) {
      const name = text(input, 'name').replace(/^\//, '');
      // Read anew: a skill may have been added or changed since the list was made.
      const known = await findSkills(roots);
      const skill = known.find((each) => each.id === name) ?? known.find((each) => each.name === name);
      if (!skill) throw new ToolError(`There is no skill "${name}". There are: ${known.map((each) => each.id).join(', ') || 'none'}.`, 'not_found');
      await context.permit({ action: 'skill', resources: [skill.id], save: [skill.id] });
      const folder = dirname(skill.file);
      return {
        content: [
          {
            type: 'text',
            text: `Skill ${skill.id}. ${skill.description}\nIts folder is ${folder}: paths in the text below count from there.\n\n${skill.text}`,
          },
        ],
      };
    },
  };
}
