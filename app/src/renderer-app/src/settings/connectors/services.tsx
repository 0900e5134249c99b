/** The apps and hosts to sign in to, found by words and by category. */
import { matchesWords, SettingsBlock } from '@agent-vantle/ui';
import { useState } from 'react';
import { serviceName } from '../../connect/connections';
import { CATEGORIES, CONNECTORS } from '../../connector-catalog';
import { t } from '../../i18n';
import { CATEGORY_LABELS, ConsentDialog, type Service, ServiceCard } from './service-card';
import type { ConnectorsState } from './use-connectors';

/**
 * Shares the category state with the real category ids, which is why that state is a plain string.
 * It has no entry of its own in the labels, so the chip row tests for it before it looks one up.
 */
const ALL = 'all';

/**
 * Gives a bare connection id the shape that the cards and the filter need. The fixed category
 * matters: rows are drawn only under a category heading, so a service without a listed one would
 * pass the filter and still not appear.
 */
const hostOf = (id: string): Service => ({ id, name: serviceName(id), category: 'developer', kind: 'mcp', summary: '', reads: [], does: [] });

/**
 * Catalogue entries come first, then ids that are known only from the connections. With a
 * catalogue of a and b and connections for b and c, the result is a, b, c; without the filter b
 * would appear twice, under the same React key.
 */
function servicesOf({ connections }: ConnectorsState): Service[] {
  const hosts = Object.keys(connections.services).filter((id) => !CONNECTORS.some((app) => app.id === id));
  return [...CONNECTORS, ...hosts.map(hostOf)];
}

/** People search in English too, whatever the window speaks. */
const textsOf = ({ name, summary, category }: Service) => [name, summary, t(summary), CATEGORY_LABELS[category], t(CATEGORY_LABELS[category])];

export function Services({ id, page }: { id: string; page: ConnectorsState }) {
  const [query, setQuery] = useState('');
  const [category, setCategory] = useState<string>(ALL);
  const [consent, setConsent] = useState<Service | null>(null);
  // The chips are built from this full list and not from the filtered one, so a search doesn't
  // make categories disappear while typing.
  const services = servicesOf(page);
  const shown = services.filter((service) => (category === ALL || service.category === category) && matchesWords(query.trim(), textsOf(service)));
  return (
    <SettingsBlock
      id={id}
      title={t('Services you sign in to')}
      hint={t('Connect with your own account at the service. Agent Vantle stores the sign-in securely on this computer.')}
    >
      <div className="av-connectorfilter">
        <input
          type="search"
          className="av-input"
          aria-label={t('Search connectors')}
          placeholder={t('Canva, calendar, video...')}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <div role="group" aria-label={t('Categories')} className="av-categories">
          {[ALL, ...CATEGORIES.filter((one) => services.some((service) => service.category === one))].map((one) => (
            <button key={one} type="button" className="av-chip is-boxed" aria-pressed={one === category} onClick={() => setCategory(one)}>
              {one === ALL ? t('All') : t(CATEGORY_LABELS[one as Service['category']])}
            </button>
          ))}
        </div>
      </div>
      {shown.length === 0 && <p className="av-muted">{t('No connector matches “{query}”.', { query })}</p>}
      {CATEGORIES.map((one) => {
        // A group without rows gives false, which React draws as nothing, so no heading stands
        // alone.
        const rows = shown.filter((service) => service.category === one);
        return (
          rows.length > 0 && (
            <div key={one} className="av-connectorgroup">
              <h3>{t(CATEGORY_LABELS[one])}</h3>
              <ul className="av-setcard">
                {rows.map((service) => (
                  <ServiceCard key={service.id} service={service} page={page} onConsent={() => setConsent(service)} />
                ))}
              </ul>
            </div>
          )
        );
      })}
      {consent && (
        <ConsentDialog
          service={consent}
          onClose={() => setConsent(null)}
          onConnect={() => {
            // The dialog closes before the sign-in starts, because connect settles only when the
            // sign-in has ended; until then its progress shows through the page's message and
            // waiting set.
            setConsent(null);
            void page.connect(consent.id);
          }}
        />
      )}
    </SettingsBlock>
  );
}
