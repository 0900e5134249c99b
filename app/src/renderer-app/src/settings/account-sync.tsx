/** The skills and apps that the account keeps for all its computers. */
import type { Application, CatalogEdit, CatalogView, ChangedTool, Outcome, SkillRow, ToolDescriptor } from '@agent-vantle/contract';
import { ConfirmDialog, Icon, IconButton, type IconName, SettingsBlock, SettingsRow } from '@agent-vantle/ui';
import { useEffect, useId, useState } from 'react';
import { host } from '../bridge';
import { finishInBrowser, serviceName } from '../connect/connections';
import { msg, t } from '../i18n';
import { toast } from '../store';
import { ServiceMark } from './connectors/parts';
import { Switch, useRegularly } from './controls';
import { tryIt } from './preferences';

const LOOK_MS = 5_000;

const ICONS: Record<ToolDescriptor['kind'], IconName> = { skill: 'book', mcp: 'globe', connection: 'globe', plugin: 'cube' };

/**
 * A status without an entry shows no line under the tool. The sentences are only marked here and
 * are translated when Tool renders them.
 */
const STATES: Partial<Record<Application['applyStatus'], string>> = {
  pending: msg('Setting up on this computer'),
  'restart-required': msg('Ready after the next start'),
  unsupported: msg('Can’t be used on this computer'),
  failed: msg('Could not be set up here. Agent Vantle tries again.'),
  conflict: msg('A skill of your own has this name here, and stays as it is'),
  'binding-required': msg('Has to be added on this computer, under Connectors'),
  'credential-required': msg('Not signed in on this computer'),
  'authorization-required': msg('Has to be added on this computer, under Connectors'),
};

/**
 * Three different phases share one sentence, since the person can do nothing different about them.
 * A phase without an entry leaves the hint without a status.
 */
const PHASES: Partial<Record<CatalogView['phase'], string>> = {
  synced: msg('Up to date.'),
  pending: msg('Saving to your account.'),
  conflict: msg('Some tools were changed in two places. Choose what counts.'),
  offline: msg('Your account could not be reached. Agent Vantle keeps trying.'),
  rejected: msg('Your account could not be reached. Agent Vantle keeps trying.'),
  'rate-limited': msg('Your account could not be reached. Agent Vantle keeps trying.'),
  'cleanup-required': msg('Something on this computer has to be settled first.'),
};

/**
 * Besides being shown, this name is how AddTool tells whether the account already has a tool, so
 * changing what it returns also changes what is offered there.
 */
function nameOf(descriptor: ToolDescriptor): string {
  if (descriptor.kind === 'connection') return serviceName(descriptor.provider);
  return descriptor.kind === 'plugin' ? descriptor.catalogId : descriptor.name;
}

/**
 * Deleted is asked first, so an item that is deleted reads as removed whatever `enabled` says.
 */
const wishText = ({ deleted, enabled }: CatalogEdit) => t(deleted ? 'Removed' : enabled ? 'On' : 'Off');

/** What the person sees: their own wish where they have one, else what the account has. */
function shownItems({ items, wishes, conflicts }: CatalogView): CatalogEdit[] {
  // Wishes come second, so one with the same id replaces the account's item but keeps its place in
  // the list. With items a and b, and wishes for a and c, the result is the wished a, the
  // account's b, then the wished c.
  const known = new Map<string, CatalogEdit>([...items.map((item) => [item.id, item] as const), ...Object.entries(wishes)]);
  // A deleted item disappears, unless it is in conflict: then it has to stay visible so that the
  // person can choose.
  return [...known.values()].filter(({ id, deleted }) => !deleted || conflicts.includes(id));
}

/**
 * Holds the newest view of the catalog and the actions on it. The view is read again regularly and
 * around each action. `change` and `signIn` first fetch the newest revision through `basis`,
 * whereas `choose` sends the revision that is on the screen.
 */
