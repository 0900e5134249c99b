/** The tool servers that the person added, and those that come with the application. */
import { ACCOUNT_SERVER, type McpServerConfig } from '@agent-vantle/contract';
import { SettingsBlock } from '@agent-vantle/ui';
import { useEffect, useId, useRef, useState } from 'react';
import { msg, t } from '../../i18n';
import { serverState } from './health';
import { Connection, ConnectionTools, StatusLine, TestOutcome } from './parts';
import { commandLine, fromDraft, NEW_SERVER, type ServerDraft, toDraft } from './server-draft';
import type { ConnectorsState, Servers } from './use-connectors';

/**
 * The name becomes the key of the stored entry. `my_server-2` passes; an empty name, one with a
 * space or one of 33 characters does not.
 */
const NAME = /^[A-Za-z0-9_-]{1,32}$/;
/**
 * The ids are the keys under which `page.engine` reports these servers; only the labels are shown.
 */
const BUILT_IN = [
  { id: 'agent-vantle-tasks', label: msg('Plan') },
  { id: 'agent-vantle-media', label: msg('Images') },
  { id: 'agent-vantle-browser', label: msg('Browser') },
];
/**
 * `as const` keeps the ids as literal types, so that they fit the `kind` of a draft.
 */
const KINDS = [
  { id: 'local', label: msg('Program on this computer') },
  { id: 'remote', label: msg('Remote URL') },
] as const;

/** The entry in its old place, under its new name. */
function withServer(servers: Servers, before: string | null, name: string, value: (stored?: McpServerConfig) => McpServerConfig): Servers {
  // `value` gets the entry from the list handed in, or undefined for a new server or one that is
  // no longer there.
  const entry = value(before === null ? undefined : servers[before]);
  // A new server is added to the list. So is one that was removed while its form was open: saving
  // brings it back.
  if (before === null || !Object.hasOwn(servers, before)) return { ...servers, [name]: entry };
  // Building the list from its pairs keeps the order: with a, b, c stored, renaming b to x gives
  // a, x, c. Deleting and adding would move the entry to the end. The new name must not belong to
  // another entry, which `save` checks beforehand.
  return Object.fromEntries(Object.entries(servers).map(([id, server]) => (id === before ? [name, entry] : [id, server])));
}

/** What was typed and neither saved nor cancelled is there when the form is opened again, by the server's name so far. */
const begun = new Map<string | null, ServerDraft>();

interface FormProps {
  /** Changes when it is asked for again. */
  nonce: number;
  /** The server's name so far; null for a new one. */
  before: string | null;
  /**
   * Used only when `begun` holds no draft for this server.
   */
  start: ServerDraft;
  page: ConnectorsState;
  onClose(): void;
}

/**
 * Each change goes into the state and into `begun`, which lives outside the component and so
 * outlasts it. Only `close` takes the draft out again, after a successful save or on Cancel. A
 * refused name or a failed save therefore loses nothing that was typed.
 */
