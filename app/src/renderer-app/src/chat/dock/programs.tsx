/*
 * Lists the programs that the store holds for one chat, each with a button to end it. Mounting or
 * a change of chat asks the store to load them, and the rows are drawn from the store's record
 * alone, so a row goes when the store drops it and not on the click.
 */
import { useEffect, useState } from 'react';
import { t } from '../../i18n';
import { endProgram, loadPrograms, useChat } from '../../store';

/** What goes on in the open chat although its turn is over, such as a server, until somebody ends it. */
export function RunningPrograms({ chatId }: { chatId: string }) {
  const programs = useChat(chatId, (chat) => chat.programs);
  const [ending, setEnding] = useState<string>();
  useEffect(() => void loadPrograms(chatId), [chatId]);
  if (programs.length === 0) return null;
  return (
    <ul className="av-programs">
      {programs.map(({ id, command }) => (
        <li key={id}>
          <span className="av-dot is-good" />
          <code className="av-cut av-grow" dir="ltr" title={command}>
            {command}
          </code>
          <button
            type="button"
            className="av-btn is-small"
            aria-label={`${t('Stop')}${t(': ')}${command}`}
            disabled={ending === id}
            onClick={() => {
              // The button is locked while its program is being ended. The finally unlocks it
              // after a failure too, so that the person can try again.
              setEnding(id);
              void endProgram(chatId, id).finally(() => setEnding(undefined));
            }}
          >
            {t('Stop')}
          </button>
        </li>
      ))}
    </ul>
  );
}
