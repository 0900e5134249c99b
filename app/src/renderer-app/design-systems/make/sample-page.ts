/** The short sample page of a product style: one form and one text for all, in each style's own colours, type and shapes. */
import { fontRequest, webFonts } from './fonts';
import type { StyleSource } from './source';

/**
 * Each number is a bar's --part: its height in percent of the chart and, through 30% + part * .7%,
 * its share of the accent colour. 38 gives a bar 38% high with 56.6% accent, 96 one with 97.2%.
 * Keep them from 0 to 100, where the mix reaches exactly 100%.
 */
const BARS = [38, 52, 46, 63, 58, 71, 66, 84, 78, 96];
/**
 * Name, value and note. Three of them fill the first row of the board's three columns; the chart
 * then takes two columns of the next row and the list the third, so a fourth figure would push
 * both out of place.
 */
const FIGURES = [
  ['Open requests', '128', '12 fewer than last week'],
  ['First reply', '4 min', 'Half the time of spring'],
  ['Solved today', '94%', 'Best Tuesday this year'],
];
/**
 * Task and state. The index becomes --i, which starts each row .1s after the one before: the first
 * at 1.1s, the fourth at 1.4s.
 */
const WORK = [
  ['Refund for a late delivery', 'Done'],
  ['Change the address on two orders', 'Done'],
  ['Question about an invoice', 'Waiting'],
  ['New account for a branch office', 'In hand'],
];
/**
 * Heading and words. The grid has three columns, so a number that three doesn't divide leaves a
 * gap in the last row.
 */
const FEATURES = [
  ['One list for everything', 'Letters, calls and forms arrive in the same place, in the order in which they matter.'],
  ['Answers with their sources', 'Each reply names the page or the order it rests on, so that anyone can check it.'],
  ['Nothing falls asleep', 'What waits for somebody comes back by itself on the day it is due.'],
];
/**
 * The texts here go into the page without escaping. An ampersand followed by a space is read as
 * itself in HTML, but a "<" before a letter would open a tag.
 */
const CUSTOMERS = ['Harbour & Sons', 'Lumen', 'Nordfeld', 'Paper Lane', 'Osterby'];

/**
 * Puts each drawn item on a line of its own and hands its index to the drawing function, which the
 * list needs for its delays. The bars and customers are joined without line breaks instead.
 */
const each = <T>(items: readonly T[], draw: (item: T, index: number) => string) => items.map(draw).join('\n');

/**
 * Colours and typefaces come from the tokens through var(). The headline's size and weight and the
 * large radius come from row, and the headings' line height and tracking from the first type role,
 * so the style needs a row and at least one role; otherwise the word undefined lands in the rules
 * and the browser drops them. With a displaySize of 72px the h1 is 40px up to about 645px of
 * window width, 62px at 1000px and 72px from about 1161px. The keyframes that hide something have
 * only a "from", so switching animations off for reduced motion leaves everything visible.
 */
