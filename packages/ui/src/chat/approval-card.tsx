import type { ApprovalDecision, ApprovalScope, FileChange, WrittenFile } from '@agent-vantle/contract';
import { useId } from 'react';
import { Icon, type IconName } from '../icon';
import { useUiStrings } from '../strings';
import { DiffList } from './diff';
import { ExactCommand } from './exact-command';
import { useSeenFirst } from './seen-first';

export interface ApprovalRequest {
  /** The permission kind the engine asks about. */
  action: string;
  title: string;
  /** Exactly what would run. The title may be the agent's own description, which nobody checked. */
  command?: string;
  /** Display name of the connected app that the step belongs to. */
  connector?: string;
  files?: FileChange[];
  /** It is asked for in every mode: the agent's own words for it may say less. */
  mayLast?: boolean;
  /** The file that would be written. */
  file?: WrittenFile;
}

interface ApprovalCardProps {
  request: ApprovalRequest;
  /** Where it stands among several that wait. */
  place?: { index: number; total: number };
  busy?: boolean;
  onReply(decision: ApprovalDecision, scope?: ApprovalScope | 'all'): void;
}

const ICONS: Record<string, IconName> = { shell: 'terminal', bash: 'terminal', edit: 'pencil', write: 'pencil', webfetch: 'globe' };
const iconOf = (action: string) => (Object.hasOwn(ICONS, action) ? ICONS[action]! : 'shield');

/** Louder where much of what is there would be lost, or might be; the change itself says the rest. */
function Replaced({ lines, isShown }: Pick<WrittenFile, 'lines'> & { isShown: boolean }) {
  const strings = useUiStrings();
  const keepsMost = lines?.after !== undefined && lines.after * 2 > lines.before;
  if (keepsMost && isShown) return null;
  return <p className={keepsMost ? 'av-hint' : 'av-notice is-warn'}>{lines ? strings.replaces(lines) : strings.replacesFile}</p>;
}

export function ApprovalCard({ request, place, busy, onReply }: ApprovalCardProps) {
  const strings = useUiStrings();
  const title = useId();
  const { card, unseen } = useSeenFirst<HTMLElement>();
  const locked = busy || unseen;
  const { action, connector, command, files, file, mayLast } = request;
  return (
    <section ref={card} tabIndex={-1} role="group" aria-labelledby={title} className="av-card av-ask">
      <p className="av-ask__status">
        <Icon name="clock" />
        <span className="av-grow">{connector ? `${connector} · ${strings.needsApproval}` : strings.needsApproval}</span>
        {place && <span className="av-number">{strings.stepOf(place.index + 1, place.total)}</span>}
        <Icon name={iconOf(action)} />
      </p>
      <p id={title} className="av-ask__title" dir="auto">
        {request.title}
      </p>
      {file?.how === 'replace' && <Replaced lines={file.lines} isShown={Boolean(files?.length)} />}
      {mayLast && <p className="av-notice is-warn">{strings.mayLast}</p>}
      {command && <ExactCommand key={command} text={command} />}
      <div className="av-card__actions">
        <button type="button" className="av-btn is-ghost" disabled={locked} onClick={() => onReply('reject')}>
          {strings.deny}
        </button>
        <button type="button" className="av-btn" title={strings.allowAllMeans} disabled={locked} onClick={() => onReply('always', 'all')}>
          {strings.allowAll}
        </button>
        <button type="button" className="av-btn is-accent" title={connector && strings.allowAppMeans} disabled={locked} onClick={() => onReply('once')}>
          {connector ? strings.allow : strings.allowOnce}
        </button>
      </div>
      {Boolean(files?.length) && <DiffList files={files!} compact />}
    </section>
  );
}

/** A request that waits behind another: what it is about, in one line that opens it. */
export function ApprovalLine({ request: { action, title, command }, onOpen }: { request: ApprovalRequest; onOpen(): void }) {
  return (
    <button type="button" className="av-askline" aria-expanded={false} onClick={onOpen}>
      <Icon name={iconOf(action)} />
      <b className="av-cut" dir="auto">
        {title}
      </b>
      {command && (
        <code className="av-cut" dir="ltr">
          {command}
        </code>
      )}
      <Icon name="chev-right" className="av-fold" />
    </button>
  );
}