function ServerForm({ before, start, nonce, page, onClose }: FormProps) {
  // Serves as the shared `name` of the radio buttons, which makes them one group apart from those
  // of other forms.
  const id = useId();
  // Runs once per mounted form. `OwnConnections` keys the form by `before`, so another server gets
  // a fresh form with its own draft, while asking for the same one again keeps this state.
  const [draft, setDraft] = useState(() => begun.get(before) ?? start);
  const [busy, setBusy] = useState(false);
  const first = useRef<HTMLInputElement>(null);
  // The button that opened the form may be far below it.
  useEffect(() => first.current?.focus(), [nonce]);
  const change = (patch: Partial<ServerDraft>) => {
    const next = { ...draft, ...patch };
    // The map gets the same object as the state, so a form that is mounted later starts from the
    // last change.
    begun.set(before, next);
    setDraft(next);
  };
  const close = () => {
    begun.delete(before);
    onClose();
  };
  const isLocal = draft.kind === 'local';

  async function save(): Promise<void> {
    const { name } = draft;
    // Both checks end here without saving or closing, and the form stays open for a correction.
    if (!NAME.test(name)) return page.complain(t('Use 1 to 32 letters, numbers, dashes or underscores for the name.'));
    // A server may keep its own name. For a new one `before` is null, so any name in the list is a
    // clash.
    if (name !== before && Object.hasOwn(page.servers ?? {}, name)) return page.complain(t('Another connection has this name.'));
    setBusy(true);
    // The change is passed as a function, so it is applied to the list that `save` hands in and
    // not to the one this form was rendered with. `fromDraft` gets the stored entry along with the
    // draft to keep what the form doesn't show. For a rename from `files` to `notes` the second
    // argument is `{ notes: 'files' }`; for a new server it is empty.
    const saved = await page.save(
      (servers) => withServer(servers, before, name, (stored) => fromDraft(draft, stored)),
      before === null ? {} : { [name]: before },
    );
    setBusy(false);
    if (saved) close();
  }

  return (
    <form
      className="av-setcard av-serverform"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void save();
      }}
    >
      <label className="av-field">
        <span className="av-label">{t('Name')}</span>
        <input ref={first} className="av-input" dir="ltr" required value={draft.name} onChange={(event) => change({ name: event.target.value })} />
      </label>
      <fieldset className="av-row is-wrapping">
        <legend className="av-label">{t('Type')}</legend>
        {KINDS.map((kind) => (
          <label key={kind.id} className="av-check">
            <input type="radio" name={id} checked={draft.kind === kind.id} onChange={() => change({ kind: kind.id })} />
            {t(kind.label)}
          </label>
        ))}
      </fieldset>
      {isLocal ? (
        <label className="av-field">
          <span className="av-label">{t('Command')}</span>
          <input
            className="av-input is-code"
            dir="ltr"
            required
            spellCheck={false}
            placeholder="npx -y @modelcontextprotocol/server-memory"
            value={draft.command}
            onChange={(event) => change({ command: event.target.value })}
          />
        </label>
      ) : (
        <label className="av-field">
          <span className="av-label">{t('URL')}</span>
          <input
            type="url"
            className="av-input is-code"
            dir="ltr"
            required
            placeholder="https://example.com/mcp"
            value={draft.url}
            onChange={(event) => change({ url: event.target.value })}
          />
        </label>
      )}
      <label className="av-field">
        <span className="av-label">{t(isLocal ? 'Environment variables (one NAME=value per line)' : 'Headers (one Name=value per line)')}</span>
        <textarea
          className="av-input is-code"
          dir="ltr"
          rows={3}
          spellCheck={false}
          value={draft.env}
          onChange={(event) => change({ env: event.target.value })}
        />
      </label>
      <div className="av-row">
        <button type="submit" className="av-btn is-accent" disabled={busy}>
          {t('Save')}
        </button>
        <button type="button" className="av-btn" onClick={close}>
          {t('Cancel')}
        </button>
      </div>
    </form>
  );
}

interface ServerCardProps {
  name: string;
  server: McpServerConfig;
  page: ConnectorsState;
  /**
   * Held by the list and not by the card, so at most one card asks about removal at a time.
   */
  removing: boolean;
  onRemoving(on: boolean): void;
  onEdit(): void;
}

/**
 * Shows one stored server and changes it through `page.save`, with functions that work on the list
 * they are given. The actions make way for the question while `removing` is set. A server that is
 * switched off can still be edited and removed, but has neither the test button nor an outcome.
 */
