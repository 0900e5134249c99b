/** What the connectors page knows, and what can be done there. */
import type { GithubStatus, McpServerConfig } from '@agent-vantle/contract';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { call, host, SITE } from '../../bridge';
import { type Connections, finishInBrowser, readConnections, SIGN_IN_LOOK_MS, serviceName, startSignIn } from '../../connect/connections';
import { failureText, hostErrorText } from '../../host-errors';
import { t } from '../../i18n';
import { loadConnectors, useStore } from '../../store';
import type { EngineStatus } from './health';

export type Servers = Readonly<Record<string, McpServerConfig>>;

/**
 * Busy stands alone while a test runs; the outcome then replaces the whole object, so no flag of
 * the run stays behind.
 */
export interface TestResult {
  busy?: boolean;
  ok?: boolean;
  tools?: string[];
  error?: string;
}

interface Message {
  kind: 'ok' | 'error';
  text: string;
}

/**
 * Follows from what the hook returns, so a member added to or taken from that object changes the
 * type for the components that receive it.
 */
export type ConnectorsState = ReturnType<typeof useConnectors>;

/**
 * Joins the stored servers, the engine's status rows, the sign-ins and the store's connector
 * views. Actions write through the host and then read again, so what the page shows comes from the
 * sources and not from a local guess.
 */
