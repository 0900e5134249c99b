/** Turns the shared pages into the visual language of each design family. It follows the book's own style sheet, whose rules it outdoes. */

const SHARED = `
.ph h2{margin-bottom:5mm}
.cover>*{position:absolute}
.cover h1{font-size:64pt}
.plate{position:relative;display:flex;align-items:center;justify-content:center;background-position:center;background-size:cover}
.plate>img{width:34%;max-height:60%;object-fit:contain;opacity:.9}
.plate small{position:absolute;left:2mm;bottom:2mm;padding:.6mm 1.6mm;background:#fff;font:7pt/1.3 '__MONO__',monospace;color:#161616}
.plates{display:grid;gap:4mm;height:120mm}
.advice{gap:8mm;margin-top:5mm}
.advice li{padding-block:.2mm;font-size:9pt;line-height:1.4}
.advice .label{margin-bottom:1mm}
.spread{display:grid;grid-template-columns:1.3fr 1fr;gap:8mm;height:140mm}
.spread.photography{grid-template-columns:1.2fr 1fr}
.spread>div:last-child{display:flex;flex-direction:column;justify-content:space-between}
.under{margin-top:6mm}
.pattern.soft{opacity:1;mix-blend-mode:soft-light;background-size:20mm 20mm}`;

/**
 * Mock-ups are centred in the page height that a family gives as --tall: in heritage (138mm -
 * 130mm)/2 leaves 4mm above. max() keeps the margin from turning negative, as for .wear in
 * geometric, where (140mm - 142mm)/2 becomes 0. Keep .signs and .wear after .mocks, for they weigh
 * the same and win by order alone. `.mocks .bag` needs both classes to outdo the centring in the
 * :is() list, which also gives the position:relative that handles and peaks hang on. Wheels reach
 * 9mm below a van, so its caption starts at 12mm, leaving the usual 3mm.
 */
