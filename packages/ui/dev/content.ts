/** What the samples show. */

export const picture = (color: string, width: number, height: number) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${color}"/><g fill="none" stroke="#fff" stroke-opacity=".5" stroke-width="6">${[0.4, 0.5, 0.6, 0.7].map((y) => `<path d="M0 ${height * y}Q${width / 4} ${height * (y - 0.1)} ${width / 2} ${height * y}T${width} ${height * y}"/>`).join('')}</g></svg>`,
  )}`;

/**
 * Takes out one line and adds two, which the samples for `tides.ts` repeat by hand as `deletions:
 * 1` and `additions: 2`; change them together. The space at the start of each unchanged line
 * belongs to the diff format and must stay.
 */
export const PATCH = `diff --git a/src/tides.ts b/src/tides.ts
index 1d2e3f..4a5b6c 100644
--- a/src/tides.ts
+++ b/src/tides.ts
@@ -4,5 +4,6 @@ export function nextHighWater(now: Date) {
   const table = readTable();
-  return table.find((row) => row.at > now);
+  const next = table.find((row) => row.at > now && row.kind === 'high');
+  return next ?? null;
 }
`;

/**
 * Shown whole in a finished turn, and cut at any length by `Streaming`, so a table, link or code
 * block also appears half written. Backticks are escaped because the text itself stands in a
 * template literal. The long remark in the table and the nested list are there to test the layout.
 */
export const ANSWER = `The page is ready. It shows **today's tides** for Saint John and updates by itself; open \`site/index.html\` to see it.

## What it holds

1. The next high and low water, with the height in metres
2. A curve of the whole day, drawn from the official table
3. A note on the *highest tides in the world*, with [its source](https://example.org/fundy)

> Heights are given above chart datum, so a small negative value at low water is right.

| Place | High water | Height | Remark |
|:--|:-:|--:|---|
| Saint John | 11:42 | 8.1 m | Reversing falls pass slack water about two hours after high water; small boats should wait for it, because the current turns within minutes and leaves little room for mistakes. |
| Burntcoat Head | 12:55 | 14.6 m | Highest on record |

### How the next tide is found

\`\`\`ts
// The table is sorted, so the first later row is the next one.
export function nextHighWater(now: Date): Tide | null {
  const next = readTable().find((row) => row.at > now && row.kind === 'high');
  return next ?? null; // null after the table's last day
}
\`\`\`

- The data sits in \`/home/ana/tides/data/2026.csv\`
- Nothing is loaded from the network
  - the fonts are in the folder too
- Run \`npm start\` to look at it
`;

/**
 * The path in Latin letters inside Arabic text shows how both directions mix in one line.
 */
export const ARABIC = `## المد والجزر

الصفحة جاهزة. تعرض **مواعيد المد اليوم** وتتحدث وحدها؛ افتح \`site/index.html\` لرؤيتها.

1. موعد المد التالي وارتفاعه
2. منحنى اليوم كاملاً

> الارتفاعات محسوبة فوق مستوى الخريطة.
`;