function useAccountTools() {
  const [view, setView] = useState<CatalogView | null>(null);
  /** The item whose sign-in waits for the person. */
  const [signingIn, setSigningIn] = useState<string | null>(null);

  async function look(): Promise<CatalogView | null> {
    const answer = await host()
      .catalogView()
      .catch(() => null);
    // A failed look leaves the former view on the screen. The null it returns tells `basis` that
    // nothing fresh came.
    if (answer?.ok) setView(answer);
    return answer?.ok ? answer : null;
  }
  useRegularly(LOOK_MS, () => void look());

  /** What was asked for shows at once; the answer comes when the service has it. */
  async function act(request: Promise<Outcome>): Promise<void> {
    // This look runs beside the request, to show work that has begun. It may be answered before
    // the request is, so a second look has to follow.
    void look();
    await tryIt(request);
    await look();
  }

  /** A choice that names its outcome holds on the newest state as well. */
  async function basis() {
    const now = await look();
    // The account must still be the one on the screen, or a click meant for one account could
    // change another after a new sign-in. The revision is compared with null because 0 is a valid
    // number here that a plain truth test would refuse.
    if (now?.accountId && now.accountId === view?.accountId && now.revision !== null) return { accountId: now.accountId, revision: now.revision };
    toast(t('That did not work.'));
    return null;
  }

  return {
    view,
    signingIn,
    refresh: () => act(host().catalogRefresh()),
    async change(item: CatalogEdit): Promise<void> {
      // When `basis` gives null it has already told the person, so nothing is sent and nothing
      // more is said.
      const on = await basis();
      // Picks out the four fields to send, since an item from the view can carry others, such as
      // its own revision.
      const { id, deleted, enabled, descriptor } = item;
      if (on) await act(host().catalogChange({ ...on, item: { id, deleted, enabled, descriptor } }));
    },
    /** Only on what the person has seen. */
    async choose(itemId: string, choice: 'local' | 'remote'): Promise<void> {
      // Takes the revision from the view and not from a new look, unlike `change`: "local" and
      // "remote" mean the two states that the person compared, and a newer one might differ.
      if (view?.accountId && view.revision !== null) {
        await act(host().catalogResolve({ accountId: view.accountId, revision: view.revision, itemId, choice }));
      }
    },
    // The account comes from the changed tool itself, so this needs neither `basis` nor a loaded
    // view.
    keep: ({ accountId, itemId }: ChangedTool) => act(host().catalogResolve({ accountId, revision: 0, itemId, choice: 'local' })),
    async signIn(itemId: string, name: string): Promise<void> {
      const on = await basis();
      if (!on) return;
      toast(finishInBrowser(name));
      // Set before the request and cleared after it and the look that follows, so the row says
      // that it waits for the browser, and hides its sign-in button, for that whole time.
      setSigningIn(itemId);
      await act(host().catalogAuthorize({ ...on, itemId }));
      setSigningIn(null);
    },
  };
}

type Tools = ReturnType<typeof useAccountTools>;

function Choice({ item, view, choose }: { item: CatalogEdit; view: CatalogView; choose: Tools['choose'] }) {
  // `item` is the person's own wish where there is one, so the account's side has to be looked up
  // again. A wish to switch off a tool that the account has on reads "Here: Off. In your account:
  // On." An item that the account does not list reads as removed.
  const theirs = view.items.find(({ id }) => id === item.id);
  return (
    <>
      <p>{t('Here: {here}. In your account: {there}.', { here: wishText(item), there: theirs ? wishText(theirs) : t('Removed') })}</p>
      <div className="av-row is-wrapping av-setitem__choice">
        <button type="button" className="av-btn is-small" onClick={() => void choose(item.id, 'local')}>
          {t('Use what is here')}
        </button>
        <button type="button" className="av-btn is-small" onClick={() => void choose(item.id, 'remote')}>
          {t('Use what is in the account')}
        </button>
      </div>
    </>
  );
}

function Tool({ item, view, tools }: { item: CatalogEdit; view: CatalogView; tools: Tools }) {
  const { id, enabled } = item;
  // A wish to delete carries no descriptor, and such an item is still shown while it is in
  // conflict. Its name and icon then come from the account's copy, so the account must list the
  // item with a descriptor.
  const descriptor = item.descriptor ?? view.items.find((one) => one.id === id)!.descriptor!;
  const { kind } = descriptor;
  const name = nameOf(descriptor);
  const { applyStatus } = view.applications[id] ?? {};
  const waits = tools.signingIn === id;
  // Waiting for the browser goes before any stored status. A tool that is switched off shows no
  // status, since how it was set up here does not matter then.
  const state = waits ? msg('Waiting for the browser') : enabled && applyStatus && STATES[applyStatus];
  // While the two sides disagree, the choice takes the place of the status, the switch and the
  // remove button, so no new change is made on top of an open question.
  const isOpen = view.conflicts.includes(id);
  const [isLeaving, setLeaving] = useState(false);
  return (
    <li className="av-setitem">
      {kind === 'connection' ? (
        <ServiceMark id={descriptor.provider} name={name} />
      ) : (
        <span className="av-servicemark is-sign" aria-hidden>
          <Icon name={ICONS[kind]} />
        </span>
      )}
      <div className="av-grow">
        <b dir="auto">{name}</b>
        {isOpen ? <Choice item={item} view={view} choose={tools.choose} /> : state && <p role="status">{t(state)}</p>}
      </div>
      {!isOpen && (
        <>
          {kind === 'connection' && enabled && applyStatus === 'credential-required' && !waits && (
            <button type="button" className="av-btn is-small" aria-label={`${t('Sign in')}${t(': ')}${name}`} onClick={() => void tools.signIn(id, name)}>
              {t('Sign in')}
            </button>
          )}
          <IconButton icon="trash" label={t('Remove {name}', { name })} onClick={() => setLeaving(true)} />
          <ConfirmDialog
            open={isLeaving}
            danger
            title={t('Remove {name}? The agent stops using its tools.', { name })}
            message={t('These skills and apps follow you to every computer where you are signed in.')}
            confirm={t('Remove')}
            onCancel={() => setLeaving(false)}
            onConfirm={() => {
              setLeaving(false);
              // Removing is a change like any other: the item keeps its id, is marked deleted and
              // loses its descriptor. The switch below sends the whole item with only `enabled`
              // replaced.
              void tools.change({ id, deleted: true, enabled: false, descriptor: null });
            }}
          />
          <Switch label={t('Enable {name}', { name })} checked={enabled} onChange={(on) => void tools.change({ ...item, enabled: on })} />
        </>
      )}
    </li>
  );
}

