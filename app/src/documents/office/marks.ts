/** How everything that stands in a file beside its text is told to the agent: comments, changes, notes. These brackets are next to never part of a text. */
export const mark = (kind: string, text = ''): string => `⟦${kind}${text && `: ${text.replace(/\s*\n\s*/g, ' / ')}`}⟧`;

/** "comment by Jan, 2026-03-01" */
export const signed = (kind: string, who?: string | null, when?: string | null): string =>
  `${kind}${who?.trim() ? ` by ${who.trim()}` : ''}${/^[1-9]\d{3}-/.test(when ?? '') ? `, ${when!.slice(0, 10)}` : ''}`;
