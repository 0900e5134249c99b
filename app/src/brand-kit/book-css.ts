/**
 * The style sheet that every brand book starts from: the page, its type and the things drawn on it. The brand's own values take
 * the places of the names in capitals. Classes follow `chapters/`.
 */
export const BOOK_CSS = `@page{size:297mm 210mm;margin:0}
:root{
  --prim:__PRIM__;--acc:__ACC__;--dark:__DARK__;--light:__LIGHT__;
  --prim-on-white:__PRIMTEXT__;--prim-text:var(--prim-on-white);--on-prim:__ONPRIM__;--acc-text:__ACCTEXT__;
  --mute:color-mix(in srgb,var(--dark) 72%,#fff);--line:color-mix(in srgb,var(--dark) 16%,#fff);
  --disp:'__DISP__';--body:'__BODY__';--mono:'__MONO__';
  --edge:rgb(0 0 0/9%);--tall:148mm;--corner:2.5mm;
}
*{box-sizing:border-box}
html{-webkit-print-color-adjust:exact;print-color-adjust:exact;font-synthesis:none}
body{margin:0;font:10.5pt/1.5 var(--body),sans-serif;color:var(--dark);background:#fff}
h1,h2,h3,h4,p,ul,ol,figure{margin:0;padding:0}
ul,ol{list-style:none}
img{display:block;max-width:100%}
img.white,div.white{filter:brightness(0) invert(1)}
img.black,div.black{filter:brightness(0)}
[dir=rtl] :is(p,h1,h2,h3,h4,li,span,b,small,figcaption){unicode-bidi:plaintext}
[dir=rtl] .page:not(.cover){text-align:right}
[dir=rtl] .cover-text h1{line-height:1.45}
/* Arabic display faces have hardly a gap between words, and reach far above and below the line. */
[dir=rtl] .page :is(h1,h2,h4,.display,.big,.halves li,.contents li,.swatch b,.row:nth-child(-n+3) p){letter-spacing:0;word-spacing:.2em}
[dir=rtl] .page :is(h4,.display,.big,.halves li){line-height:1.5}
/* Covers are composed for one side; only their lines run the other way. */
[dir=rtl] .cover{direction:ltr;text-align:left}

.page{position:relative;display:flex;flex-direction:column;width:297mm;height:210mm;padding:15mm 18mm 16mm;overflow:hidden;break-after:page;background:#fff}
.page:last-child{break-after:auto}
.ph h2{margin-bottom:6mm;font:800 30pt/1.08 var(--disp),sans-serif;letter-spacing:-.5pt;text-wrap:balance}
.kicker{margin-bottom:2mm;font-size:9pt;font-weight:600;line-height:1.4;letter-spacing:.8pt;color:var(--prim-text)}
.pb{flex:1;min-height:0}
.foot{position:absolute;left:18mm;right:18mm;bottom:7mm;display:flex;justify-content:space-between;font-size:7.5pt;color:var(--mute)}
.display{font-family:var(--disp),sans-serif;font-weight:800;line-height:1.1}
.data{font-family:var(--mono),monospace}
.lead{font-size:13pt;line-height:1.45}
.big{font:600 23pt/1.22 var(--disp),sans-serif;letter-spacing:-.2pt;text-wrap:pretty}
.label{margin:6mm 0 2mm;font:700 10pt/1.4 var(--body),sans-serif;color:var(--prim-text)}
.column>.label:first-child,.advice .label,.halves .label{margin-top:0}
.note{margin-top:3mm;font-size:9pt;color:var(--mute)}
small{font-size:8pt}
li{padding:.6mm 0}
.ticks li,.crosses li{position:relative;padding-inline-start:6mm}
.ticks li::before,.crosses li::before{position:absolute;inset-inline-start:0;content:'✓';font-weight:700;color:var(--prim-text)}
.crosses li::before{content:'✕';color:var(--mute)}

.cover{padding:0;color:inherit}
.cover .pattern{position:absolute;inset:0;opacity:.08}
.pattern{position:absolute;inset:0;background:url('__SYM__') 0 0/22mm 22mm;opacity:.08}
.cover .kicker{margin-bottom:4mm;font-size:10pt;color:inherit}
.cover h1,.cover h2{font-family:var(--disp),sans-serif;font-weight:800;line-height:1.02;letter-spacing:-1.2pt;text-wrap:balance}
.cover h2{font-size:34pt}
.cover .lead{margin-top:5mm;font-size:17pt;line-height:1.3;text-wrap:pretty}
.cover-logo{position:absolute;left:18mm;top:18mm}
.cover-logo img{height:20mm}
.cover-text{position:absolute;left:18mm;right:40mm;bottom:26mm}
.cover .foot{color:inherit}
.back .cover-text img{width:34mm;margin-bottom:8mm}

.split{display:grid;grid-template-columns:1fr 1fr;gap:12mm;height:var(--tall)}
.wide-left{grid-template-columns:1.3fr 1fr}
.wide-right{grid-template-columns:1fr 1.25fr}
.column{display:flex;flex-direction:column;min-width:0;min-height:0}
.photo,.plate{background:var(--line) center/cover no-repeat}
.photo{border-radius:var(--corner)}
.column>.photo,.stage{flex:1;min-height:0}
.stage{position:relative;display:flex;align-items:center;justify-content:center;border-radius:var(--corner)}
.stage>img{width:62%;max-height:62%;object-fit:contain}
.contents{align-self:start}
.contents li{display:flex;align-items:baseline;gap:3mm;padding:3mm 0;font:700 18pt/1.2 var(--disp),sans-serif}
.contents i{flex:1;border-bottom:.3mm solid var(--line)}
.contents b{font:500 11pt var(--mono),monospace}

.cards{display:grid;grid-template-columns:1fr 1fr;gap:4mm;margin-top:auto;padding-top:5mm}
.card{padding:3.5mm 4mm;border:.3mm solid var(--line);border-radius:var(--corner);font-size:9.5pt;line-height:1.4}
.card h4{margin:.6mm 0;font:700 12.5pt/1.25 var(--disp),sans-serif}
.card .number{font:600 8pt var(--mono),monospace;color:var(--prim-text)}

.lockups{display:grid;gap:3mm}
.lockup{display:flex;align-items:center;gap:5mm;height:32mm;padding:0 6mm;border:.3mm solid var(--line);border-radius:var(--corner)}
.lockup img{height:13mm;max-width:34mm;object-fit:contain}
.clear{position:relative;width:66%;padding:14mm;border:.3mm dashed var(--mute)}
.clear::after{position:absolute;inset:14mm;border:.3mm solid var(--prim);content:''}
.clear img{width:100%;max-height:70mm;object-fit:contain}
.clear i{position:absolute;display:flex;align-items:center;justify-content:center;width:14mm;height:14mm;font:600 9pt var(--mono),monospace;font-style:normal;color:var(--mute)}
.clear .top{top:0;left:calc(50% - 7mm)}
.clear .bottom{bottom:0;left:calc(50% - 7mm)}
.clear .left{left:0;top:calc(50% - 7mm)}
.clear .right{right:0;top:calc(50% - 7mm)}
.sizes{display:grid;gap:5mm;margin-top:5mm}
.sizes img{object-fit:contain;object-position:left}
.sizes span:last-child{display:flex;align-items:center;gap:4mm}

.tiles{display:grid;grid-template-columns:repeat(3,1fr);gap:5mm 6mm}
.tile{position:relative;display:flex;align-items:center;justify-content:center;height:calc((var(--tall) - 21mm)/2);overflow:hidden;border-radius:var(--corner);box-shadow:inset 0 0 0 .3mm var(--edge)}
.tile img{max-width:64%;height:36%;object-fit:contain}
.held{position:absolute;inset:0;display:flex;align-items:center;justify-content:center}
.tall{grid-template-columns:none;grid-auto-columns:1fr;grid-auto-flow:column}
.tiles:has(>:nth-child(4):last-child){grid-template-columns:1fr 1fr}
.tall .tile{height:calc(var(--tall) - 26mm)}
figcaption{margin-top:2mm;font-size:9pt;line-height:1.4;color:var(--mute)}
.wrong{position:absolute;right:3mm;top:3mm;display:flex;align-items:center;justify-content:center;width:6.5mm;height:6.5mm;border-radius:50%;background:#b3261e;color:#fff;font-size:8pt;line-height:1}
.gradient{padding:8mm;font-size:13pt;text-align:center}
.components{flex-direction:column;gap:7mm}
.pill{display:inline-block;padding:2.2mm 6mm;border-radius:999px;font-size:9pt;font-weight:700;line-height:1.2;white-space:nowrap}
.outlined{border:.4mm solid var(--acc-text);color:var(--acc-text)}

.swatches{display:flex;gap:4mm;height:68mm}
.swatch{display:flex;flex:1;flex-direction:column;min-width:0;padding:4mm;border-radius:var(--corner);box-shadow:inset 0 0 0 .3mm var(--edge);font-size:8pt;line-height:1.45}
.swatch.large{flex:1.9}
.swatch b{font:700 11pt/1.2 var(--disp),sans-serif}
.swatch.large b{font-size:18pt}
.swatch .data{margin-top:auto;font-size:7.5pt}
.swatch p{margin-top:1.5mm}
.neutral{height:42mm;margin-top:4mm}
.ratio{display:flex;height:13mm;overflow:hidden;border-radius:var(--corner);box-shadow:0 0 0 .3mm var(--line)}
.ratio span{display:flex;align-items:center;min-width:0;padding:0 3mm;font-size:8pt;font-weight:600;line-height:1.2}
.matrix{width:100%;height:calc(var(--tall) - 24mm);margin-top:4mm;border-collapse:collapse;font-size:10pt}
.matrix th,.matrix td{padding:0 3mm;border-bottom:.3mm solid var(--line);text-align:start;font-weight:500}
.matrix tr:first-child th{height:9mm;font:500 8pt var(--mono),monospace;color:var(--mute)}
.matrix small{margin-inline-start:2mm;font-family:var(--mono),monospace;color:var(--mute)}
.matrix b{margin-inline-start:2mm}
.matrix .sample{display:inline-flex;align-items:center;justify-content:center;width:17mm;height:9.5mm;margin-inline-end:3mm;border-radius:1mm;box-shadow:inset 0 0 0 .3mm var(--edge);font:700 12pt/1 var(--disp),sans-serif}
.good{color:#1d6b3a}.middling{color:#7a5200}.bad{color:#a32219}.same{color:var(--mute)}
.dot{display:inline-block;width:4mm;height:4mm;margin-inline-end:2.5mm;border-radius:50%;vertical-align:-.8mm;box-shadow:inset 0 0 0 .3mm var(--edge)}

.aa{font-family:var(--disp),sans-serif;font-weight:800;line-height:.9;color:var(--prim-text)}
.alphabet{margin-top:5mm;font:500 13pt/1.5 var(--disp),sans-serif;overflow-wrap:anywhere}
.arabic{font-size:24pt;line-height:1.6;text-align:right}
.scale{display:flex;flex:1;flex-direction:column}
.row{display:grid;grid-template-columns:1fr auto;align-items:center;flex:1;border-top:.3mm solid var(--line)}
.row:first-child{flex:1.7}
.row span,.row small{font-size:8pt;color:var(--mute)}
.row small{text-align:end}
.row p{grid-area:2/1/auto/span 2;align-self:start;white-space:nowrap}

.board{display:grid;flex:1;gap:4mm;grid-template-columns:repeat(6,1fr);min-height:0}
.board .photo{grid-column:span 2}
.count-5 .photo:first-child{grid-column:span 4}
.count-3 .photo,.count-4 .photo{grid-column:span 3}
.count-1 .photo,.count-2 .photo,.count-3 .photo:first-child{grid-column:span 6}
.advice,.halves{display:grid;grid-template-columns:1fr 1fr;gap:8mm}
.wide-left .advice{grid-template-columns:1fr}

.desk{display:grid;grid-template-columns:1fr 1fr;gap:18mm;height:var(--tall);padding:3mm 10mm;background:color-mix(in srgb,var(--light) 88%,var(--dark));border-radius:var(--corner)}
.cards-printed{display:flex;flex-direction:column;align-items:center;justify-content:center;gap:4mm}
.cards-printed .note{margin:0}
.business-card{display:flex;align-items:center;justify-content:center;width:85mm;height:55mm;box-shadow:0 .6mm 2mm rgb(0 0 0/14%)}
.business-card img{height:22mm;max-width:60mm;object-fit:contain}
.business-card.back{align-items:stretch;justify-content:space-between;flex-direction:column;padding:6mm;background:#fff;color:#222;font-size:8pt;line-height:1.45}
.business-card.back img{height:9mm;align-self:start}
.business-card.back b{display:block;font-size:12pt}
.role{display:block;margin-bottom:1.5mm;color:var(--prim-text)}
.letterhead{display:flex;flex-direction:column;align-self:center;justify-self:center;width:88mm;height:124mm;padding:9mm;background:#fff;color:#222;box-shadow:0 .6mm 2mm rgb(0 0 0/14%)}
.letterhead header{display:flex;align-items:center;justify-content:space-between;gap:4mm;font-size:9pt;text-align:end}
.letterhead header img{max-width:40mm;object-fit:contain}
.lines{display:grid;gap:4mm;margin-top:20mm}
.lines i{height:1.1mm;background:#dcdcda}
.letterhead footer{margin-top:auto;padding-top:2.5mm;border-top:.5mm solid var(--prim);font-size:6.5pt}

.screens>figure{min-width:0}
.screens{display:grid;grid-template-columns:80fr 66fr 99fr;align-items:end;gap:8mm}
.post{position:relative;aspect-ratio:1;overflow:hidden;border-radius:var(--corner);box-shadow:0 0 0 .3mm var(--edge);color:#fff}
.post .photo{height:60%;border-radius:0}
.post .words{position:absolute;left:5mm;right:5mm;bottom:5mm;padding-inline-end:13mm}
.post .words b{display:block}
.post .words span{font-size:7.5pt;color:var(--acc-text)}
.drawn .held{bottom:36%}
.drawn .held img{height:24mm;max-width:70%;object-fit:contain}
.drawn .words span{color:inherit}
.post>img{position:absolute;inset-inline-end:5mm;bottom:5mm;max-width:15mm;object-fit:contain}
.story{display:flex;flex-direction:column;justify-content:space-between;aspect-ratio:9/16;padding:7mm 6mm;border-radius:var(--corner)}
.story img{height:22mm;align-self:start;object-fit:contain;object-position:left}
.web{min-width:0;overflow:hidden;border:.3mm solid var(--line);border-radius:var(--corner);color:#fff}
.bar{display:flex;align-items:center;gap:1.4mm;height:7mm;padding:0 3mm;background:#eceae6;color:#55524c;font-size:6.5pt}
.bar i{width:2mm;height:2mm;border-radius:50%;background:#bdbab3}
.bar span{margin:0 auto}
.web nav{display:flex;align-items:center;gap:2.5mm;height:13mm;padding:0 4mm;overflow:hidden;font-size:6.5pt;white-space:nowrap}
.web nav img{max-width:16mm;object-fit:contain}
.web nav b{overflow:hidden;text-overflow:ellipsis}
.web nav .pill{flex:none}
/* Links that find no room are left out whole. */
.links{display:flex;flex:1;flex-wrap:wrap;gap:4mm 2.5mm;justify-content:flex-end;height:1.5em;overflow:hidden}
.web .pill{padding:1.2mm 3mm;font-size:6.5pt}
.hero{display:flex;flex-direction:column;align-items:flex-start;justify-content:flex-end;gap:5mm;height:97mm;padding:7mm}

.halves{margin-bottom:7mm}
.halves li{font:600 15pt/1.35 var(--disp),sans-serif}
.sample-pairs{display:grid;gap:2.5mm}
.sample-pair{display:grid;grid-template-columns:1fr 1fr;gap:4mm}
.sample-pair p{padding:3.5mm 5mm;font-size:11.5pt;line-height:1.4;border-radius:var(--corner);background:color-mix(in srgb,var(--dark) 6%,transparent);color:var(--mute)}
.sample-pair .good{border-inline-start:1mm solid var(--prim);color:#222}
.words-page{display:flex;flex-direction:column;height:var(--tall)}
.tagline{display:flex;flex:1;flex-direction:column;justify-content:space-between;margin-top:6mm;padding:6mm 8mm;border-radius:var(--corner)}
.tagline b{display:block;margin-top:1mm}
:is(.advice,.halves)>div:not(:has(li)),.label:has(+.sample-pairs:empty),.tagline:has(b:empty){display:none}
`;
