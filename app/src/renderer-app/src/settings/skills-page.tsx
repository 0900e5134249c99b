/** The skills on this computer. */
import type { Outcome, SkillRow } from '@agent-vantle/contract';
import { ConfirmDialog, DropOverlay, Icon, IconButton, SettingsBlock } from '@agent-vantle/ui';
import { useEffect, useEffectEvent, useState } from 'react';
import { call, host } from '../bridge';
import { useFileDrag } from '../file-drag';
import { skillText } from '../host-errors';
import { t } from '../i18n';
import { toast, useStore } from '../store';
import { Switch } from './controls';
import { tryIt } from './preferences';
import { useSkillDrop } from './skill-drop';

/**
 * Takes a call that is already under way, with the text to show if it works, and resolves after
 * the list was read again.
 */
type Act = (answer: Promise<Outcome>, done?: string) => Promise<void>;

/**
 * A bundled skill gets a badge and no bin, but can still be switched off. The bin only reports the
 * wish; SkillsPage asks before it removes anything.
 */
function Skill({ skill: { name, description, enabled, source }, act, onRemove }: { skill: SkillRow; act: Act; onRemove: () => void }) {
  return (
    <li className="av-setitem">
      <Icon name="book" />
      <div className="av-grow">
        <b dir="auto">{name}</b> {source === 'bundled' && <span className="av-badge">{t('Included')}</span>}
        {description && (
          <p dir="auto" className="av-skilltext" title={skillText(description)}>
            {skillText(description)}
          </p>
        )}
      </div>
      {source !== 'bundled' && <IconButton icon="trash" label={t('Remove {name}', { name })} onClick={onRemove} />}
      <IconButton icon="folder" label={t('Open the {name} folder', { name })} onClick={() => void host().skillsOpenFolder(name)} />
      <Switch label={t('Enable {name}', { name })} checked={enabled} onChange={(on) => void act(host().skillsSetEnabled(name, on))} />
    </li>
  );
}

export function SkillsPage() {
  const folder = useStore((state) => state.folder);
  // Null means still loading, an empty list that there is nothing to show; a failed look counts as
  // empty.
  const [skills, setSkills] = useState<SkillRow[] | null>(null);
  // The name of the skill that the dialog asks about, and null while it is closed.
  const [leaving, setLeaving] = useState<string | null>(null);
  const [seen, setSeen] = useState<number | null>(null);

  // Two steps in a row: the list is shown before the engine is asked, so a slow engine delays only
  // the count. If the engine fails, the count becomes null and its hint goes away.
  async function load(): Promise<void> {
    setSkills(
      await host()
        .skillsList()
        .catch(() => []),
    );
    setSeen(
      await call(host().engine.skills(folder ?? undefined)).then(
        ({ length }) => length,
        () => null,
      ),
    );
  }
  // An effect event sees the load of the latest render without being a dependency, so the effect
  // below runs on mount and on a new folder, not on every render.
  const reload = useEffectEvent(() => void load());
  useEffect(() => reload(), [folder]);

  // Reads the list again without looking at what tryIt returned: after a refusal too, a switch
  // shows what holds and not what was pressed.
  const act: Act = async (answer, done) => {
    await tryIt(answer, done);
    await load();
  };
  const { ask, dialog } = useSkillDrop(() => void load());
  // Only the first of several dropped files is looked into. A null from ask means that its dialog
  // is now open; a text is the reason for the refusal and goes to a toast.
  const dragging = useFileDrag(({ files: [file] }) => {
    if (file) void ask(file).then((refusal) => refusal && toast(refusal));
  });
  return (
    <>
      <SettingsBlock
        title={t('Your skills')}
        hint={seen !== null && t('The engine sees {n} skills.', { n: seen })}
        action={
          <div className="av-row is-wrapping">
            <button type="button" className="av-btn" onClick={() => void act(host().skillsInstallPickFolder(), t('Skill installed.'))}>
              {t('Install from folder')}
            </button>
            <button type="button" className="av-btn" onClick={() => void act(host().skillsInstallPickFile(), t('Skill installed.'))}>
              {t('Install from file')}
            </button>
          </div>
        }
      >
        {!skills ? (
          <p role="status" className="av-muted">
            {t('Loading')}
          </p>
        ) : skills.length === 0 ? (
          <p className="av-muted">{t('No skills installed.')}</p>
        ) : (
          <ul className="av-setcard" aria-label={t('Your skills')}>
            {skills.map((skill) => (
              <Skill key={skill.name} skill={skill} act={act} onRemove={() => setLeaving(skill.name)} />
            ))}
          </ul>
        )}
      </SettingsBlock>
      <DropOverlay visible={dragging} title={t('Drop a skill to install it')} detail={t('You are asked before anything is installed.')} />
      {dialog}
      <ConfirmDialog
        open={leaving !== null}
        danger
        title={t('Remove the skill {name}?', { name: leaving ?? '' })}
        message={t('The agent can no longer use it. You are told where a copy is kept.')}
        confirm={t('Remove')}
        onCancel={() => setLeaving(null)}
        onConfirm={() => {
          // Closes the dialog before the removal starts. The leaving of this render keeps the
          // name, so the next line can still use it after the state was cleared.
          setLeaving(null);
          if (leaving !== null) void act(host().skillsRemove(leaving), t('Skill removed.'));
        }}
      />
    </>
  );
}