export function useConnectors() {
  const folder = useStore((state) => state.folder);
  const views = useStore((state) => state.connectors);
  // Null both before the first read and after a failed one; only the failed read also sets the
  // reason below.
  const [servers, setServers] = useState<Servers | null>(null);
  /** Why the list can't be shown. */
  const [unread, setUnread] = useState<string | null>(null);
  const [engine, setEngine] = useState<EngineStatus>({});
  const [connections, setConnections] = useState<Connections>({ services: {}, github: null });
  const [waiting, setWaiting] = useState<ReadonlySet<string>>(new Set());
  const [tests, setTests] = useState<Readonly<Record<string, TestResult>>>({});
  const [message, setMessage] = useState<Message | null>(null);
  /** Sign-ins that the person called off here, who need not be told so. */
  const calledOff = useRef(new Set<string>());

  const say = (text: string) => setMessage({ kind: 'ok', text });
  const complain = (error?: string | null) => setMessage({ kind: 'error', text: error ? hostErrorText(error) : t('That did not work.') });
  // Builds on the latest state, so an answer that arrives late replaces the GitHub part without
  // undoing a newer list of services.
  const setGithub = (github: GithubStatus) => setConnections((now) => ({ ...now, github }));

  // Sets the list and the reason together, so one is null whenever the other is filled. A rejected
  // call becomes a null answer and ends in the general failure text; a refusal shows its own error
  // where that gives a text.
  const readServers = async () => {
    const answer = await host()
      .mcpGet()
      .catch(() => null);
    setServers(answer?.ok ? answer.mcpServers : null);
    setUnread(answer?.ok ? null : hostErrorText((answer && !answer.ok && answer.error) || '') || t('That did not work.'));
  };
  /** The engine may still be starting; what is known stays. */
  const readEngine = async () => {
    // Rows become a record by server name, with the name taken out of each value. If two rows had
    // the same name, the later one would win.
    const rows = await call(host().engine.mcpStatus(folder ?? undefined)).catch(() => null);
    if (rows) setEngine(Object.fromEntries(rows.map(({ name, ...row }) => [name, row])));
  };
  // The store's connectors aren't waited for; they arrive through the views, whose change makes
  // the engine be read again. The promise covers the three reads below.
  const reload = async () => {
    void loadConnectors();
    await Promise.all([readServers(), readEngine(), readConnections().then(setConnections)]);
  };
  // An effect event sees the latest folder without being a dependency, so the effect below runs on
  // opening and on a change of folder, not after each render.
  const load = useEffectEvent(() => void reload());
  useEffect(() => load(), [folder]);
  // The engine's own word of a server changes with these.
  const look = useEffectEvent(() => void readEngine());
  useEffect(() => {
    if (views.length > 0) look();
  }, [views]);

  const isSigningIn = connections.github?.pending || Object.values(connections.services).some(({ signingIn }) => signingIn);
  // Compares the new answer with the connections of the last render. A GitHub error is told only
  // on the step from pending to not pending; the next look finds pending already false and doesn't
  // repeat it.
  const lookAgain = useEffectEvent(async () => {
    const now = await readConnections();
    if (connections.github?.pending && !now.github?.pending && now.github?.error) complain(now.github.error);
    setConnections(now);
  });
  // Polls only while some sign-in is open. The dependency is a boolean because each look stores
  // new objects: two pending sign-ins going down to one keep the same timer, and the last one
  // ending clears it.
  useEffect(() => {
    if (!isSigningIn) return;
    const timer = setInterval(() => void lookAgain(), SIGN_IN_LOOK_MS);
    return () => clearInterval(timer);
  }, [Boolean(isSigningIn)]);

  // The answer to the start is itself the new status. When it says pending, the polling above
  // begins and later notices the end of the sign-in.
  async function connectGithub(): Promise<void> {
    const answer = await host()
      .githubStart()
      .catch(() => null);
    if (!answer?.ok) return complain(answer?.error);
    setMessage(null);
    setGithub(answer);
  }

  async function connect(id: string): Promise<void> {
    if (id === 'github') return connectGithub();
    const name = serviceName(id);
    // A mark left from an earlier attempt would silence a real failure of this one.
    calledOff.current.delete(id);
    say(finishInBrowser(name));
    // Makes a new set each time, since React skips a state change when it gets the same object
    // back.
    setWaiting((ids) => new Set([...ids, id]));
    const answer = await startSignIn(id);
    setWaiting((ids) => new Set([...ids].filter((other) => other !== id)));
    // Leaves before any message or reload, so an attempt that has been replaced doesn't write over
    // what the newer one is showing.
    if (!answer.ok && answer.superseded) return;
    // The delete both tests and clears the mark: it is true only if cancel had set it. Then the
    // request to finish in the browser is taken away and no error replaces it.
    if (!answer.ok && calledOff.current.delete(id)) setMessage(null);
    else if (answer.ok) say(t('{name} connected: its tools are available', { name }));
    else if (answer.code === 'registration-refused') {
      const site = new URL(SITE).host;
      const refused = t('{name} refused to register the Agent Vantle desktop app for sign-in. You can connect it on {site} instead.', { name, site });
      complain(answer.reason ? `${refused} ${t('{name} said: {reason}', { name, reason: answer.reason })}` : refused);
    } else complain(answer.error);
    // Reached after success, failure and cancelling alike, so the page shows what the attempt left
    // behind.
    await reload();
  }

  // GitHub answers with its new status, which can be stored directly. Other services read
  // everything again, even after a failure, to show what is still connected.
  async function disconnect(id: string): Promise<void> {
    const isGithub = id === 'github';
    const answer = await (isGithub ? host().githubDisconnect() : host().mcpOAuthDisconnect(id)).catch(() => null);
    if (!answer?.ok) complain(answer?.error);
    else say(t('{name} is disconnected. Its sign-in was removed from this computer.', { name: serviceName(id) }));
    if (!isGithub) await reload();
    else if (answer?.ok) setGithub(answer as GithubStatus);
  }

  return {
    servers,
    unread,
    engine,
    connections,
    waiting,
    views,
    tests,
    message,
    complain,
    connect,
    disconnect,

    async cancel(id: string): Promise<void> {
      if (id !== 'github') {
        // Must come before the host call: the waiting connect may get its answer while that call
        // is still running, and would then report the cancelling as an error.
        calledOff.current.add(id);
        await host()
          .mcpOAuthCancel(id)
          .catch(() => undefined); // the waiting start answers
      } else
        setGithub(
          await host()
            .githubCancel()
            .catch(() => ({ ok: false })),
        );
    },

    async test(id: string): Promise<void> {
      const show = (result: TestResult) => setTests((all) => ({ ...all, [id]: result }));
      show({ busy: true });
      show(await call(host().engine.connectorTest(id)).catch((error) => ({ ok: false, error: failureText(error) })));
    },

    async retry(id: string): Promise<void> {
      // A failure is shown, but the reads below follow in either case.
      await call(host().engine.connectorRetry(id)).catch((error) => complain(failureText(error)));
      await Promise.all([loadConnectors(), readEngine()]);
    },

    /** Applies one change to what is stored now: a sign-in may have added its entry since the page was read. */
    async save(change: (stored: Servers) => Servers, renamed?: Record<string, string>): Promise<boolean> {
      const failed = t('The connection could not be saved.');
      // Yields null for success and a text for failure. The catch outside covers a rejected read
      // or save as well as an exception from the change function, so save itself reports these as
      // false instead of rejecting.
      const error = await (async () => {
        const now = await host().mcpGet();
        if (!now.ok) return now.error || failed;
        const answer = await host().mcpSave({ mcpServers: change(now.mcpServers) }, renamed);
        return answer.ok ? null : answer.error || failed;
      })().catch(() => failed);
      if (error) complain(error);
      else {
        setMessage(null);
        await reload();
      }
      return !error;
    },
  };
}
