/** A thread in its scrolling area, driven by the scrolling test. */

import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import type { UiRow } from '../rows';
import '../styles/index.css';
import { Thread } from './thread';
import './thread.css';

/**
 * The root is made once for each page, so repeated calls of `show` update one thread instead of
 * mounting a new one.
 */
const root = createRoot(document.body.appendChild(Object.assign(document.createElement('main'), { className: 'av-thread-scroll' })));
document.head.append(Object.assign(document.createElement('style'), { textContent: 'main { block-size: 600px; overflow: hidden auto; } body { margin: 0; }' }));

Object.assign(window, {
  // `flushSync` has React finish drawing before `show` returns, so a measurement right after it
  // already finds the new rows.
  show: (rows: UiRow[], busy = false) => flushSync(() => root.render(<Thread rows={rows} busy={busy} toolLabel={(tool) => tool} fileHref={() => ''} />)),
});
