/** The connectors page: apps to sign in to, limits, own tool servers, and what comes with the application. */
import { msg, t } from '../../i18n';
import { VideoTools } from '../video-tools';
import { ApprovalLimits } from './approval-limits';
import { BuiltIn, OwnConnections } from './own-connections';
import { Services } from './services';
import { useConnectors } from './use-connectors';

/** The list of apps is long: these lead past it. */
const BLOCKS = [
  { id: 'approvals', label: msg('Approvals for connected apps') },
  { id: 'own', label: msg('Your connections') },
  { id: 'built-in', label: msg('Built in') },
  { id: 'video', label: msg('Video tools') },
];

const blockId = (id: string) => `connectors-${id}`;

function showBlock(id: string): void {
  const block = document.getElementById(blockId(id));
  block?.scrollIntoView?.({ block: 'start', behavior: 'smooth' });
  // Whoever goes on by keyboard goes on there.
  block?.querySelector<HTMLElement>('button, input, select')?.focus({ preventScroll: true });
}

export function ConnectorsPage() {
  const page = useConnectors();
  const { message } = page;
  return (
    <>
      {message && (
        <p role={message.kind === 'error' ? 'alert' : 'status'} className={`av-notice av-settings__message ${message.kind === 'error' ? 'is-danger' : ''}`}>
          {message.text}
        </p>
      )}
      <nav className="av-blocknav" aria-label={t('Connectors')}>
        {BLOCKS.map(({ id, label }) => (
          <button key={id} type="button" className="av-linkbtn" onClick={() => showBlock(id)}>
            {t(label)}
          </button>
        ))}
      </nav>
      <Services id={blockId('services')} page={page} />
      <ApprovalLimits id={blockId('approvals')} />
      <OwnConnections id={blockId('own')} page={page} />
      <BuiltIn id={blockId('built-in')} page={page} />
      <VideoTools id={blockId('video')} />
    </>
  );
}
