/** Which versions of the npm-distributed tools the application should use. `tool-versions.json` in the data folder moves them. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Handler } from './http';

export const toolVersionRoutes = (data: string): Record<string, Handler> => ({
  async 'GET /downloads/tool-versions.json'() {
    const tools = await readFile(join(data, 'tool-versions.json'), 'utf8').then(JSON.parse, () => ({}));
    return { json: { version: 1, tools } };
  },
});