/** Somebody has changed here what the account had set up: until they say what it is, nothing else is. */
const Changed = ({ tool, keep }: { tool: ChangedTool; keep: Tools['keep'] }) => {
  const isSkill = tool.kind === 'skill';
  // A skill carries its own name, while for a connection the field holds the provider, which
  // serviceName turns into words.
  const name = isSkill ? tool.name : serviceName(tool.name);
  return (
    <li>
      <SettingsRow
        name={<bdi>{name}</bdi>}
        description={t(
          isSkill
            ? 'This skill came from your account and was changed on this computer. Your other account tools wait until you keep it as your own.'
            : 'This connection came from your account and was changed on this computer. Your other account tools wait until it is removed here.',
        )}
        control={
          <button type="button" className="av-btn is-small" onClick={() => void keep(tool)}>
            {t(isSkill ? 'Keep as my own' : 'Remove')}
          </button>
        }
      />
    </li>
  );
};

/** Apps to sign in to, and the skills that ship with the application. */
function AddTool({ shown, providers, tools }: { shown: CatalogEdit[]; providers: string[]; tools: Tools }) {
  const id = useId();
  const [skills, setSkills] = useState<SkillRow[]>([]);
  // Read once when the row appears. A refused request is swallowed and leaves the list empty.
  useEffect(() => {
    host()
      .skillsList()
      .then(
        (rows) => setSkills(rows.filter(({ source }) => source === 'bundled')),
        () => {},
      ); // then only apps are offered
  }, []);
  // Compared by name, because each added tool gets a new random id and ids could not show that it
  // is there already. With "house-letters" in the list, a shipped skill of that name is not
  // offered.
  const taken = new Set(shown.map(({ descriptor }) => descriptor && nameOf(descriptor)));
  // Each option carries its whole descriptor as JSON, which the select parses again when one is
  // picked. The filter makes a new array, so the sort does not disturb the one passed in.
  const offer = (descriptors: ToolDescriptor[]) =>
    descriptors
      .filter((descriptor) => !taken.has(nameOf(descriptor)))
      .sort((a, b) => nameOf(a).localeCompare(nameOf(b)))
      .map((descriptor) => (
        <option key={nameOf(descriptor)} value={JSON.stringify(descriptor)}>
          {nameOf(descriptor)}
        </option>
      ));
  // A new tool starts switched on and goes through the same `change` as an edit. The select's
  // value is fixed at "", so it falls back to its prompt after each pick and the list shows the
  // result.
  const add = (descriptor: ToolDescriptor) => tools.change({ id: crypto.randomUUID(), deleted: false, enabled: true, descriptor });
  return (
    <li>
      <SettingsRow
        name={<label htmlFor={id}>{t('Add to your account')}</label>}
        control={
          <select id={id} className="av-input" value="" onChange={({ target }) => void add(JSON.parse(target.value))}>
            <option value="">{t('Choose a skill or an app')}</option>
            <optgroup label={t('Skills')}>{offer(skills.map(({ name }) => ({ kind: 'skill', name, source: { type: 'builtin', id: name } })))}</optgroup>
            <optgroup label={t('Connectors')}>{offer(providers.map((provider) => ({ kind: 'connection', provider, scopes: [] })))}</optgroup>
          </select>
        }
      />
    </li>
  );
}

export function AccountSync() {
  const tools = useAccountTools();
  const { view } = tools;
  // Until the first view arrives there is only the heading with its reload button. The row for
  // adding tools needs an account id as well, because `basis` sends nothing without one.
  const shown = view ? shownItems(view) : [];
  const phase = view && PHASES[view.phase];
  return (
    <SettingsBlock
      id="account-sync"
      title={t('Account sync')}
      hint={
        <>
          {t('These skills and apps follow you to every computer where you are signed in.')} <span role="status">{phase && t(phase)}</span>
        </>
      }
      action={
        <button type="button" className="av-btn" onClick={() => void tools.refresh()}>
          {t('Reload')}
        </button>
      }
    >
      {view && (
        <ul className="av-setcard" aria-label={t('Account sync')}>
          {view.changed.map((tool) => (
            <Changed key={tool.itemId} tool={tool} keep={tools.keep} />
          ))}
          {shown.map((item) => (
            <Tool key={item.id} item={item} view={view} tools={tools} />
          ))}
          {view.accountId && <AddTool shown={shown} providers={view.providers ?? []} tools={tools} />}
        </ul>
      )}
    </SettingsBlock>
  );
}