const css = ({ row, type }: StyleSource) => `
  * { box-sizing: border-box; margin: 0; }
  body { background: var(--bg); color: var(--fg); font: 400 16px/1.55 var(--font-body); -webkit-font-smoothing: antialiased; }
  main, nav, footer { width: min(1160px, 100% - 48px); margin-inline: auto; }
  h1, h2, .figure b, blockquote { font-family: var(--font-display); font-weight: ${row?.displayWeight}; line-height: ${type[0]?.lineHeight}; letter-spacing: ${type[0]?.tracking}; text-wrap: balance; }
  h1 { font-size: clamp(40px, 6.2vw, ${row?.displaySize}); max-width: 16ch; margin: 20px auto; }
  h3 { font: 600 17px/1.35 var(--font-display); }
  p, small, li span { color: var(--muted); }
  a { color: inherit; text-decoration: none; }
  nav { display: flex; align-items: center; gap: 28px; padding: 22px 0; }
  .logo { display: flex; align-items: center; gap: 10px; margin-right: auto; font-weight: 600; }
  .dot { width: 10px; height: 10px; border-radius: 999px; background: var(--accent); }
  .button { display: inline-flex; align-items: center; min-height: 44px; padding: 0 22px; border-radius: 999px; font-weight: 600; font-size: 15px; transition: transform .2s, box-shadow .2s; }
  .primary { background: var(--accent); color: var(--on-accent); }
  .ghost { box-shadow: inset 0 0 0 1px var(--border); }
  .button:hover { transform: translateY(-2px); box-shadow: 0 10px 24px -10px var(--accent); }
  .hero { position: relative; text-align: center; padding: 72px 0 40px; }
  .hero > * { position: relative; }
  .glow { position: absolute; inset: -60px 20% auto; height: 340px; background: radial-gradient(closest-side, color-mix(in srgb, var(--accent) 18%, transparent), transparent); animation: drift 12s ease-in-out infinite alternate; }
  .tag { display: inline-flex; align-items: center; gap: 8px; padding: 6px 14px; border: 1px solid var(--border); border-radius: 999px; font-size: 13px; }
  .lead { max-width: 54ch; margin: 0 auto 28px; font-size: 18px; }
  .actions { display: flex; justify-content: center; gap: 12px; }
  .window, .figure, .chart, .list, .feature, .band { border-radius: ${row?.radius}; }
  .window { display: grid; grid-template-columns: 190px 1fr; overflow: hidden; border: 1px solid var(--border); background: var(--surface); text-align: left; }
  .bar { grid-column: 1 / -1; display: flex; gap: 7px; padding: 14px 18px; border-bottom: 1px solid var(--border); }
  .bar i { width: 10px; height: 10px; border-radius: 999px; background: var(--border); }
  aside { padding: 18px 12px; border-right: 1px solid var(--border); font-size: 14px; }
  aside span { display: block; padding: 9px 14px; border-radius: 999px; color: var(--muted); }
  aside .active { background: color-mix(in srgb, var(--accent) 14%, var(--surface)); color: var(--fg); font-weight: 600; }
  .board { display: grid; grid-template-columns: repeat(3, 1fr); gap: 14px; padding: 20px; }
  .figure, .chart, .list { padding: 18px; border: 1px solid var(--border); background: var(--bg); }
  .figure b { display: block; font-size: 34px; margin: 6px 0; }
  .figure small, .figure span { font-size: 13px; }
  .chart { grid-column: span 2; display: flex; align-items: end; gap: 8px; height: 230px; }
  .chart i { flex: 1; height: calc(var(--part) * 1%); border-radius: 4px 4px 0 0; background: color-mix(in srgb, var(--accent) calc(30% + var(--part) * .7%), var(--surface)); transform-origin: bottom; animation: grow .7s backwards calc(.9s + var(--i) * .06s); }
  .list { padding: 6px 18px; list-style: none; font-size: 14px; }
  .list li { display: flex; justify-content: space-between; align-items: center; gap: 10px; padding: 12px 0; border-top: 1px solid var(--border); animation: slide .5s backwards calc(1.1s + var(--i) * .1s); }
  .list li:first-child { border: 0; }
  .list span { padding: 2px 9px; border: 1px solid var(--border); border-radius: 999px; font-size: 12px; white-space: nowrap; }
  .customers { display: flex; flex-wrap: wrap; justify-content: space-between; gap: 16px 32px; padding: 48px 0; font-weight: 600; color: var(--muted); }
  .features { display: grid; grid-template-columns: repeat(3, 1fr); gap: 20px; }
  .feature { padding: 28px; border: 1px solid var(--border); background: var(--surface); }
  .feature i { display: block; width: 36px; height: 36px; margin-bottom: 40px; border-radius: 999px; background: var(--accent); }
  .feature p { margin-top: 8px; }
  figure { max-width: 780px; margin: 110px auto; text-align: center; }
  blockquote { font-size: clamp(26px, 3.4vw, 40px); line-height: 1.2; margin-bottom: 20px; }
  .band { padding: 64px 32px; background: var(--accent); color: var(--on-accent); text-align: center; }
  .band h2 { font-size: clamp(30px, 4vw, 48px); margin-bottom: 26px; }
  .band .button { background: var(--on-accent); color: var(--accent); }
  footer { padding: 40px 0 56px; font-size: 14px; color: var(--muted); }
  .enter { animation: enter .8s backwards calc(var(--i) * .15s); }
  @keyframes enter { from { opacity: 0; transform: translateY(18px); } }
  @keyframes grow { from { transform: scaleY(0); } }
  @keyframes slide { from { opacity: 0; transform: translateX(-12px); } }
  @keyframes drift { to { transform: translateX(60px); } }
  @media (prefers-reduced-motion: reduce) { *, *::before, *::after { animation: none !important; transition: none !important; } }
  @media (max-width: 760px) {
    nav a:not(.button, .logo), aside { display: none; }
    .window, .board, .features { grid-template-columns: 1fr; }
    .chart { grid-column: auto; }
  }
`;