const MOCK_UPS = `
.mocks{display:flex;align-items:flex-end;justify-content:space-around;gap:8mm;height:120mm;margin-top:max(0mm,calc((var(--tall) - 130mm)/2))}
.mocks figcaption{margin-top:3mm;font-size:8.5pt;text-align:center;color:var(--mute)}
.mocks :is(.cup,.tag,.box,.bag,.blade,.shirt,.cap){position:relative;display:flex;align-items:center;justify-content:center;margin:0 auto}
.mocks img{object-fit:contain}
.cup{width:52mm;height:74mm;clip-path:polygon(0 0,100% 0,86% 100%,14% 100%)}
.tag{width:46mm;height:72mm;border-radius:12mm 12mm 2mm 2mm}
.tag::before{position:absolute;top:6mm;width:6mm;height:6mm;border-radius:50%;background:#fff;box-shadow:inset 0 0 0 .3mm rgb(0 0 0/20%);content:''}
.tag img{width:24mm;max-height:34mm}
.cup img{width:24mm;max-height:36mm}
.box{width:70mm;height:56mm;box-shadow:0 3mm 7mm rgb(0 0 0/18%)}
.box img{width:22mm;max-height:34mm}
.mocks .bag{align-items:flex-end;width:58mm;height:82mm;padding:0 4mm 10mm;text-align:center}
.bag::before{position:absolute;left:16mm;right:16mm;top:-12mm;height:12mm;border:2mm solid #8d8982;border-bottom:0;border-radius:13mm 13mm 0 0;content:''}
.signs,.vans{display:grid;grid-template-columns:2.2fr 1fr}
.signs{align-items:stretch;height:auto;margin-top:0}
.signs>div:last-child{display:flex;flex-direction:column;justify-content:space-between}
.wear{height:132mm;margin-top:max(0mm,calc((var(--tall) - 142mm)/2))}
.mocks.vans{align-items:center;height:calc(var(--tall) - 8mm);margin-top:0}
.fascia{display:flex;align-items:center;gap:5mm;height:24mm;padding:0 8mm}
.fascia img{height:14mm;max-width:30mm}
.shopfront{display:grid;grid-template-columns:2fr 1fr 2fr;gap:3mm;height:calc(var(--tall) - 40mm);padding:3mm 3mm 0;background:#e4e4e1}
.shopfront i{background:linear-gradient(115deg,#dbe7ea 0 34%,#e9f1f2 34% 46%,#d3e1e5 46%)}
.blade{width:60mm;height:60mm;border-radius:50%}
.blade img{width:32mm;max-height:34mm}
.wayfinding{width:60mm;margin:0 auto;padding:7mm 5mm;border-left:3mm solid;box-shadow:0 0 0 .3mm var(--edge);font-size:13pt}
.phone{width:62mm;height:118mm;padding-bottom:4mm;overflow:hidden;border:2.5mm solid #141414;border-radius:8mm;background:#fff;color:#222}
.phone header{padding:8mm 5mm 5mm;font-size:11pt;font-weight:800;line-height:1.2}
.phone p{margin:2mm 3mm 0;padding:3.2mm;border-radius:2mm;background:#f1f1ef;font-size:8pt;line-height:1.3}
.mocks .double{flex:2}
.dashboard{display:grid;grid-template-columns:34mm 1fr;height:100mm;overflow:hidden;border:.3mm solid var(--line);border-radius:3mm;background:#fafaf9;color:#1b1b1b}
.dashboard aside{padding:6mm 5mm;color:#fff;font-size:8pt;line-height:2}
.dashboard aside img{max-width:24mm;margin-bottom:5mm}
.dashboard aside span{display:block;overflow:hidden;white-space:nowrap}
.work{display:flex;flex-direction:column;align-items:flex-start;gap:7mm;padding:9mm 8mm}
.figures{display:grid;grid-template-columns:repeat(3,1fr);gap:3mm;width:100%}
.figures i{height:22mm;border-radius:1.5mm}
.shirt{width:74mm;height:80mm;clip-path:polygon(32% 0,40% 5%,50% 7%,60% 5%,68% 0,100% 17%,89% 39%,79% 33%,79% 100%,21% 100%,21% 33%,11% 39%,0 17%)}
.mocks .shirt img{position:absolute;left:43mm;top:25mm;width:13mm;height:13mm}
.mocks .cap{width:56mm;height:30mm;border-radius:28mm 28mm 2mm 2mm/26mm 26mm 2mm 2mm}
.cap::after{position:absolute;left:-11mm;bottom:0;width:34mm;height:4.5mm;border-radius:6mm 0 0 2mm;background:inherit;content:''}
.cap img{width:12mm;max-height:15mm}
.badge{display:flex;flex-direction:column;align-items:center;justify-content:space-between;width:54mm;height:80mm;margin:8mm auto 0;padding:5mm;border:.3mm solid var(--line);border-radius:3mm;background:#fff}
.badge i{width:30mm;height:30mm;border-radius:2mm}
.badge b{color:var(--prim-text)}
.van{position:relative;display:flex;align-items:center;gap:5mm;height:78mm;padding:0 10mm 12mm;border:.3mm solid var(--line);border-radius:4mm 18mm 4mm 4mm;background:#fff;color:#222}
.van img{max-width:44mm}
.van span{margin-inline-start:auto;font-size:10pt}
.stripe{position:absolute;left:0;right:0;bottom:12mm;height:5mm}
.wheel{position:absolute;bottom:-9mm;left:16mm;width:20mm;height:20mm;border:5mm solid #1a1a1a;border-radius:50%;background:#b9b9b6}
.wheel+.wheel{left:auto;right:22mm}
.mocks .van+figcaption{margin-top:12mm}
.doors{display:grid;grid-template-columns:1fr 1fr;gap:1mm;max-width:70mm;height:78mm;margin:0 auto;background:#b6b6b3}
.doors i{display:flex;align-items:center;justify-content:center}
.doors img{width:18mm}`;

/**
 * :not(.cover) spares covers, and :not([style]) leaves pages with inline styles their own ground
 * and text colour. Geometric lifts its children above the circle with position:relative, so .foot
 * must be made absolute again. Swiss shrinks mock-ups by .88 and raises their --tall to 176mm,
 * about 155mm on paper, within its 156mm. Tech lightens --mute for its dark ground, then darkens
 * it again inside cards, phones and other pale objects. Heritage mirrors columns through
 * direction:rtl and sets their children back to ltr, except in a right-to-left book.
 * [style*=image] greys only plates whose inline style names an image.
 */
