/** Says above the message box which design style the chat works in, or the next new one will. */
import { IconButton } from '@agent-vantle/ui';
import { t } from '../i18n';
import { setChat, setState, useChat, useStore } from '../store';
import { CATALOG } from './catalog';

export function StyleChip() {
  const chatId = useStore((state) => state.activeId);
  const pending = useStore((state) => state.designStyle);
  const own = useChat(chatId, (chat) => chat.designStyle);
  const style = CATALOG.find(({ id }) => id === (chatId ? own : pending));
  if (!style) return null;
  const remove = () => {
    if (chatId) setChat(chatId, { designStyle: null });
    setState({ designStyle: null });
  };
  return (
    <p className="av-stylechip">
      <i style={{ background: style.accent || style.fg }} />
      <span>
        {t('Style:')} <b>{style.name}</b>
      </span>
      <IconButton icon="x" label={t('Remove the style')} className="is-small" onClick={remove} />
    </p>
  );
}
