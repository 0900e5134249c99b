/** Pages as the agent builds them: some with one known fault each, some that are sound though they look suspicious. */

const BASE = `*{box-sizing:border-box}body{margin:0;font:16px/1.6 system-ui,sans-serif;color:#222;background:#fff}main{max-width:70ch;margin:auto;padding:24px}
button{font:inherit;padding:10px 16px;border:1px solid #555;border-radius:8px;background:#fff;color:#222}a{color:#0b5c8a}`;

/**
 * Builds a whole document around the body. The page's own `css` follows BASE in one style element,
 * so at equal specificity its rules win, as when `h1` or `button` is styled again. A default
 * counts only for `undefined`: an empty string as `head` really leaves the viewport tag out, which
 * 'no word to phones' needs for its fault and the poster and the printed pages use for their fixed
 * sizes. All parts go in unescaped, so scripts in the body run, and they have to stand after the
 * elements they look up.
 */
export const page = (body: string, css = '', head = '<meta name="viewport" content="width=device-width, initial-scale=1">') =>
  `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Page</title>${head}<style>${BASE}${css}</style></head><body>${body}</body></html>`;

/**
 * The common filler, 95 characters long. It has no angle bracket, ampersand or quote, so it goes
 * into markup as it is. Its length carries some of the faults: two of them under a heading need
 * several lines, far more than a card of 120px can show, since border-box leaves just 94px inside
 * after 24px of padding and 2px of border. A much shorter sentence could fit and take the fault
 * away. Three of them in the dashboard's `.two` likewise make sure that a clamp at two lines has
 * something to cut.
 */
const TEXT = 'We bake with flour from three farms in the valley, slowly and by hand, every morning from four.';
/**
 * A picture that travels inside the page, so it shows without a file or a server. The encoding is
 * needed: a bare `#` of a colour would start a fragment and cut the drawing short, and a bare
 * double quote would end the `url("…")` around it. Both colours are nearly white, and two pages
 * rely on that. White text straight on #f3ead8 has a contrast of about 1.2 to 1, a fault. The
 * landing page lays 75% of a dark green over it, which gives roughly rgb(76,81,73) and about 8 to
 * 1.
 */
const PICTURE = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="800" height="500"><rect width="800" height="500" fill="#f3ead8"/><circle cx="500" cy="200" r="120" fill="#fff6df"/></svg>')}`;

