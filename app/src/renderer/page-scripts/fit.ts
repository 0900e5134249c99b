/** Runs in a previewed page: scales a design of fixed size, such as a poster, to the frame that shows it. */
export {};

const root = document.documentElement;

/**
 * Tries a named board first, then the only shown child of body, then body itself if its inline
 * style sets both sides in px.
 */
function findArtboard(): HTMLElement | null {
  const named = document.querySelector<HTMLElement>('[data-artboard],.artboard,.canvas,.design,.post,.story,.poster');
  if (named) return named;
  const shown = [...document.body.children].filter(
    (child) => !['SCRIPT', 'STYLE', 'LINK'].includes(child.tagName) && getComputedStyle(child).position !== 'fixed',
  );
  if (shown.length === 1) return shown[0] as HTMLElement;
  const { width, height } = document.body.style;
  return width.endsWith('px') && height.endsWith('px') ? document.body : null;
}

function start(): void {
  const board = findArtboard();
  if (!board) return;
  // offsetWidth and offsetHeight ignore transforms; the drawn box stands in where they are zero or
  // absent.
  const measure = () => {
    const box = board.getBoundingClientRect();
    return [Math.round(board.offsetWidth || box.width), Math.round(board.offsetHeight || box.height)] as const;
  };
  let [w, h] = measure();
  if (w < 300 || h < 300 || h > 6000) return;
  const view = root.clientWidth;
  // Without the explicit marker, a board about as wide as the view, or one that already fits, is
  // left alone. In a view of 1000 px, a width of 1010 stays and 1080 may be scaled.
  if (!board.hasAttribute('data-artboard') && (Math.abs(w - view) < 24 || (w <= view && h <= innerHeight))) return;

  if (board !== document.body) {
    document.body.style.margin = '0';
    board.style.margin = '0';
  }
  board.style.flex = 'none';
  // A flex layout may have squeezed it.
  [w, h] = measure();
  const button = document.createElement('button');
  button.title = 'Fit to window / 100%';
  button.style.cssText =
    'all:initial;position:fixed;right:8px;bottom:8px;z-index:2147483645;padding:5px 10px;border-radius:99px;background:rgba(20,20,20,.72);color:#fff;font:bold 12px system-ui,sans-serif;cursor:pointer';
  // Placed beside body, because a transform on body would scale the button and move its fixed
  // position.
  root.append(button);

  let fitted = true;
  function lay(): void {
    // First, as a scroll bar would take its part of the width.
    root.style.overflow = fitted ? 'hidden' : 'auto';
    // Never enlarges. A board of 1080 x 1350 in a window of 800 x 700 gets about 0.52 from the
    // height, is 560 px wide, and moves 120 px right to be centred.
    const scale = Math.min(root.clientWidth / w, innerHeight / h, 1);
    const x = Math.max(0, (root.clientWidth - w * scale) / 2);
    const y = Math.max(0, (innerHeight - h * scale) / 2);
    // The offsets are reckoned from the top left corner, so scaling must start there too.
    board!.style.transformOrigin = '0 0';
    board!.style.transform = fitted ? `translate(${x}px,${y}px) scale(${scale})` : '';
    button.textContent = `${w} x ${h} \u00b7 ${fitted ? Math.round(scale * 100) : 100}%`;
  }
  button.addEventListener('click', () => {
    fitted = !fitted;
    lay();
  });
  addEventListener('resize', lay);
  lay();
}

// Measuring waits for images and styles; after loading, the load event would not come again.
if (document.readyState === 'complete') start();
else addEventListener('load', start);