/**
 * The page links ../tokens.css, so it has to lie one folder below that file. The --i of an .enter
 * element times .15s is its delay: the heading with 2 waits .3s, the window with 6 waits .9s. The
 * chart's first bar also starts at .9s and the list at 1.1s, so a change to the window's number
 * calls for the same shift in those two rules. During the delay the "backwards" fill holds each
 * element in its hidden first state. The display value "block" has the browser hold text back for
 * a short time while its font loads, instead of showing a fallback at once.
 */
export const samplePage = (style: StyleSource) => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${style.name} style sample</title>
<link rel="preconnect" href="https://fonts.googleapis.com">
<link rel="preconnect" href="https://fonts.gstatic.com" crossorigin>
<link rel="stylesheet" href="${fontRequest(webFonts(style), '300;400;500;600;700', 'block')}">
<link rel="stylesheet" href="../tokens.css">
<style>${css(style)}</style>
</head>
<body>
<nav class="enter" style="--i:0">
  <a class="logo" href="#top"><i class="dot"></i>Deskline</a>
  <a href="#work">Product</a><a href="#features">Features</a><a href="#voices">Customers</a><a href="#start">Prices</a>
  <a class="button primary" href="#start">Start free</a>
</nav>
<main id="top">
  <section class="hero">
    <div class="glow"></div>
    <div class="enter" style="--i:1"><span class="tag"><i class="dot"></i>New: shared drafts</span></div>
    <h1 class="enter" style="--i:2">Every customer answered before lunch</h1>
    <p class="lead enter" style="--i:3">Deskline sorts what comes in, drafts what it can, and leaves your team the letters that need a person.</p>
    <div class="actions enter" style="--i:4"><a class="button primary" href="#start">Start free</a><a class="button ghost" href="#work">See it work</a></div>
  </section>
  <section class="window enter" id="work" style="--i:6">
    <div class="bar"><i></i><i></i><i></i></div>
    <aside><span class="active">Today</span><span>Inbox</span><span>Drafts</span><span>People</span><span>Reports</span></aside>
    <div class="board">
${each(FIGURES, ([name, value, note]) => `      <div class="figure"><span>${name}</span><b>${value}</b><small>${note}</small></div>`)}
      <div class="chart">${BARS.map((part, index) => `<i style="--part:${part};--i:${index}"></i>`).join('')}</div>
      <ul class="list">
${each(WORK, ([name, state], index) => `        <li style="--i:${index}">${name}<span>${state}</span></li>`)}
      </ul>
    </div>
  </section>
  <section class="customers">${CUSTOMERS.map((name) => `<span>${name}</span>`).join('')}</section>
  <section class="features" id="features">
${each(FEATURES, ([name, words]) => `    <article class="feature"><i></i><h3>${name}</h3><p>${words}</p></article>`)}
  </section>
  <figure id="voices"><blockquote>“We stopped counting open letters, because by four o'clock there are none.”</blockquote><figcaption>Name of a customer, Company</figcaption></figure>
  <section class="band" id="start"><h2>Try it with one inbox</h2><a class="button" href="#top">Start free</a></section>
</main>
<footer>A sample page in the ${style.name} style. The brand and the customer names are placeholders.</footer>
</body>
</html>
`;
