/** The window's requests about skills. Nothing is installed before the person said so: an inspection only looks. */

import { cpSync, existsSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { SkillProposal } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import type { OpenDialogOptions } from 'electron';
import type { Parts } from '../subsystem';
import type { SkillsFolder } from './folder';
import { type InspectedSkill, refuse } from './install';
import { validName } from './names';

/**
 * One shared answer for a name that owned() claims. Installing, saving, switching, removing and
 * updating all give it back instead of touching the skill.
 */
const OWNED = refuse('Manage account tools in Account sync.');
/**
 * Both limits count UTF-16 units and cut the text silently; a text that is too long is shortened,
 * not refused.
 */
const MAX_DESCRIPTION = 240;
const MAX_INSTRUCTIONS = 16_384;

/** The folder that a proposed skill would be, or null when something is missing. */
export function proposedSkill({ name, description, instructions }: SkillProposal): { name: string; text: string } | null {
  const folder = name.trim().toLowerCase();
  // The description has to stay on one line of the front matter, so a run of line breaks becomes
  // one space. Trimming comes before the cut, so blanks at the start use up none of the 240.
  const summary = description
    .replace(/[\r\n]+/g, ' ')
    .trim()
    .slice(0, MAX_DESCRIPTION);
  const body = instructions.replace(/\r\n?/g, '\n').trim().slice(0, MAX_INSTRUCTIONS);
  if (!validName(folder) || !summary || !body) return null;
  // JSON.stringify puts the summary in quotes and escapes it. A description such as Use when:
  // "draft" would otherwise break the front matter at its colon or quotes.
  return { name: folder, text: `---\nname: ${folder}\ndescription: ${JSON.stringify(summary)}\n---\n\n${body}\n` };
}

export type SkillChannelParts = Pick<Parts, 'requests' | 'dialog' | 'shell' | 'notifications' | 'getWindow'> & {
  skills: SkillsFolder;
  /** The person's account keeps this skill: it is changed there. */
  owned: (name: string) => boolean;
};

export function installSkillChannels({ requests, dialog, shell, notifications, getWindow, skills, owned }: SkillChannelParts): { stop: () => void } {
  const { handle } = requests;
  /** What was dropped and waits for the person's answer, by its path. */
  const pending = new Map<string, InspectedSkill & { ok: true }>();
  const failing = (words: string) => (error: unknown) => refuse(`${words}: ${messageOf(error)}`);
  const notInstalled = failing('Could not install that skill');

  // Releases what an inspection holds before its entry goes, because the map has the only
  // reference that a later discard could use.
  function forget(path: string): void {
    skills.discard(pending.get(path));
    pending.delete(path);
  }

  handle(
    'skill:inspect',
    async (path) => {
      if (!path.trim()) return refuse('Nothing dropped.');
      const skill = await skills.inspect(path);
      if (!skill.ok) return skill;
      // An earlier drop of the same path is released before the new one is stored. In the other
      // order forget() would throw away the fresh inspection.
      forget(path);
      pending.set(path, skill);
      const { name, description, kind } = skill;
      // A skill that is switched off counts too, so the window can ask about replacing it.
      const found = skills.exists(name);
      return { ok: true as const, name, description, kind, exists: found.live || found.parked };
    },
    failing('Could not read that skill'),
  );
  handle(
    'skill:install',
    (path, replace) => {
      // Only what was inspected under exactly this path can be installed. The window sends the
      // path back and never the skill itself.
      const skill = pending.get(path);
      if (!skill) return refuse('That drop expired. Drop it again.');
      if (owned(skill.name)) return OWNED;
      // Taken out before installing, so a second request for the same drop finds nothing and is
      // told that it expired.
      pending.delete(path);
      const installed = skills.install(skill, { replace });
      if (!installed.ok) skills.discard(skill);
      else {
        const body = `${installed.name} is ready. The agent can use it from the next message.`;
        notifications.notify('turn', { title: 'Skill installed', body, force: true });
      }
      return installed;
    },
    notInstalled,
  );
  handle('skill:discard', (path) => {
    forget(path);
    return { ok: true };
  });

  handle('skills:list', skills.list);
  handle('skills:setEnabled', (name, on) => (owned(name) ? OWNED : skills.setEnabled(name, on)));
  handle('skills:remove', (name) => (owned(name) ? OWNED : skills.remove(name)));
  handle('skills:update', (name) => (owned(name) ? OWNED : skills.updateFromOrigin(name)), failing('Could not update that skill'));
  handle('skills:openFolder', async (name) => {
    // The path comes from the list and not from the window, so a name that is not listed opens
    // nothing.
    const skill = skills.list().find((row) => row.name === name);
    if (!skill) return { ok: false };
    // Electron's openPath reports a failure as the text it resolves to and does not reject, so the
    // result has to be looked at.
    const error = await shell.openPath(skill.path);
    return error ? { ok: false, error } : { ok: true };
  });

  async function installFromPicker(options: OpenDialogOptions) {
    const window = getWindow();
    const { canceled, filePaths } = await (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options));
    if (canceled || !filePaths[0]) return { ok: false as const, cancelled: true };
    const skill = await skills.inspect(filePaths[0]);
    if (!skill.ok) return skill;
    try {
      // No replace is passed here, unlike for a drop. The install runs synchronously, so it has
      // finished before the finally block discards the inspected skill.
      return owned(skill.name) ? OWNED : skills.install(skill);
    } finally {
      skills.discard(skill);
    }
  }
  handle('skills:installPickFolder', () => installFromPicker({ properties: ['openDirectory'] }), notInstalled);
  handle(
    'skills:installPickFile',
    () => installFromPicker({ properties: ['openFile'], filters: [{ name: 'Skill', extensions: ['md', 'zip'] }] }),
    notInstalled,
  );

  handle(
    'skills:saveProposed',
    async (proposal) => {
      const skill = proposedSkill(proposal);
      if (!skill) return refuse('The skill needs a name, a description and instructions.');
      if (owned(skill.name)) return OWNED;
      const folder = mkdtempSync(join(tmpdir(), 'av-skill-new-'));
      // Scripts and templates come from the imported skill, or stay with the one whose instructions change.
      const installed = skills.list().find(({ name }) => name === skill.name)?.path;
      // A folder named in the proposal wins over the installed skill of that name. With neither,
      // the new skill is its SKILL.md alone.
      const others = proposal.folder ?? installed;
      try {
        if (proposal.folder && !existsSync(join(proposal.folder, 'SKILL.md'))) return refuse('That path does not exist.');
        // The source may itself be a link, so it is resolved first; links inside it are copied as
        // they are written.
        if (others) cpSync(realpathSync(others), folder, { recursive: true, verbatimSymlinks: true, filter: (path) => basename(path) !== '.git' });
        // Never through a link into the folder that it came from.
        rmSync(join(folder, 'SKILL.md'), { force: true });
        writeFileSync(join(folder, 'SKILL.md'), skill.text);
        const inspected = await skills.inspect(folder);
        // Its folder is gone in a moment: there is nothing to update the skill from.
        return inspected.ok ? skills.install({ ...inspected, origin: undefined }, { replace: true }) : inspected;
      } finally {
        rmSync(folder, { recursive: true, force: true });
      }
    },
    failing('Could not save that skill'),
  );

  return {
    stop() {
      // The keys are copied first, as forget() deletes from the map while this loop runs.
      for (const path of [...pending.keys()]) forget(path);
    },
  };
}
