/** A Markdown file of any length: a part is drawn when the reader comes near it. */
import { Markdown, markdownStretches } from '@agent-vantle/ui';
import { useEffect, useMemo, useRef, useState } from 'react';

const AHEAD = 2_000;
/** A guess at the height of what is not drawn, for the scroll bar. */
const LINE_HEIGHT = 22;

function Stretch({ text, isFirst }: { text: string; isFirst: boolean }) {
  const place = useRef<HTMLDivElement>(null);
  const [drawn, setDrawn] = useState(isFirst || typeof IntersectionObserver === 'undefined');
  useEffect(() => {
    if (drawn) return;
    const sight = new IntersectionObserver((entries) => entries.some((entry) => entry.isIntersecting) && setDrawn(true), {
      root: place.current!.closest('.av-preview__page'),
      rootMargin: `${AHEAD}px 0px`,
    });
    sight.observe(place.current!);
    return () => sight.disconnect();
  }, [drawn]);
  if (drawn) return <Markdown text={text} />;
  return <div ref={place} style={{ blockSize: text.split('\n').length * LINE_HEIGHT }} />;
}

export function LongMarkdown({ text }: { text: string }) {
  const parts = useMemo(() => markdownStretches(text), [text]);
  return (
    <div className="av-preview__stretches">
      {parts.map((part, index) => (
        <Stretch key={`${index}`} text={part} isFirst={index === 0} />
      ))}
    </div>
  );
}
