/** The cards of a chat whose last message asks to connect an app. */
import { ActionCard } from '@agent-vantle/ui';
import type { CustomRow } from '@agent-vantle/ui/rows';
import { useEffect, useMemo, useState } from 'react';
import { host } from '../bridge';
import { CONNECTORS, WEB_CONNECTORS_URL } from '../connector-catalog';
import { t } from '../i18n';
import { useChat, useStore } from '../store';
import { lastPersonMessage, ownWords } from '../thread';
import { openConnectors } from './connect-apps';
import { connectAsks } from './connect-ask';
import { readConnections, signInFromChat } from './connections';

type App = (typeof CONNECTORS)[number];

/**
 * Stands beside the app ids, both in the keys of closed cards and in the row's id
 * "connect:custom", so no app may use it as its own id.
 */
const CUSTOM = 'custom';

interface Asks {
  apps: App[];
  custom: boolean;
  /** Takes a card away for this message. */
  close(id: string): void;
}

/** What a message asks for and is not connected yet. */
export function useConnectAsks(chatId: string, text: string): Asks {
  // The same text keeps the same object, so the effect below reads the connections once for each
  // new text and not at every render.
  const asks = useMemo(() => connectAsks(text, CONNECTORS), [text]);
  // Null until the first answer is in. No app's card is drawn before that, or one would flash up
  // for an app that is connected already.
  const [connected, setConnected] = useState<ReadonlySet<string> | null>(null);
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  useEffect(() => {
    if (asks.apps.length === 0) return;
    let current = true;
    void readConnections().then(({ services, github }) => {
      // The text has changed or the view is gone while the answer was under way: it is dropped.
      if (!current) return;
      const ids = Object.keys(services).filter((id) => services[id]!.authorized);
      // GitHub's state comes apart from the other services, so its id is added by hand for the
      // filter below to find.
      setConnected(new Set(github?.connected ? [...ids, 'github'] : ids));
    });
    return () => {
      current = false;
    };
  }, [asks]);
  return useMemo(() => {
    // The key holds the chat and the text as well, so "Not now" for one message leaves the card of
    // the next message open.
    const keyOf = (id: string) => `${chatId}\n${text}\n${id}`;
    const isOpen = (id: string) => !closed.has(keyOf(id));
    return {
      apps: connected ? asks.apps.filter(({ id }) => !connected.has(id) && isOpen(id)) : [],
      custom: asks.custom && isOpen(CUSTOM),
      close: (id) => setClosed((keys) => new Set([...keys, keyOf(id)])),
    };
  }, [chatId, text, asks, connected, closed]);
}

/**
 * What becomes of the sign-in isn't awaited here: signInFromChat tells it in toasts of its own.
 */
function connect({ id, kind }: App): void {
  if (kind === 'google') void host().openExternal(WEB_CONNECTORS_URL);
  else if (kind === 'mcp') void signInFromChat(id);
  else openConnectors();
}

function cardsOf({ apps, custom, close }: Asks): CustomRow[] {
  const card = (id: string, title: string, message: string, label: string, act: () => void): CustomRow => {
    const onClick = () => {
      // Closing comes first and doesn't wait for the outcome. The connections aren't read again
      // after a sign-in, so without this the card would stay until the text changes.
      close(id);
      act();
    };
    const later = { label: t('Not now'), onClick: () => close(id) };
    const node = <ActionCard icon="globe" tone="info" title={title} message={message} primary={{ label, onClick }} secondary={later} />;
    return { kind: 'custom', id: `connect:${id}`, node };
  };
  const cards = apps.map((app) => {
    const { id, name } = app;
    const message = t('Connect your own {name} account and this chat can use it.', { name });
    return card(id, t('Connect {name}', { name }), message, t('Connect'), () => connect(app));
  });
  if (!custom) return cards;
  const message = t('Add your MCP server or app by its address in Settings. When it is connected, tell me and I will use it here.');
  return [...cards, card(CUSTOM, t('Add a custom connector'), message, t('Open connectors'), openConnectors)];
}

export function useConnectCards(chatId: string): CustomRow[] {
  const messages = useChat(chatId, (chat) => chat.messages);
  const text = useMemo(() => ownWords(lastPersonMessage(messages)?.text ?? '').trim(), [messages]);
  const asks = useConnectAsks(chatId, text);
  // An app whose sign-in expired has a card of its own already.
  const reconnect = useStore((state) => state.reconnect);
  return useMemo(() => cardsOf({ ...asks, apps: asks.apps.filter(({ id }) => !reconnect.includes(id)) }), [asks, reconnect]);
}
