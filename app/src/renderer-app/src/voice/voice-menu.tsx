/** Chooses whom to talk with. */
import { useEffect, useRef } from 'react';
import { t } from '../i18n';
import { VOICES } from './voices';

export function VoiceMenu({ chosen, onChoose }: { chosen: string; onChoose(id: string): void }) {
  const menu = useRef<HTMLDivElement>(null);
  useEffect(() => menu.current?.querySelector<HTMLElement>('[aria-checked="true"]')?.focus(), []);
  return (
    <div
      ref={menu}
      role="radiogroup"
      aria-label={t('Voice')}
      className="av-menu is-scrollable av-voices"
      onKeyDown={(event) => {
        const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[event.key];
        if (!step) return;
        event.preventDefault();
        const choices = [...event.currentTarget.querySelectorAll('button')];
        const at = choices.indexOf(document.activeElement as HTMLButtonElement);
        choices.at((at + step) % choices.length)?.focus();
      }}
    >
      {VOICES.map(({ id, name, accent }) => (
        <button
          key={id}
          type="button"
          role="radio"
          aria-checked={id === chosen}
          tabIndex={id === chosen ? 0 : -1}
          className="av-menu__item"
          onClick={() => onChoose(id)}
        >
          <span className="av-voices__letter" aria-hidden>
            {name[0]}
          </span>
          <span>
            <strong>{name}</strong>
            <small>{t(accent)}</small>
          </span>
        </button>
      ))}
    </div>
  );
}
