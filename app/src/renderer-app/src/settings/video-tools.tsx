/** The programs for editing real footage, and their installation. */
import type { ToolKitStatus } from '@agent-vantle/contract';
import { SettingsBlock } from '@agent-vantle/ui';
import { t } from '../i18n';
import { useToolKit } from '../tool-kit';
import { Card } from './controls';

const KIT = 'video';

function stateOf(kit: ToolKitStatus | null): string {
  if (!kit) return t('Checking...');
  if (kit.ready) return t('Ready');
  return kit.error || t('Missing: {list}', { list: kit.missing.filter((item) => item !== 'python').join(t(', ')) || t('Python packages') });
}

export function VideoTools({ id }: { id?: string }) {
  const { kit, progress, install } = useToolKit(KIT);
  const busy = progress !== null;
  return (
    <SettingsBlock
      id={id}
      title={t('Video tools')}
      hint={t(
        'Edit real footage: measured cuts, captions, voice polish and checks of the export. Installs Python, faster-whisper and OpenCV for your user only (about 300 MB, plus about 2 GB of speech models on first use).',
      )}
    >
      <Card>
        <div className="av-setrow">
          <div className="av-setrow__text">
            <p role="status" className="av-status" data-state={kit?.ready ? 'connected' : undefined}>
              {stateOf(kit)}
            </p>
            {kit && !kit.ready && !busy && kit.detail && <p className="av-hint">{kit.detail}</p>}
            {busy && (
              <p aria-live="polite" className="av-hint">
                {progress}
              </p>
            )}
          </div>
          {!kit?.ready && (
            <button type="button" className="av-btn is-accent" disabled={busy || !kit} onClick={() => void install()}>
              {t(busy ? 'Installing...' : 'Install')}
            </button>
          )}
        </div>
      </Card>
    </SettingsBlock>
  );
}
