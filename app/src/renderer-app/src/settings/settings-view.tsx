/** The settings: one row for each page. */
import { BackLabel, Icon, type IconName, SettingsShell } from '@agent-vantle/ui';
import type { ComponentType } from 'react';
import { msg, t } from '../i18n';
import { setState, useStore } from '../store';
import { AccountPage } from './account-page';
import { BrowserPage } from './browser-page';
import { ConnectorsPage } from './connectors';
import { EnginePage } from './engine-page';
import { GeneralPage } from './general-page';
import { ModelsPage } from './models-page';
import { PrivacyPage } from './privacy-page';
import { RemotePage } from './remote-page';
import { SkillsPage } from './skills-page';
import { UpdatesPage } from './updates-page';
import { UsagePage } from './usage-page';

/**
 * One entry feeds the button in the navigation, the heading and the content. Label and description
 * are marked with msg and go through t at each render, so the table itself holds no translated
 * text.
 */
interface Page {
  /**
   * What the view in the store names as its page, and the React key, so it must be unique. When
   * one is renamed, the old id needs an entry in ALIASES to keep working.
   */
  id: string;
  label: string;
  description: string;
  icon: IconName;
  /**
   * Drawn without props; a page fetches what it needs by itself.
   */
  body: ComponentType;
  /** The account's feature without which the page isn't there. */
  feature?: string;
}

/**
 * The order is that of the navigation, and the first entry is also the page to fall back on. It
 * therefore carries no feature: the list of pages is then never empty, whatever the account has.
 */
export const PAGES: readonly Page[] = [
  {
    id: 'general',
    label: msg('General'),
    description: msg('Choose how Agent Vantle looks and which language it uses.'),
    icon: 'sliders',
    body: GeneralPage,
  },
  { id: 'account', label: msg('Account'), description: msg('Your profile, your plan and this computer.'), icon: 'user', body: AccountPage },
  { id: 'usage', label: msg('Usage'), description: msg('One monthly allowance, shared across web, desktop and CLI.'), icon: 'gauge', body: UsagePage },
  { id: 'models', label: msg('Models'), description: msg('Choose how Agent Vantle picks a model for your next task.'), icon: 'cube', body: ModelsPage },
  {
    id: 'skills',
    label: msg('Skills'),
    description: msg('Skills teach the agent how to do specific kinds of work. They live in a folder on this computer.'),
    icon: 'book',
    body: SkillsPage,
  },
  {
    id: 'mcp',
    label: msg('Connectors'),
    description: msg(
      'Connections give the agent extra tools: services you sign in to, and programs or addresses you add yourself. The agent asks you before it changes files or runs commands.',
    ),
    icon: 'globe',
    body: ConnectorsPage,
  },
  {
    id: 'browser',
    label: msg('Browser'),
    description: msg(
      'With the Agent Vantle extension for Chrome, the agent can open pages, read them and fill in forms in your browser. It asks you first for every new site.',
    ),
    icon: 'monitor',
    body: BrowserPage,
  },
  {
    id: 'remote',
    label: msg('Remote access'),
    description: msg('See your other computers signed in to this account, and what Agent Vantle is doing on them.'),
    icon: 'monitor',
    body: RemotePage,
    feature: 'remote_desktop',
  },
  {
    id: 'privacy',
    label: msg('Privacy and safety'),
    description: msg('Choose what the agent may do on its own, and where your data stays.'),
    icon: 'shield',
    body: PrivacyPage,
  },
  { id: 'updates', label: msg('Updates'), description: msg('Keep Agent Vantle on the latest version.'), icon: 'download', body: UpdatesPage },
  { id: 'engine', label: msg('Engine'), description: msg('The engine runs the agent on this computer.'), icon: 'terminal', body: EnginePage },
];

/** Ids that requests and links of earlier versions still use. */
const ALIASES: Readonly<Record<string, string>> = { appearance: 'general', connections: 'mcp', connectors: 'mcp' };

/** An unknown page, and one that the account lacks, is the first. */
export function SettingsView({ page }: { page: string }) {
  // Subscribed to, so the pages are filtered again as soon as the account or its features change.
  const account = useStore((state) => state.account);
  // A page with a feature is hidden as well while there is no account or it lists no features,
  // because the optional chain then gives undefined.
  const pages = PAGES.filter(({ feature }) => !feature || account?.features?.includes(feature));
  // The page can be any string. Looking only at own keys keeps a word like "constructor" from
  // finding something inherited from Object; "connectors" gives "mcp", and an id without an alias
  // passes as it is.
  const wanted = Object.hasOwn(ALIASES, page) ? ALIASES[page] : page;
  // Searched among the filtered pages, so a page that the account lacks is treated like an unknown
  // one. The store keeps the id that was asked for, and the page appears if the feature arrives
  // later.
  const current = pages.find(({ id }) => id === wanted) ?? pages[0]!;
  // JSX takes a capitalised name for a component; in lower case it would be an HTML element.
  const Body = current.body;
  // The current button is marked by the id of the page that is drawn, not by the one asked for, so
  // an alias or a fallback still marks the right one. The key on Body mounts a page afresh when
  // another is chosen, and the account's name is the part of the email before the @.
  return (
    <SettingsShell
      back={
        <button type="button" className="av-textbtn av-settings__back" onClick={() => setState({ view: { name: 'chat' } })}>
          <BackLabel />
        </button>
      }
      nav={
        <nav className="av-settings__nav" aria-label={t('Settings sections')}>
          {pages.map(({ id, label, icon }) => (
            <button
              key={id}
              type="button"
              aria-current={id === current.id ? 'page' : undefined}
              onClick={() => setState({ view: { name: 'settings', page: id } })}
            >
              <Icon name={icon} />
              {t(label)}
            </button>
          ))}
        </nav>
      }
      account={
        account?.signedIn ? { name: account.email.split('@')[0]!, detail: account.plan?.name ? t('{plan} plan', { plan: account.plan.name }) : '' } : null
      }
      title={t(current.label)}
      description={t(current.description)}
    >
      <Body key={current.id} />
    </SettingsShell>
  );
}
