/** A page in a product style for a made-up business: what the style's pictures are taken of. */
import { fontRequest, webFonts } from './fonts';
import type { StyleSource } from './source';
import { tokensCss } from './tokens';

const isDisplay = /display|headline|hero|title/;

/** One class for each type role, so that a study needs only its own rules. */
const roles = ({ type }: StyleSource) =>
  type
    .map(({ name }) => {
      const part = (property: string) => `var(--type-${name}-${property})`;
      const family = isDisplay.test(name) ? 'display' : 'body';
      return `.${name} { font: ${part('weight')} ${part('size')}/${part('line-height')} var(--font-${family}); letter-spacing: ${part('tracking')}; }`;
    })
    .join('\n');

const BASE = `
*, *::before, *::after { box-sizing: border-box; margin: 0; }
body { background: var(--bg); color: var(--fg); font: 400 16px/1.5 var(--font-body); -webkit-font-smoothing: antialiased; }
a { color: inherit; text-decoration: none; }
ul { padding: 0; list-style: none; }
svg { display: block; }
h1, h2, h3 { text-wrap: balance; }
.w { width: 1200px; margin-inline: auto; }
.row { display: flex; align-items: center; }
.m { color: var(--muted); }
`;

export const studyPage = (style: StyleSource, body: string) => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${style.name}</title>
<link rel="stylesheet" href="${fontRequest(webFonts(style), '300;400;500;600;700', 'block')}">
<style>${tokensCss(style)}${BASE}${roles(style)}</style>
</head>
<body>
${body}
</body>
</html>
`;
