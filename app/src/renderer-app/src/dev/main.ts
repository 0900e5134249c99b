/**
 * The whole page on recorded chats: `npx vite app/src/renderer-app`, then open /dev.html.
 * ?settings=usage opens that page of the settings, ?account=trial works for another account of fixtures/accounts.ts.
 * ?chat=3 opens the third chat, ?pace=0 sends every event at once, ?theme=dark sets the appearance.
 */
import { createFakeBridge } from './fake-bridge';
import { addConnections } from './fake-connections';
import { recordedChats } from './fixtures';
import { ACCOUNTS } from './fixtures/accounts';

const wishes = new URLSearchParams(location.search);
const chats = recordedChats();
const fake = createFakeBridge({ chats, pace: Number(wishes.get('pace') ?? 30) });
addConnections(fake);
const account = ACCOUNTS[(wishes.get('account') ?? 'paid') as keyof typeof ACCOUNTS];
fake.host.accountStatus = async () => account;
fake.host.accountKnown = fake.host.accountStatus;
const theme = wishes.get('theme');
if (theme === 'light' || theme === 'dark') fake.host.themeGet = async () => ({ appearance: theme, sync: { state: 'off' } });

globalThis.agentVantle = fake.bridge;
await import('../main');

const wanted = chats[Number(wishes.get('chat')) - 1];
if (wanted) {
  const { openSession } = await import('../store');
  await openSession(wanted.session.id);
}

const page = wishes.get('settings');
if (page) (await import('../store')).setState({ view: { name: 'settings', page } });

const { createMeasurements } = await import('./measure');
Object.assign(globalThis, { measure: createMeasurements(chats) });
