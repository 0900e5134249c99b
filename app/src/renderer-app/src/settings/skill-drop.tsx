/** A skill that is dropped onto the window is looked into, and installed only after the person said so. */
import { ConfirmDialog } from '@agent-vantle/ui';
import { type ReactNode, useState } from 'react';
import { host } from '../bridge';
import { hostErrorText, skillText } from '../host-errors';
import { t } from '../i18n';
import { tryIt } from './preferences';

interface Found {
  path: string;
  name: string;
  description: string;
  exists: boolean;
  /** What else can be done with it. */
  otherwise?: { label: string; act(): void };
}

const mayHoldSkill = ({ name, isFolder }: { name: string; isFolder: boolean }) => isFolder || /^skill\.md$|\.zip$/i.test(name);

/** The one thing that was dropped, if it may be a skill. Folders can be told only while the drop is being handled. */
export function skillCandidate(transfer: DataTransfer): File | null {
  const [file, ...more] = transfer.files;
  const isFolder = transfer.items?.[0]?.webkitGetAsEntry?.()?.isDirectory === true;
  return file && more.length === 0 && mayHoldSkill({ name: file.name, isFolder }) ? file : null;
}

export function useSkillDrop(onInstalled?: () => void): {
  /** Null when the person is asked now, else why this is no skill. */
  ask(file: File, otherwise?: Found['otherwise']): Promise<string | null>;
  dialog: ReactNode;
} {
  const [found, setFound] = useState<Found | null>(null);

  async function ask(file: File, otherwise?: Found['otherwise']): Promise<string | null> {
    const path = await host().droppedPath(file);
    const skill = await host()
      .skillInspect(path)
      .catch(() => ({ ok: false as const, error: '' }));
    if (!skill.ok) return skill.error ? hostErrorText(skill.error) : t('That did not work.');
    setFound({ ...skill, path, ...(otherwise && { otherwise }) });
    return null;
  }

  const leave = (act?: () => void) => {
    if (found) void host().skillDiscard(found.path);
    setFound(null);
    act?.();
  };
  const install = async ({ path, exists }: Found) => {
    setFound(null);
    // The main process tells of the installed skill by itself.
    if (await tryIt(host().skillInstall(path, exists))) onInstalled?.();
  };
  const dialog = found && (
    <ConfirmDialog
      open
      title={t(found.exists ? 'Replace the skill {name}?' : 'Install the skill {name}?', { name: found.name })}
      message={skillText(found.description)}
      confirm={t(found.exists ? 'Replace' : 'Install')}
      onCancel={() => leave()}
      onConfirm={() => void install(found)}
    >
      <p className="av-hint av-skillnote">
        {found.exists && t('The installed skill of this name gives way to it.')} {t('A skill can have the agent run commands. Install only what you trust.')}
      </p>
      {found.otherwise && (
        <button type="button" className="av-linkbtn" onClick={() => leave(found.otherwise!.act)}>
          {found.otherwise.label}
        </button>
      )}
    </ConfirmDialog>
  );
  return { ask, dialog };
}
