/*
 * Draws its children on a phone screen of fixed size and shrinks the whole phone to fit its parent
 * element. The body is laid out at full size and then scaled by CSS, which leaves its layout box
 * unchanged, so the outer element takes the scaled size itself. The parent is measured before the
 * first paint and again at each change of its size.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';

const BEZEL = 12;
const SCREEN = { width: 393, height: 852 };
const PHONE = { width: SCREEN.width + 2 * BEZEL, height: SCREEN.height + 2 * BEZEL };
const MARGIN = 16;

/** A phone around a page, as large as its parent allows. */
export function PhoneFrame({ label, children }: { label: string; children: ReactNode }) {
  const phone = useRef<HTMLDivElement>(null);
  const [scale, setScale] = useState(1);
  useLayoutEffect(() => {
    const parent = phone.current!.parentElement!;
    const fit = () => {
      const { clientWidth, clientHeight } = parent;
      // A parent without a size keeps the last scale. With 800 by 600 the height decides: (600 -
      // 16) / 876 is about 0.67. The 1 stops a large parent from enlarging the phone.
      if (clientWidth > 0 && clientHeight > 0) setScale(Math.min(1, (clientWidth - MARGIN) / PHONE.width, (clientHeight - MARGIN) / PHONE.height));
    };
    fit();
    if (typeof ResizeObserver === 'undefined') return;
    const observer = new ResizeObserver(fit);
    observer.observe(parent);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={phone} className="av-phone" role="group" aria-label={label} style={{ inlineSize: PHONE.width * scale, blockSize: PHONE.height * scale }}>
      <div className="av-phone__body" style={{ inlineSize: PHONE.width, blockSize: PHONE.height, padding: BEZEL, scale: `${scale}` }}>
        <div className="av-phone__screen">{children}</div>
        <span className="av-phone__island" aria-hidden />
        <span className="av-phone__home" aria-hidden />
      </div>
    </div>
  );
}
