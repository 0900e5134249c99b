// The person's model and search keys (AV_SERVICE_...) are for the local service alone. Importing this module, before
// anything is started, takes them out of the environment that every other program inherits. This process and the shell keep
// what they were started with, though, for anybody to read; a key in a file (AV_SERVICE_..._FILE) is in no environment.
import { readFileSync } from 'node:fs';

/** @type {Record<string, string>} */
export const serviceSettings = {};
for (const [name, value] of Object.entries(process.env)) {
  if (!name.startsWith('AV_SERVICE_') || value === undefined) continue;
  delete process.env[name];
  if (!name.endsWith('_FILE')) serviceSettings[name] = value;
  else if (value) {
    try {
      serviceSettings[name.slice(0, -'_FILE'.length)] = readFileSync(value, 'utf8').trim();
    } catch (error) {
      console.error(`${name} names a file that can't be read: ${error.message}`);
      process.exit(1);
    }
  }
}
