/*
 * Draws an app's picture or letter, and a small turning display of several. The rotator counts
 * turns on a timer and draws the logo of this turn together with the one before it, so that one
 * can leave while the other comes. Pointing at it holds the timer.
 */
import { useEffect, useState } from 'react';
import { prefersReducedMotion } from '../../motion';
import type { ConnectApp } from './apps';

/** The app's mark, or the first letter of its name. */
export function AppLogo({ app, size = 20 }: { app: Pick<ConnectApp, 'name' | 'logo'>; size?: number }) {
  const [failed, setFailed] = useState(false);
  const square = { inlineSize: size, blockSize: size };
  if (app.logo && !failed)
    return <img className="av-applogo" src={app.logo} alt="" width={size} height={size} style={square} onError={() => setFailed(true)} />;
  // Spreading the name splits it by code points, so a first character outside the basic plane
  // isn't cut in half.
  return (
    <span className="av-applogo is-letter" aria-hidden style={{ ...square, fontSize: size * 0.55 }}>
      {[...app.name][0]}
    </span>
  );
}

const TURN_MS = 2_500;

/** Shows each logo once, for the eye alone, and rests with the first: a window that changes for ever keeps the computer awake. */
export function AppLogoRotator({ apps }: { apps: readonly ConnectApp[] }) {
  const [turn, setTurn] = useState(0);
  const [held, setHeld] = useState(false);
  const count = apps.length;
  // With 3 apps, turns 0, 1 and 2 show each once; turn 3 shows 3 % 3 = 0, the first again, and
  // stops the timer.
  const isOver = turn >= count;
  useEffect(() => {
    if (count < 2 || isOver || held || prefersReducedMotion()) return;
    const timer = setInterval(() => setTurn((now) => now + 1), TURN_MS);
    return () => clearInterval(timer);
  }, [count, isOver, held]);
  // An empty list gives `turn % 0`, which is NaN, so nothing is drawn.
  const shown = apps[turn % count];
  const before = turn > 0 ? apps[(turn - 1) % count] : undefined;
  return (
    <span className="av-logoturn" aria-hidden onPointerEnter={() => setHeld(true)} onPointerLeave={() => setHeld(false)}>
      {before && before !== shown && (
        <span key={turn - 1} className="is-leaving">
          <AppLogo app={before} size={16} />
        </span>
      )}
      {shown && (
        <span key={turn} className={turn > 0 ? 'is-coming' : undefined}>
          <AppLogo app={shown} size={16} />
        </span>
      )}
    </span>
  );
}
