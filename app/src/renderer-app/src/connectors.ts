/** Which connected app a tool or an approval's action belongs to. */

/** The engine may spell the id's hyphens as underscores. */
export const connectorFor = <C extends { id: string }>(tool: string, connectors: readonly C[]): C | undefined =>
  connectors.find(({ id }) => tool.startsWith(`${id}_`) || tool.startsWith(`${id.replaceAll('-', '_')}_`));
