/** What connected apps may do without a question, and what was allowed for good. */
import { SettingsBlock, SettingsRow } from '@agent-vantle/ui';
import { useEffect, useState } from 'react';
import { t } from '../../i18n';
import { saveSettings, useStore } from '../../store';
import { Card } from '../controls';

const MOST_CREDITS = 1_000_000;

function SpendLimit() {
  const stored = useStore((state) => state.settings?.spendLimit ?? 0);
  // The field keeps its own text, so it can be empty or half typed without anything being saved.
  // It is saved on leaving the field or on Enter.
  const [text, setText] = useState(String(stored));
  // Brings the field in line when the stored limit changes.
  useEffect(() => setText(String(stored)), [stored]);
  const name = t('Ask before a paid step costing more than (credits)');
  const save = () => {
    // Text that is no number counts as 0, and the rest is rounded and held in range: "12.6" gives
    // 13, "-5" gives 0 and "2000000" gives 1000000.
    const limit = Math.min(MOST_CREDITS, Math.max(0, Math.round(Number(text) || 0)));
    // Needed even when nothing is saved: if "-5" becomes 0 and 0 is already stored, the effect
    // above does not run and the wrong text would stay.
    setText(String(limit));
    if (limit !== stored) void saveSettings({ spendLimit: limit });
  };
  return (
    <SettingsRow
      name={name}
      control={
        <input
          type="number"
          className="av-input av-number"
          aria-label={name}
          min={0}
          max={MOST_CREDITS}
          step={1}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onBlur={save}
          onKeyDown={(event) => event.key === 'Enter' && save()}
        />
      }
    />
  );
}

export function ApprovalLimits({ id }: { id: string }) {
  const folders = useStore((state) => state.settings?.folderGrants) ?? [];
  const sites = useStore((state) => state.settings?.siteGrants) ?? [];
  // The name is also the React key, so it must be unique within its list. Forgetting one saves the
  // whole list without it: from folders a and b, forgetting a saves just b.
  const grant = (name: string, forget: () => void) => (
    <SettingsRow
      key={name}
      name={<bdi dir="ltr">{name}</bdi>}
      control={
        <button type="button" className="av-btn is-small" aria-label={`${t('Forget')}${t(': ')}${name}`} onClick={forget}>
          {t('Forget')}
        </button>
      }
    />
  );
  return (
    <SettingsBlock
      id={id}
      title={t('Approvals for connected apps')}
      hint={t(
        'With Accept all on, deleting, sending and publishing still ask the first time in a chat, and so does a paid step whose cost is unknown or above this limit.',
      )}
    >
      <Card>
        <SpendLimit />
        {folders.length + sites.length > 0 && <p className="av-setlabel">{t('Remembered with Always allow')}</p>}
        {folders.map((folder) => grant(folder, () => void saveSettings({ folderGrants: folders.filter((one) => one !== folder) })))}
        {sites.map((site) => grant(site, () => void saveSettings({ siteGrants: sites.filter((one) => one !== site) })))}
      </Card>
    </SettingsBlock>
  );
}
