/** What stands beside the conversation. */
import type { Session } from '@agent-vantle/contract';
import { useStore } from '../store';
import { FilePreview } from './file-preview';
import { ChangesPanel, PlanPanel } from './plan-and-changes';

export function SidePanel({ chat }: { chat: Session | null }) {
  const panel = useStore((state) => state.panel);
  // Another file begins afresh, with its own width and focus.
  const target = useStore(({ preview }) => preview && `${preview.directory}\0${preview.path}\0${preview.app === true}`);
  if (panel === 'preview') return <FilePreview key={target} />;
  if (!chat) return null;
  if (panel === 'plan') return <PlanPanel chat={chat} />;
  return panel === 'changes' ? <ChangesPanel key={chat.id} chat={chat} /> : null;
}