const FAMILIES = `
.fam-swiss:not(.cover){display:grid;grid-template-columns:48mm 1fr;gap:9mm;padding:14mm 16mm 16mm;--tall:156mm;--corner:0}
.fam-swiss .ph{padding-top:3mm;border-top:2.5pt solid var(--dark)}
.fam-swiss .ph h2{font-size:var(--rail-title)}
.fam-swiss .pb{padding-top:4mm;border-top:.6pt solid var(--dark)}
.fam-swiss :is(.phone,.dashboard){border-radius:0}
.fam-swiss .foot{left:16mm;right:16mm}
.fam-swiss .plates{grid-template:1fr 1fr/repeat(3,1fr)}
.fam-swiss .mocks{zoom:.88;--tall:176mm}
.fam-swiss .desk{gap:12mm;padding:3mm 6mm}
.fam-swiss .screens{grid-template-columns:76mm 46mm 1fr;gap:6mm}
.fam-swiss .web nav{font-size:5.6pt}
.fam-swiss .links span:nth-child(n+4){display:none}

.fam-geometric:not(.cover){padding:16mm 20mm;--tall:140mm;--corner:0}
.fam-geometric:not(.cover)::before{position:absolute;right:-46mm;top:-46mm;width:120mm;height:120mm;border-radius:50%;background:var(--acc);opacity:.22;content:''}
.fam-geometric:not(.cover)>*{position:relative}
.fam-geometric:not(.cover)>.foot{position:absolute}
.fam-geometric .ph h2{font-size:36pt;letter-spacing:-1.4pt}
.fam-geometric .ph .kicker{display:inline-block;padding:1mm 3mm;background:var(--prim);color:var(--on-prim)}
.fam-geometric .foot{left:20mm;right:20mm}
.fam-geometric .plates{grid-template-columns:repeat(3,1fr);align-items:center;padding:6mm;background:var(--prim)}
.fam-geometric .plates .plate{width:72mm;height:72mm;margin:0 auto;border-radius:50%;box-shadow:0 0 0 .5mm var(--on-prim)}
.fam-geometric .plates .plate[style*=image]{box-shadow:none;filter:grayscale(1) contrast(1.15)}

.fam-luxury:not([style]){background:var(--light)}
.fam-luxury:not(.cover){padding:18mm 30mm;--tall:132mm;--corner:0}
.fam-luxury .ph{text-align:center}
.fam-luxury .foot{left:30mm;right:30mm}
.fam-luxury .ph h2{font-size:22pt;font-weight:400;letter-spacing:.6pt}
.fam-luxury .ph .kicker{letter-spacing:4.5pt;color:var(--mute)}
.fam-luxury .split{gap:16mm}
.fam-luxury .stage{box-shadow:inset 0 0 0 .3mm var(--line)}
.fam-luxury.back h2{font-weight:400}
.fam-luxury .plates{grid-template:1fr 1fr/2fr 1fr;height:118mm}
.fam-luxury .plate:first-child{grid-row:span 2}

.fam-tech:not([style]){background:radial-gradient(circle,rgb(255 255 255/9%) .35mm,transparent .4mm) 0 0/6mm 6mm,var(--dark);color:#fff}
.fam-tech:not(.cover){--mute:#cdd5d5;--line:rgb(255 255 255/20%);--edge:var(--line);--prim-text:var(--acc-text)}
.fam-tech :is(.business-card,.letterhead,.badge,.sample-pair,.dashboard,.phone){--mute:#4b5658;--prim-text:var(--prim-on-white)}
.fam-tech .sample-pair p{background:#fff}
.fam-tech .card{background:rgb(255 255 255/4%)}
.fam-tech .matrix .good{color:#7fdba2}.fam-tech .matrix .middling{color:#f0c869}.fam-tech .matrix .bad{color:#ff9c92}
.fam-tech .ph h2{font-size:28pt}
.fam-tech .kicker{color:var(--acc-text)}
.fam-tech .plates{grid-template:1fr 1fr/1fr 1fr}
.fam-tech .plate{border:1.5mm solid #111;border-radius:3mm;box-shadow:0 0 0 .3mm rgb(255 255 255/22%)}

.fam-playful:not(.cover):nth-child(odd){background:var(--light)}
.fam-playful:not(.cover):nth-child(even){background:color-mix(in srgb,var(--acc) 22%,#fff)}
.fam-playful .ph h2{font-size:34pt}
.fam-playful .business-card{border-radius:7mm}
.fam-playful{--tall:144mm;--corner:7mm}
.fam-playful .card:nth-child(odd){transform:rotate(-1.5deg)}
.fam-playful .card:nth-child(even){transform:rotate(1.2deg)}
.fam-playful .plates{grid-template-columns:repeat(5,1fr);align-items:center;padding:0 4mm}
.fam-playful .plates .plate{height:70mm;border:2.5mm solid #fff;border-radius:6mm;box-shadow:0 1.5mm 4mm rgb(0 0 0/16%)}
.fam-playful .plates .plate:nth-child(odd){transform:rotate(-3deg)}
.fam-playful .plates .plate:nth-child(even){transform:rotate(2.5deg)}

.fam-heritage:not(.cover){padding:20mm 22mm 18mm;--tall:138mm}
.fam-heritage:not(.cover)::before{position:absolute;inset:7mm;border:.9mm solid var(--prim);outline:.3mm solid var(--prim);outline-offset:1.6mm;content:'';pointer-events:none}
.fam-heritage .foot{left:22mm;right:22mm;bottom:11mm}
.fam-heritage .ph{text-align:right}
.fam-heritage .ph h2{font-family:var(--ardisp),'__DISP__';font-size:28pt}
.fam-heritage :is(.split,.cards,.halves,.advice,.plates,.spread){direction:rtl}
:root:not([dir=rtl]) .fam-heritage :is(.split,.cards,.halves,.advice,.plates,.spread)>*{direction:ltr}
.fam-heritage .plates{grid-template-columns:repeat(3,1fr);height:112mm}
.fam-heritage .plate{border-radius:60mm 60mm 2mm 2mm/36mm 36mm 2mm 2mm}

.fam-magazine .ph{margin-bottom:5mm;border-bottom:2.2pt double var(--dark)}
.fam-magazine .ph h2{font:400 34pt/1.05 var(--serif),'__DISP__';letter-spacing:-.5pt}
.fam-magazine .plates{grid-template:2fr 1fr/1fr 1fr;height:100%}
.fam-magazine .plate:first-child{grid-column:span 2}
.fam-magazine .plate:only-child{grid-row:span 2}
.fam-magazine .card{padding:3mm 0;border:0;border-top:1pt solid var(--dark)}
.fam-magazine{--tall:140mm;--corner:0}
:root:not([dir=rtl]) .fam-magazine.t-story .big::first-letter{float:left;padding:1mm .8mm 0 0;font-size:46pt;line-height:.8;color:var(--prim-text)}

.fam-brutalist:not(.cover){padding:12mm 14mm;--tall:150mm;--corner:0}
.fam-brutalist .foot{left:14mm;right:14mm}
.fam-brutalist .ph{display:flex;align-items:baseline;justify-content:space-between;margin-bottom:5mm;padding:3mm 4mm;border:1.1mm solid #000;background:#fff}
.fam-brutalist .ph h2{margin:0;font:700 22pt/1.1 '__MONO__',monospace;letter-spacing:-.5pt;text-transform:uppercase}
.fam-brutalist .ph .kicker{margin:0;color:#000}
.fam-brutalist :is(.card,.swatch,.tile,.stage,.photo,.business-card,.web,.plate,.post,.story,.lockup){border:.8mm solid #000}
.fam-brutalist .plates{grid-template:1fr 1fr/repeat(3,1fr)}
.fam-brutalist :is(.plate[style*=image],.photo){filter:grayscale(1) contrast(1.35)}`;

/**
 * The order runs from general to particular, because between selectors of equal weight the later
 * rule wins. Most family rules also carry the family's class and win by weight: `.fam-luxury
 * .plates` sets 118mm over the 120mm that `.plates` has in the shared part. A rule moved between
 * the parts can therefore change its effect without any change to its text. The --tall that a
 * family sets on its page reaches the mock-ups by inheritance, whichever part comes first; tech
 * sets none here and takes what it inherits.
 */
export const FAMILY_CSS = [SHARED, MOCK_UPS, FAMILIES].join('\n');
