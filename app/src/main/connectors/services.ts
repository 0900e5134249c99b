/** The services whose remote tools the application signs in to, and the addresses that such a sign-in may touch. */
import { CONNECTOR_CATALOG } from '@agent-vantle/contract/connector-catalog';

interface ServiceDef {
  url: string;
  domains: readonly string[];
  scopes?: readonly string[];
}

const cloudflare = (url: string): ServiceDef => ({ url, domains: ['cloudflare.com'] });
const ovh = (region: string): ServiceDef => ({ url: `https://mcp.${region}.ovhcloud.com/mcp`, domains: ['ovhcloud.com', 'ovh.com'] });

/** Hosting and cloud services: the agent uses them when it publishes something, and no catalog shows them. */
const HOSTING: Record<string, ServiceDef> = {
  'cloudflare-api': cloudflare('https://mcp.cloudflare.com/mcp'),
  vercel: { url: 'https://mcp.vercel.com', domains: ['vercel.com'] },
  // Anybody can have a site below netlify.app, so only the server's own name there counts.
  netlify: { url: 'https://netlify-mcp.netlify.app/mcp', domains: ['netlify-mcp.netlify.app', 'netlify.com'] },
  render: { url: 'https://mcp.render.com/mcp', domains: ['render.com'] },
  railway: { url: 'https://mcp.railway.com', domains: ['railway.com'] },
  'cloudflare-builds': cloudflare('https://builds.mcp.cloudflare.com/mcp'),
  'cloudflare-bindings': cloudflare('https://bindings.mcp.cloudflare.com/mcp'),
  hostinger: { url: 'https://mcp.hostinger.com', domains: ['hostinger.com'] },
  namecheap: { url: 'https://mcp.namecheap.com/mcp', domains: ['namecheap.com'] },
  'ovhcloud-eu': ovh('eu'),
  'ovhcloud-us': ovh('us'),
  'ovhcloud-ca': ovh('ca'),
  vultr: { url: 'https://mcp.vultr.com/', domains: ['vultr.com'] },
};

const SERVICE_DEFS = new Map<string, ServiceDef>([
  ...Object.entries(HOSTING),
  ...CONNECTOR_CATALOG.filter(({ kind }) => kind === 'mcp').map((row): [string, ServiceDef] => [row.id, row]),
]);

/** Service id to the address of its tools. */
export const SERVICES: Readonly<Record<string, string>> = Object.freeze(Object.fromEntries([...SERVICE_DEFS].map(([id, { url }]) => [id, url])));

export const isService = (id: string): boolean => SERVICE_DEFS.has(id);

export const scopeFor = (id: string): string | undefined => SERVICE_DEFS.get(id)?.scopes?.join(' ');

/** Discovery, registration, sign-in page and tokens of a service: all on its own domains. */
export function allowedOAuthUrl(id: string, address: string | URL): boolean {
  const service = SERVICE_DEFS.get(id);
  if (!service || !URL.canParse(String(address))) return false;
  const { protocol, username, password, port, hostname } = new URL(address);
  if (protocol !== 'https:' || username || password || port) return false;
  return service.domains.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`));
}

const catalogName = (id: string) => CONNECTOR_CATALOG.find((row) => row.id === id)?.name;

/** As a sentence about a refusal names it. */
export const serviceName = (id: string): string => catalogName(id) ?? id;

/** As a page in the browser names it. */
export function serviceLabel(id: string): string {
  const known = catalogName(id);
  if (known) return known;
  if (id.startsWith('cloudflare-')) return 'Cloudflare';
  if (id.startsWith('ovhcloud-')) return 'OVHcloud';
  return id.charAt(0).toUpperCase() + id.slice(1).replaceAll('-', ' ');
}
