// The person's model and search keys (AV_SERVICE_...) are for the local service alone. Importing this module, before
// anything is started, takes them out of the environment that every other program inherits.

/** @type {Record<string, string>} */
export const serviceSettings = {};
for (const [name, value] of Object.entries(process.env)) {
  if (!name.startsWith('AV_SERVICE_') || value === undefined) continue;
  serviceSettings[name] = value;
  delete process.env[name];
}