/** Kinds that have to be found, at any width. */
export const FAULTY: Record<string, { html: string; finds: string[] }> = {
  'a wide table': {
    html: page(`<main><h1>Prices</h1><table style="width:640px"><tr><td>Bread</td><td>Rolls</td><td>Cake</td></tr></table></main>`),
    finds: ['sideways-scroll'],
  },
  'a card that is too low': {
    html: page(
      `<main><div class="card"><h2>Our bread</h2><p>${TEXT} ${TEXT}</p></div></main>`,
      '.card{height:120px;overflow:hidden;border:1px solid #999;padding:12px}',
    ),
    finds: ['text-cut'],
  },
  'a heading that cuts its own words': {
    html: page(
      `<main><h2 class="low">Opening hours from Monday to Saturday, and on the first Sunday</h2><p>${TEXT}</p></main>`,
      '.low{width:200px;height:36px;overflow:hidden}',
    ),
    finds: ['text-cut'],
  },
  'a label wider than its button': {
    html: page(
      `<main><a class="go" href="#more">Reserve a table for this evening</a><p id="more">${TEXT}</p></main>`,
      '.go{display:block;width:140px;white-space:nowrap;background:#1d4d3a;color:#fff;padding:8px}',
    ),
    finds: ['text-outside'],
  },
  'headings on top of each other': {
    html: page(
      `<main style="position:relative;height:300px"><h1 style="position:absolute;top:20px">Opening hours</h1><h2 style="position:absolute;top:30px">Monday to Friday</h2></main>`,
    ),
    finds: ['overlap'],
  },
  'a picture and a background that are not there': {
    html: page(
      `<main><img src="img/bread.jpg" alt="Bread" width="300" height="200"><div style="height:200px;background:url(img/oven.png)"></div><p>${TEXT}</p></main>`,
    ),
    finds: ['image-broken'],
  },
  'an entrance that never comes': {
    html: page(
      `<main><h1>Bakery</h1><section class="reveal"><h2>Our story</h2><p>${TEXT}</p></section></main><script>document.querySelectorAll('.reveall').forEach((e) => e.classList.add('in'))</script>`,
      '.reveal{opacity:0;transform:translateY(20px);transition:.5s}.reveal.in{opacity:1;transform:none}',
    ),
    finds: ['hidden-content'],
  },
  'pale grey on white': {
    html: page(`<main><h1>Bakery</h1><p style="color:#b5b5b5">${TEXT}</p></main>`),
    finds: ['vqa-contrast'],
  },
  'white on a bright picture': {
    html: page(`<header><h1>Fresh every morning</h1><p>${TEXT}</p></header>`, `header{background:url("${PICTURE}") center/cover;color:#fff;padding:80px 24px}`),
    finds: ['vqa-contrast'],
  },
  'a button without a purpose': {
    html: page(
      `<main><h1>Order</h1><button id="a">Add to basket</button> <button id="b">Pay</button><p id="out"></p></main><script>a.onclick = () => { out.textContent += ' one more' }</script>`,
    ),
    finds: ['control-dead'],
  },
  'a button that fails': {
    html: page(`<main><h1>Order</h1><button onclick="basket.add(1)">Add to basket</button></main>`),
    finds: ['control-error'],
  },
  'a dark theme that forgot a text': {
    html: page(
      `<main><h1>Bakery</h1><p class="note">${TEXT}</p></main>`,
      '.note{color:#444}@media (prefers-color-scheme:dark){body{background:#161616;color:#eee}}',
    ),
    finds: ['dark-vqa-contrast'],
  },
  'an error while loading': {
    html: page(`<main><h1>Bakery</h1><p>${TEXT}</p></main><script>document.getElementById('menu').append('x')</script>`),
    finds: ['console'],
  },
  'no word to phones': { html: page(`<main><h1>Bakery</h1><p>${TEXT}</p></main>`, '', ''), finds: ['viewport'] },
  'links to nowhere': {
    html: page(
      `<nav><a href="#hours">Hours</a> <a href="#contct">Contact</a> <a href="menu.html">Menu</a></nav><main><h2 id="hours">Hours</h2><p>${TEXT}</p><h2 id="contact">Contact</h2></main>`,
    ),
    finds: ['link-dead', 'link-file'],
  },
  'content that only movement brings': {
    html: page(
      `<main><h1>Bakery</h1><section><h2>Our story</h2><p>${TEXT}</p></section></main>`,
      'section{opacity:0}@media (prefers-reduced-motion:no-preference){section{animation:in .6s .2s forwards}}@keyframes in{to{opacity:1}}',
    ),
    finds: ['reduced-motion'],
  },
};

/**
 * Pages without a list of kinds, since nothing is to be reported for them. Many mirror a fault
 * above in a form that is meant: `.reveal` starts at opacity 0, but here an observer adds `in`;
 * the table of 6 by 9 cells, "0 units" to "53 units", is wide but scrolls in its own box; quotes
 * share one grid cell, but one shows at a time. Some controls rightly do nothing at first: Back at
 * slide 0, the active filter, Clear done on an empty list. Changing such a detail may turn a sound
 * page into a faulty one.
 */