function ServerCard({ name, server, page, removing, onRemoving, onEdit }: ServerCardProps) {
  const health = serverState(name, server, page.views, page.engine);
  const isRemote = server.transport === 'streamable-http';
  const remove = () => {
    // The question goes away at once, without waiting for the save.
    onRemoving(false);
    void page.save((servers) => Object.fromEntries(Object.entries(servers).filter(([id]) => id !== name)));
  };
  // The box says "use" where the entry stores `disabled`, hence the reversal. If the server has
  // gone from the list meanwhile, the list is returned as it is; otherwise an entry with nothing
  // but `disabled` would arise.
  const use = (on: boolean) => void page.save((servers) => (servers[name] ? { ...servers, [name]: { ...servers[name], disabled: !on } } : servers));
  return (
    <Connection
      id={name}
      name={name}
      meta={t(isRemote ? 'Remote URL' : 'Program on this computer')}
      about={
        <code dir="ltr" className="av-connection__place">
          {isRemote ? server.url : commandLine(server)}
        </code>
      }
      side={
        <label className="av-check">
          <input type="checkbox" checked={!server.disabled} onChange={(event) => use(event.target.checked)} />
          {t('Use in chat')}
        </label>
      }
    >
      <div role="status">
        <span className="av-hidden">
          {name}
          {t(': ')}
        </span>
        <StatusLine {...health} />
      </div>
      {!server.disabled && <TestOutcome result={page.tests[name]} />}
      {removing ? (
        <div role="group" aria-label={t('Remove {name}', { name })} className="av-connection__actions">
          <p>{t('Remove {name}? The agent stops using its tools.', { name })}</p>
          <button type="button" className="av-btn is-small is-danger" onClick={remove}>
            {t('Remove')}
          </button>
          <button type="button" className="av-btn is-small" onClick={() => onRemoving(false)}>
            {t('Keep it')}
          </button>
        </div>
      ) : (
        <div className="av-connection__actions">
          {!server.disabled && <ConnectionTools id={name} health={health} page={page} />}
          <button type="button" className="av-btn is-small" aria-label={t('Edit {name}', { name })} onClick={onEdit}>
            {t('Edit')}
          </button>
          <button type="button" className="av-btn is-small" aria-label={t('Remove {name}', { name })} onClick={() => onRemoving(true)}>
            {t('Remove')}
          </button>
        </div>
      )}
    </Connection>
  );
}

/**
 * Which form is open: `before` picks the server and `start` is its draft as stored when Edit was
 * pressed.
 */
interface Edited {
  before: string | null;
  start: ServerDraft;
  nonce: number;
}

/**
 * Holds which form is open and which card asks about removal; there is one place for each, so
 * opening a second replaces the first. The form stands above the list, and the cards only ask for
 * it through `edit`.
 */
export function OwnConnections({ id, page }: { id: string; page: ConnectorsState }) {
  const [edited, setEdited] = useState<Edited | null>(null);
  const [removing, setRemoving] = useState<string | null>(null);
  // The count grows even when the same server is asked for again, say from 1 to 2. That leaves the
  // form mounted but runs its focus effect once more.
  const edit = (before: string | null, start: ServerDraft) => setEdited((now) => ({ before, start, nonce: (now?.nonce ?? 0) + 1 }));
  // Apps with a sign-in and servers whose name matches `ACCOUNT_SERVER` are left out. Servers not
  // read yet give an empty list too, which is why the text for "none" also asks for
  // `page.servers`.
  const own = Object.entries(page.servers ?? {}).filter(([name, server]) => !server.oauthProvider && !ACCOUNT_SERVER.test(name));
  return (
    <SettingsBlock
      id={id}
      title={t('Your connections')}
      hint={t('MCP servers give the agent extra tools. Secrets you enter are kept out of the engine configuration and passed to each server only.')}
      action={
        <button type="button" className="av-btn" onClick={() => edit(null, NEW_SERVER)}>
          {t('Add a connection')}
        </button>
      }
    >
      {page.unread && (
        <p role="alert" className="av-error">
          {page.unread}
        </p>
      )}
      {page.servers && own.length === 0 && !edited && <p className="av-muted">{t('No connections yet.')}</p>}
      {edited && <ServerForm key={edited.before ?? ''} {...edited} page={page} onClose={() => setEdited(null)} />}
      {own.length > 0 && (
        <ul className="av-setcard">
          {own.map(([name, server]) => (
            <ServerCard
              key={name}
              name={name}
              server={server}
              page={page}
              removing={removing === name}
              onRemoving={(on) => setRemoving(on ? name : null)}
              onEdit={() => edit(name, toDraft(name, server))}
            />
          ))}
        </ul>
      )}
    </SettingsBlock>
  );
}

export const BuiltIn = ({ id, page }: { id: string; page: ConnectorsState }) => (
  <SettingsBlock id={id} title={t('Built in')}>
    <ul className="av-setcard">
      {BUILT_IN.map(({ id: server, label }) => {
        // Just two states are told apart: a server that is absent from the engine's report, or has
        // any other status, is shown as starting.
        const isUp = page.engine[server]?.status === 'connected';
        return (
          <Connection
            key={server}
            id={server}
            name={t(label)}
            meta={t('Included')}
            side={<StatusLine state={isUp ? 'connected' : 'starting'} text={t(isUp ? 'Connected' : 'Starting')} />}
          />
        );
      })}
    </ul>
  </SettingsBlock>
);
