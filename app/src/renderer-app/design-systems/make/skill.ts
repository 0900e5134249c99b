/** The skill with which the agent finds a style by itself, when the person asks for a look without choosing one. */
import type { StyleSource } from './source';

/**
 * The dashes stand right after the opening backtick because front matter has to begin on the very
 * first line. The table gets one row for each style, in the order of the array: the id x with the
 * summary "Calm and wide." and a template becomes | `x` | Calm and wide. Has a template. |. The id
 * has to be the folder's name under styles, since the steps send the agent there with it. A
 * summary needs to stay on one line and without a vertical bar, or its row breaks.
 */
export const skillText = (styles: readonly StyleSource[]) => `---
name: design-styles
description: Complete design systems for websites, landing pages, slides and other visual pages, each with colours, type, spacing, components and voice. Use it when the person names one of these styles or asks for a page with a clear look and has no brand of their own.
when: a website, page or slides in a named style or with a clear look, without an own brand
---

# Design styles

Each folder in \`styles\` holds one design system: \`DESIGN.md\` is its guide, \`tokens.css\` its values, and some have a \`template.html\` to start a landing page from.

1. Take the style that the person named. When they named none, choose the one whose people and voice are closest to theirs, and say which in a few words.
2. Read its \`DESIGN.md\` and \`tokens.css\` whole before you write anything, and its \`template.html\` for a website or landing page.
3. Paste \`tokens.css\` as the first rules of the first \`<style>\` element and take every colour, size, radius and space from it.
4. Use the person's own name, words, figures and pictures. The styles that carry a company's name describe a way of designing: never bring in that company's name, logo, products or sentences.
5. Slides need none of this: \`presentation_create\` takes the folder's name as its \`theme\`.
6. Look at the finished page at a wide and at a phone's width, and mend what differs from the guide.

| Folder | Look |
| --- | --- |
${styles.map(({ id, summary, template }) => `| \`${id}\` | ${summary}${template ? ' Has a template.' : ''} |`).join('\n')}
`;
