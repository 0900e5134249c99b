/** On which sites the agent may work in the person's browser. Only the person changes that. */
import type { Config } from '../config';
import { siteOf } from '../vantle/host/approval/places';
import { approvalGrants } from '../vantle/settings-view';
import { createStateFile } from '../vantle/state-file';

const MOST = 200;

export type SiteRule = 'allow' | 'deny' | 'remove';

export interface SiteParts {
  config: Pick<Config, 'read' | 'write'>;
  /** Keeps the sites that the person has closed to the agent. */
  file: string;
  confirmSiteChange(change: { action: SiteRule; host: string }, signal: AbortSignal): Promise<boolean>;
  /** The settings show the sites, too. */
  changed(): void;
}

export type Sites = ReturnType<typeof createSites>;

export function createSites({ config, file, confirmSiteChange, changed }: SiteParts) {
  const closed = createStateFile<string[]>(file, {
    parse: (stored) => (Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : null),
    empty: () => [],
  });
  const asking = new Map<string, Promise<boolean>>();

  const allowed = () => approvalGrants(config.read()).siteGrants.filter((site) => !closed.read().includes(site));

  function write(site: string, rule: SiteRule): void {
    const others = approvalGrants(config.read()).siteGrants.filter((one) => one !== site);
    config.write({ vantleSiteGrants: rule === 'allow' ? [...others, site].slice(-MOST) : others });
    const rest = closed.read().filter((one) => one !== site);
    closed.read().splice(0, Infinity, ...rest, ...(rule === 'deny' ? [site] : []));
    closed.save();
    changed();
  }

  async function change(site: string, rule: SiteRule, signal: AbortSignal): Promise<boolean> {
    const confirmed = await confirmSiteChange({ action: rule, host: site }, signal);
    signal.throwIfAborted();
    if (confirmed) write(site, rule);
    return confirmed;
  }

  return {
    allowed,
    isAllowed: (address: string) => allowed().includes(siteOf(address)),
    change,
    /** Asks about a site that has no rule yet; two steps that need the same one share the question. */
    async enter(site: string, signal: AbortSignal): Promise<void> {
      if (!site) throw new Error('The browser shows no web page there.');
      if (closed.read().includes(site)) throw new Error(`The person does not let you work on ${site}. Go on without it.`);
      if (allowed().includes(site)) return;
      const question = asking.get(site) ?? change(site, 'allow', signal).finally(() => asking.delete(site));
      asking.set(site, question);
      if (!(await question)) throw new Error(`The person did not allow ${site}. Do not try it again: go on without it, or ask them for another way.`);
    },
  };
}
