/** The apps that the window knows by name. */
import type { ConnectorCategory } from '@agent-vantle/contract/connector-catalog';
import { SITE } from './bridge';

export { CONNECTOR_CATALOG as CONNECTORS } from '@agent-vantle/contract/connector-catalog';

export const CATEGORIES: readonly ConnectorCategory[] = ['creative', 'productivity', 'google', 'payments', 'marketing', 'developer'];

/** Google's apps are connected there, through the web application's own client. */
export const WEB_CONNECTORS_URL = `${SITE}/app/settings/connectors`;
