/** News from chats that are not open. */
import { Icon, IconButton, type IconName } from '@agent-vantle/ui';
import { useCallback, useEffect, useRef, useState } from 'react';
import { msg, t } from '../i18n';
import { type Bubble, type BubbleKind, getState, openSession, setState, useStore } from '../store';

const STAY_MS = 12_000;
const EXIT_MS = 260;

const KINDS: Record<BubbleKind, { label: string; icon: IconName; text: string; tone: string }> = {
  done: { label: msg('Done'), icon: 'check', text: msg('Finished. Open it to see the result.'), tone: 'is-good' },
  action: { label: msg('Needs you'), icon: 'shield', text: msg('Needs your approval to continue.'), tone: 'is-warn' },
  error: { label: msg('Problem'), icon: 'alert', text: msg('Stopped with a problem. Open it to see why.'), tone: 'is-danger' },
};

const remove = (key: string) => setState({ bubbles: getState().bubbles.filter((bubble) => bubble.key !== key) });

function NotifyBubble({ bubble }: { bubble: Bubble }) {
  const { label, icon, text, tone } = KINDS[bubble.kind];
  const [leaving, setLeaving] = useState(false);
  const [hovered, setHovered] = useState(false);
  const [focused, setFocused] = useState(false);
  const paused = hovered || focused;
  // A first turn often ends before its chat has its name.
  const title = useStore(({ sessions }) => sessions.find(({ id }) => id === bubble.chatId)?.title) || bubble.title;
  const exit = useRef<ReturnType<typeof setTimeout>>(undefined);

  const leave = useCallback(
    (then?: () => void) => {
      clearTimeout(exit.current);
      setLeaving(true);
      exit.current = setTimeout(() => {
        remove(bubble.key);
        then?.();
      }, EXIT_MS);
    },
    [bubble.key],
  );

  useEffect(() => {
    if (paused || leaving) return;
    const timer = setTimeout(leave, STAY_MS);
    return () => clearTimeout(timer);
  }, [paused, leaving, leave]);
  useEffect(() => () => clearTimeout(exit.current), []);

  return (
    <div
      role="status"
      aria-live="polite"
      className={`av-bubble-note ${tone} ${leaving ? 'is-leaving' : ''} ${paused ? 'is-paused' : ''}`}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      onFocus={() => setFocused(true)}
      onBlur={({ currentTarget, relatedTarget }) => setFocused(currentTarget.contains(relatedTarget))}
    >
      <Icon name={icon} />
      <div className="av-grow">
        <strong>{t(label)}</strong>
        <div className="av-cut" dir="auto">
          {title}
        </div>
        <p>{t(text)}</p>
      </div>
      <button type="button" className="av-btn is-small" onClick={() => leave(() => void openSession(bubble.chatId))}>
        {t('View')}
        <Icon name="chev-right" className="av-forward" />
      </button>
      <IconButton icon="x" label={t('Close')} className="is-small" onClick={() => leave()} />
      <span className="av-bubble-note__timer" key={String(paused)} />
    </div>
  );
}

export function NotifyBubbles() {
  const bubbles = useStore((state) => state.bubbles);
  if (bubbles.length === 0) return null;
  return (
    <section className="av-bubble-notes" aria-label={t('Notifications')}>
      {bubbles.map((bubble) => (
        <NotifyBubble key={bubble.key} bubble={bubble} />
      ))}
    </section>
  );
}