export const SOUND: Record<string, string> = {
  'a landing page': page(
    `<header><nav><strong>Crumb</strong><a href="#bread">Bread</a><a href="#visit">Visit</a></nav><div class="hero"><h1>Bread that takes its time</h1><p>${TEXT}</p><a class="cta" href="#visit">Plan a visit</a></div></header>
    <main><section id="bread" class="reveal"><h2>Bread</h2><div class="cards"><article><span class="badge">New</span><h3>Rye</h3><p>${TEXT}</p><span class="more">Read more about it</span></article><article><h3>Spelt</h3><p>${TEXT}</p></article></div></section>
    <section id="visit" class="reveal"><h2>Visit</h2><p>${TEXT}</p></section></main><footer>© Crumb, 12 Mill Lane</footer>
    <script>const io = new IntersectionObserver((entries) => entries.forEach((e) => e.isIntersecting && e.target.classList.add('in')), { threshold: .1 }); document.querySelectorAll('.reveal').forEach((e) => io.observe(e))</script>`,
    `header{background:linear-gradient(rgba(20,30,25,.75),rgba(20,30,25,.75)),url("${PICTURE}") center/cover;color:#fff;min-height:100vh}nav{position:sticky;top:0;display:flex;gap:16px;padding:16px;background:rgba(0,0,0,.35);backdrop-filter:blur(8px)}nav a{color:#fff}
    .hero{padding:18vh 24px;max-width:800px}h1{font-size:clamp(36px,8vw,84px);line-height:.95;letter-spacing:-.03em;margin:0}.cta{display:inline-block;background:#f4c95d;color:#222;padding:12px 20px;border-radius:99px}
    .cards{display:grid;grid-template-columns:repeat(auto-fit,minmax(220px,1fr));gap:20px}article{position:relative;border:1px solid #ccc;border-radius:12px;padding:20px}.badge{position:absolute;top:-12px;right:12px;background:#1d4d3a;color:#fff;padding:0 10px;border-radius:99px}
    .more{opacity:0;transition:opacity .2s}article:hover .more{opacity:1}.reveal{opacity:0;transform:translateY(30px);transition:.6s}.reveal.in{opacity:1;transform:none}footer{background:#16261f;color:#e8efe9;padding:24px}`,
  ),
  'a dashboard': page(
    `<aside><b>Ledger</b><button aria-current="page">Overview</button></aside><main><h1>Overview</h1><div class="scroll"><table>${Array.from({ length: 6 }, (_, row) => `<tr>${Array.from({ length: 9 }, (_c, column) => `<td>${row * 9 + column} units</td>`).join('')}</tr>`).join('')}</table></div>
    <svg viewBox="0 0 300 100" role="img" aria-label="Sales"><rect x="10" y="40" width="40" height="60" fill="#2b6b5c"/><text x="14" y="35" font-size="10">March</text><rect x="60" y="20" width="40" height="80" fill="#2b6b5c"/><text x="64" y="15" font-size="10">April</text></svg>
    <p class="one">A note that is far too long for its line and therefore ends in three dots, as its author wanted it to</p><p class="two">${TEXT} ${TEXT} ${TEXT}</p></main>`,
    '.scroll{overflow-x:auto}td{white-space:nowrap;padding:8px 16px;border-bottom:1px solid #ddd}aside{background:#12332b;color:#fff;padding:16px}.one{white-space:nowrap;overflow:hidden;text-overflow:ellipsis}.two{display:-webkit-box;-webkit-line-clamp:2;-webkit-box-orient:vertical;overflow:hidden}svg{max-width:100%}',
  ),
  'a to-do list': page(
    `<main><h1>To do</h1><form><label>Task <input id="task"></label> <button>Add</button></form><div><button class="filter active" data-f="all">All</button> <button class="filter" data-f="done">Done</button></div><ul></ul><button id="clear">Clear done</button></main>
    <script>let items = [], filter = 'all'; const list = document.querySelector('ul');
    const draw = () => { list.replaceChildren(...items.filter((i) => filter === 'all' || i.done).map((i) => { const li = document.createElement('li'); li.textContent = i.text; li.onclick = () => { i.done = !i.done; draw() }; return li })) };
    document.forms[0].onsubmit = (e) => { e.preventDefault(); if (!task.value.trim()) return; items.push({ text: task.value, done: true }); task.value = ''; draw() };
    document.querySelectorAll('.filter').forEach((b) => b.onclick = () => { if (b.classList.contains('active')) return; document.querySelector('.filter.active').classList.remove('active'); b.classList.add('active'); filter = b.dataset.f; draw() });
    document.getElementById('clear').onclick = () => { if (!items.some((i) => i.done)) return; items = items.filter((i) => !i.done); draw() }</script>`,
  ),
  'a slider and quotes that take turns': page(
    `<main><h1>Guests say</h1><div class="view"><div class="row"><div><h3>Anna</h3><p>${TEXT}</p></div><div><h3>Ben</h3><p>${TEXT}</p></div><div><h3>Cleo</h3><p>${TEXT}</p></div></div></div><button id="prev">Back</button> <button id="next">Next</button>
    <div class="stack"><blockquote class="on">The best rye bread in the whole valley.</blockquote><blockquote>Worth getting up for at five in the morning.</blockquote></div></main>
    <script>let at = 0; const go = (to) => { if (to < 0 || to > 2) return; at = to; document.querySelector('.row').style.transform = 'translateX(' + -100 * at + '%)' }; prev.onclick = () => go(at - 1); next.onclick = () => go(at + 1)</script>`,
    '.view{overflow:hidden}.row{display:flex;transform:translateX(0);transition:.3s}.row>div{flex:0 0 100%;padding:12px}.stack{display:grid}.stack blockquote{grid-area:1/1;opacity:0;transition:.4s;margin:20px 0}.stack .on{opacity:1}',
  ),
  'tabs, a menu, a dialog and an accordion': page(
    `<nav><button id="open" aria-expanded="false">Menu</button><div class="menu"><a href="#one">The first thing on the list</a><a href="#two">The second thing on the list</a></div></nav>
    <main><div role="tablist"><button role="tab" aria-selected="true" data-t="one">One</button><button role="tab" aria-selected="false" data-t="two">Two</button></div><section id="one"><p>${TEXT}</p></section><section id="two" hidden><p>${TEXT}</p></section>
    <details><summary>Do you deliver?</summary><p>${TEXT}</p></details><button id="ask">Write to us</button><dialog><p>${TEXT}</p><button id="shut">Close</button></dialog><div class="modal"><div><p>${TEXT}</p></div></div><a class="skip" href="#one">Skip to the content</a><span class="sr">Only for screen readers, as everybody else sees it</span></main>
    <script>open.onclick; document.getElementById('open').onclick = (e) => { const on = document.querySelector('.menu').classList.toggle('on'); e.target.setAttribute('aria-expanded', on) };
    document.querySelectorAll('[role=tab]').forEach((tab) => tab.onclick = () => document.querySelectorAll('[role=tab]').forEach((t) => { t.setAttribute('aria-selected', t === tab); document.getElementById(t.dataset.t).hidden = t !== tab }));
    ask.onclick = () => document.querySelector('dialog').showModal(); shut.onclick = () => document.querySelector('dialog').close()</script>`,
    'nav{position:relative;padding:12px}.menu{position:absolute;top:60px;background:#fff;border:1px solid #999;padding:12px;opacity:0;visibility:hidden;transition:.2s;z-index:5;display:grid}.menu.on{opacity:1;visibility:visible}.modal{position:fixed;inset:0;background:rgba(0,0,0,.5);opacity:0;pointer-events:none}.skip{position:absolute;left:-9999px}.skip:focus{left:0}.sr{position:absolute;width:1px;height:1px;overflow:hidden;clip:rect(0,0,0,0)}',
  ),
  'a sign with a tip': page(
    `<main><h1>Prices</h1><p>Bread, four euros <button class="tip">Why?<span>The flour is from here.</span></button></p><p class="ticker">${TEXT}</p></main>`,
    '.tip{position:relative}.tip span{position:absolute;bottom:120%;left:0;white-space:nowrap;background:#222;color:#fff;padding:4px 8px;opacity:0}.tip:hover span,.tip:focus span{opacity:1}.ticker{overflow:hidden;text-overflow:ellipsis;white-space:nowrap}',
  ),
  'a poster': page(
    `<div class="poster"><p class="big" aria-hidden="true">24</p><h1>Summer fair</h1><p>${TEXT}</p></div>`,
    '.poster{position:relative;width:1080px;height:1350px;background:#16392f;color:#f7ecd4;padding:90px;overflow:hidden}.poster h1{font-size:150px;line-height:.9}.poster p{font-size:34px}.poster .big{position:absolute;right:-60px;bottom:-160px;font-size:620px;opacity:.12;line-height:1;margin:0}',
    '',
  ),
  'a document of printed pages': page(
    `<section class="page"><h1>Report</h1><p>${TEXT}</p></section><section class="page"><h2>Figures</h2><p>${TEXT}</p></section>`,
    '@page{size:A4;margin:0}.page{width:210mm;height:297mm;padding:20mm;background:#fff}',
    '',
  ),
  'an Arabic page': page(
    `<main dir="rtl" lang="ar"><h1>مخبز الوادي</h1><p>نخبز كل صباح منذ الساعة 4 بدقيق من ثلاث مزارع في الوادي، ببطء وباليد.</p><button onclick="this.nextElementSibling.hidden=false">المزيد</button><p hidden>نرحب بكم كل يوم.</p></main>`,
  ),
  'both themes and a switch': page(
    `<main><h1>Settings</h1><p class="soft">${TEXT}</p><label>Name <input value="Ida"></label><button id="theme">Change theme</button></main><script>theme.onclick = () => document.documentElement.classList.toggle('dark')</script>`,
    ':root{--bg:#fff;--fg:#222;--soft:#555;--line:#777}.dark{--bg:#151515;--fg:#eee;--soft:#b5b5b5;--line:#888}@media(prefers-color-scheme:dark){:root{--bg:#151515;--fg:#eee;--soft:#b5b5b5;--line:#888}}body{background:var(--bg);color:var(--fg)}.soft{color:var(--soft)}input,button{background:var(--bg);color:var(--fg);border:1px solid var(--line)}',
  ),
  'a calculator': page(
    `<main><input id="screen" readonly value="0" aria-label="Result"><div class="keys">${[...'789+456-123*0C='].map((key) => `<button>${key}</button>`).join('')}</div><canvas width="300" height="80"></canvas><button id="draw">Draw</button></main>
    <script>let sum = ''; document.querySelectorAll('.keys button').forEach((b) => b.onclick = () => { const k = b.textContent; if (k === 'C') sum = ''; else if (k === '=') { try { sum = String(Function('return ' + (sum || 0))()) } catch { sum = '' } } else sum += k; screen.value; document.getElementById('screen').value = sum || '0' });
    document.getElementById('draw').onclick = () => { const c = document.querySelector('canvas').getContext('2d'); c.fillStyle = '#2b6b5c'; c.fillRect(Math.random() * 200, 10, 60, 60) }</script>`,
    '.keys{display:grid;grid-template-columns:repeat(4,1fr);gap:8px;max-width:320px}#screen{font:inherit;width:100%;max-width:320px}',
  ),
  'an article': page(
    `<main><h1>On slow bread, and why the long way round to a good loaf is the short one</h1><p class="drop">${TEXT} ${TEXT}<sup><a href="#n1">1</a></sup></p><pre><code>const loaf = flour.add(water).add(salt).rest({ hours: 18 }).bake({ degrees: 240, minutes: 45 });</code></pre><p>H<sub>2</sub>O, <mark>marked</mark> and <code>short code</code>.</p><p id="n1"><small>1. ${TEXT}</small></p></main>`,
    'h1{font:700 44px/.98 Georgia,serif}.drop::first-letter{float:left;font-size:64px;line-height:.8;padding-right:8px}pre{overflow:auto;background:#1e2426;color:#e8efe9;padding:16px}code{overflow-wrap:anywhere}pre code{overflow-wrap:normal}',
  ),
  'a ticker and words of gradient': page(
    `<div class="ticker"><div>${'Fresh bread from four in the morning · '.repeat(8)}</div></div><main><h1 class="shine">Crumb &amp; Co</h1><p>${TEXT}</p><div class="stat"><span>98%</span></div><a href="#" onclick="event.preventDefault();scrollTo(0,0)">Back to top</a></main>`,
    '.ticker{overflow:hidden;white-space:nowrap;background:#16261f;color:#fff}.ticker div{display:inline-block;animation:run 20s linear infinite}@keyframes run{to{transform:translateX(-50%)}}.shine{background:linear-gradient(90deg,#0b5c8a,#6a2b8a);background-clip:text;-webkit-background-clip:text;color:transparent;font-size:60px}.stat{width:120px;height:120px;border-radius:50%;display:grid;place-items:center;background:conic-gradient(#1d4d3a 98%,#ddd 0)}.stat span{background:#fff;border-radius:50%;width:90px;height:90px;display:grid;place-items:center}main{min-height:1600px}',
  ),
};
