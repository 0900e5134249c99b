/** What the account's other computers may do here, and the way to them. */
import type { RemoteDevice, RemoteSettings } from '@agent-vantle/contract';
import { SettingsBlock, SettingsRow } from '@agent-vantle/ui';
import { useEffect, useState } from 'react';
import { host, SITE } from '../bridge';
import { hostErrorText } from '../host-errors';
import { t } from '../i18n';
import { needsScreenAccess } from '../remote-setup';
import { Card, SwitchRow, useRegularly } from './controls';

/**
 * Milliseconds between two looks while no setup is pending. RemotePage hands it to useRegularly,
 * so a computer that comes online shows up without a press on Refresh.
 */
const LOOK_MS = 15_000;
/** The person is in the system's settings now and expects the answer here. */
const SETUP_LOOK_MS = 3_000;
/**
 * Goes to the input as maxLength, which counts UTF-16 units: an emoji takes two or more of the 40.
 * The browser holds typing to it, but does not cut a longer name that is already stored.
 */
const LONGEST_NAME = 40;

/**
 * Taken from the signature of the bridge, so a kind that remotePermission does not accept fails to
 * compile here.
 */
type Permission = Parameters<ReturnType<typeof host>['remotePermission']>[0];
/**
 * Partial, because a row sends just the one field it changes. Fields that the host reports, such
 * as controlAvailable, are left out and cannot be sent by mistake.
 */
type Change = Partial<Pick<RemoteSettings, 'host' | 'control' | 'webControl' | 'awake' | 'name'>>;

interface MainProps {
  /**
   * Null until the first answer. A later look that fails keeps the last answer, so this does not
   * go back to null.
   */
  settings: RemoteSettings | null;
  onChange(change: Change): void;
  onPermission(kind: Permission): void;
}

/**
 * The buttons only name a kind of permission; RemotePage does the asking. The third step goes once
 * controlAvailable is true, while the first two stay for as long as RemotePage draws this block.
 */
function MacSetup({ settings, onPermission }: Omit<MainProps, 'onChange'>) {
  // Called as a plain function, not used as a component: a component declared in here would be a
  // new type on every render, and React would mount its rows anew each time.
  const step = (name: string, description: string, label: string, kind: Permission, accent = false) => (
    <SettingsRow
      name={name}
      description={description}
      control={
        <button type="button" className={accent ? 'av-btn is-accent' : 'av-btn'} onClick={() => onPermission(kind)}>
          {label}
        </button>
      }
    />
  );
  return (
    <SettingsBlock
      title={t('Finish setup on this Mac')}
      hint={t('macOS asks for your permission before your other computers can see this screen. Until then, anyone who connects sees nothing.')}
    >
      <Card>
        {step(
          t('1. Allow screen recording'),
          t(
            'Press Allow. In the window that opens, turn on Agent Vantle under Screen & System Audio Recording. If it is not in the list, press + and add Agent Vantle from Applications.',
          ),
          t('Allow'),
          'screen',
          true,
        )}
        {step(t('2. Reopen Agent Vantle'), t('macOS applies the change after Agent Vantle reopens. Your chats stay as they are.'), t('Reopen now'), 'relaunch')}
        {!settings?.controlAvailable &&
          step(
            t('3. Allow control (optional)'),
            t('Only needed to use the mouse and keyboard of this Mac from another computer: turn on Agent Vantle under Accessibility.'),
            t('Allow'),
            'accessibility',
          )}
      </Card>
    </SettingsBlock>
  );
}

/**
 * Three outcomes. With controlAvailable there is a working switch; without it, macOS gets a button
 * that asks for the accessibility permission, since a person can grant it there, and other
 * platforms get the switch disabled.
 */
function ControlRow({ settings, onChange, onPermission }: MainProps & { settings: RemoteSettings }) {
  const { controlAvailable, controlNote, control } = settings;
  const name = t('Also allow control');
  // A controlNote from the host explains best why control is missing, so it comes before the
  // general sentence. It is not looked at when control is available.
  const description = controlAvailable
    ? t('They can use the mouse and keyboard here, copy and paste between the two computers, and send files to Downloads.')
    : controlNote
      ? hostErrorText(controlNote)
      : t('Not available on this computer yet.');
  // The switch shows the stored control value even while disabled, so a choice made earlier stays
  // visible.
  if (controlAvailable || host().platform !== 'darwin')
    return <SwitchRow name={name} description={description} checked={control} disabled={!controlAvailable} onChange={(on) => onChange({ control: on })} />;
  return (
    <SettingsRow
      name={name}
      description={description}
      control={
        <button type="button" className="av-btn" onClick={() => onPermission('accessibility')}>
          {t('Allow in System Settings')}
        </button>
      }
    />
  );
}

/**
 * The text being typed lives here, apart from the stored name, so that nothing is sent for each
 * key.
 */
function NameRow({ settings, onChange }: Pick<MainProps, 'settings' | 'onChange'>) {
  const stored = settings?.name ?? '';
  const [name, setName] = useState(stored);
  // Runs only when the stored name differs from the last one. The regular looks mostly bring the
  // same name, and a half-typed text survives them; a new name from the host replaces the draft.
  useEffect(() => setName(stored), [stored]);
  // Called on blur and on Enter, but not on an Enter that ends an input method's composition, as
  // that one only picks a word.
  const save = () => {
    const text = name.trim();
    // With "Desk" stored, " Desk " trims to the same name and an empty field to nothing: neither
    // is sent, and the field shows "Desk" again. " Desk 2 " is sent as "Desk 2".
    if (text && text !== stored) onChange({ name: text });
    else setName(stored);
  };
  return (
    <SettingsRow
      name={t('Name of this computer')}
      description={t('Shown on your other computers.')}
      control={
        <input
          className="av-input"
          dir="auto"
          aria-label={t('Name of this computer')}
          maxLength={LONGEST_NAME}
          value={name}
          onChange={(event) => setName(event.target.value)}
          onBlur={save}
          onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && save()}
        />
      }
    />
  );
}

/**
 * Rows build on each other: without settings the first switch is off and disabled, the rows under
 * it need viewing to be on, and the one for web browsers needs control both switched on and
 * available.
 */
function ThisComputer(props: MainProps) {
  const { settings, onChange } = props;
  // The field host is renamed because the imported function host has that name. All three are
  // undefined while settings is null, hence the comparison with true for the first switch.
  const { host: viewing, control, controlAvailable } = settings ?? {};
  // A missing value is read differently by two switches: webControl counts as off unless it is
  // true, awake counts as on unless it is false.
  return (
    <Card>
      <SwitchRow
        name={t('Allow my other computers to view this one')}
        description={t(
          'Computers signed in to the same account can see this screen and your chats, stop a task and answer an approval. A bar at the top of the screen shows while anyone is watching, with a button to disconnect.',
        )}
        checked={viewing === true}
        disabled={!settings}
        onChange={(on) => onChange({ host: on })}
      />
      {settings && viewing && (
        <>
          <ControlRow {...props} settings={settings} />
          {control && controlAvailable && (
            <SwitchRow
              name={t('Also allow control from a web browser')}
              description={t('From {site}, signed in to this account, in any browser: mouse, keyboard and the chats. Off: a web browser can only view.', {
                site: new URL(SITE).host,
              })}
              checked={settings.webControl === true}
              onChange={(on) => onChange({ webControl: on })}
            />
          )}
          <SwitchRow
            name={t('Keep this computer awake')}
            description={t(
              'While viewing is allowed and Agent Vantle is open, this computer does not go to sleep, so you can reach it from elsewhere. The screen can still turn off.',
            )}
            checked={settings.awake !== false}
            onChange={(on) => onChange({ awake: on })}
          />
        </>
      )}
      <NameRow settings={settings} onChange={onChange} />
    </Card>
  );
}

/**
 * A function, so that the text is translated when it is needed and not once when the module loads.
 */
const notSent = () => t('The wake request could not be sent. Try again.');

/**
 * Gives a text to show for each outcome. A rejected call becomes null and ends in notSent, as does
 * a refusal without a message; a refusal with one goes through hostErrorText.
 */
async function wake(agentId: string): Promise<string> {
  const answer = await host()
    .remoteWake(agentId)
    .catch(() => null);
  if (!answer?.ok) return answer?.message ? hostErrorText(answer.message) : notSent();
  // An ok answer alone is not enough: with neighbours at 0 no computer could pass the signal on,
  // so the person is told to open one. From 1 upwards the wake counts as sent.
  return answer.neighbours > 0
    ? t('Wake sent. It works when another of your computers is on the same network; give it a minute.')
    : t('No other computer of yours is online to send the wake signal. Open Agent Vantle on a computer on the same network.');
}

/**
 * Null devices mean that no answer came yet and show "Looking..."; an empty list shows that none
 * allows viewing. Both offer Refresh.
 */
function OtherComputers({ devices, onRefresh }: { devices: RemoteDevice[] | null; onRefresh(): void }) {
  // The last wake text for each agentId, so that several computers can be woken side by side. It
  // shows only while the device is offline, since "Online" comes first.
  const [woken, setWoken] = useState<Readonly<Record<string, string>>>({});
  // Builds on the newest texts. Two wakes can overlap, and a copy taken at render time would drop
  // the text of the other one.
  const tell = (agentId: string, text: string) => setWoken((texts) => ({ ...texts, [agentId]: text }));
  const onWake = async (agentId: string) => {
    tell(agentId, t('Sending...'));
    tell(agentId, await wake(agentId));
  };
  // The click's detail is its count: 0 from the keyboard, 1 for a first click, 2 for the second of
  // a double click. Only the first two get through.
  return (
    <SettingsBlock
      title={t('Your other computers')}
      hint={t('Computers that allow viewing. One that is asleep can be woken when another of your computers is on its network.')}
    >
      <Card>
        {devices?.map(({ agentId, name, online, canWake }) => (
          <SettingsRow
            key={agentId}
            name={<span dir="auto">{name}</span>}
            description={<span role="status">{online ? t('Online') : woken[agentId] || t(canWake ? 'Asleep or closed' : 'Offline')}</span>}
            control={
              (online || canWake) && (
                <button
                  type="button"
                  className="av-btn"
                  aria-label={`${t(online ? 'View' : 'Wake')}: ${name}`}
                  // A double click wants one window, not a second viewer who is turned away.
                  onClick={({ detail }) => void (detail < 2 && (online ? host().remoteConnect(agentId, name) : onWake(agentId)))}
                >
                  {t(online ? 'View' : 'Wake')}
                </button>
              )
            }
          />
        ))}
        {!devices?.length && (
          <SettingsRow
            name={t(devices ? 'No other computer allows viewing right now' : 'Looking...')}
            description={t('On the other computer, open Settings, Remote access and turn on viewing.')}
            control={
              <button type="button" className="av-btn" onClick={onRefresh}>
                {t('Refresh')}
              </button>
            }
          />
        )}
      </Card>
    </SettingsBlock>
  );
}

/**
 * Holds what the host last answered and passes it down; the parts hand changes, permissions and
 * refreshes back up to here.
 */
export function RemotePage() {
  const [settings, setSettings] = useState<RemoteSettings | null>(null);
  const [devices, setDevices] = useState<RemoteDevice[] | null>(null);
  // Skips an empty answer, so that a failed look does not blank settings that are already shown.
  const take = (answer: RemoteSettings | null | undefined) => answer && setSettings(answer);
  async function load(): Promise<void> {
    const none = () => null;
    // Each call catches its own failure, so one cannot spoil the other's answer. Failed settings
    // keep the old ones, but failed devices become an empty list, which reads as no computer
    // allowing viewing.
    const [answer, computers] = await Promise.all([
      host().remoteSettings().catch(none),
      host()
        .remoteDevices()
        .catch(() => []),
    ]);
    take(answer);
    setDevices(computers);
  }
  // Worked out from the latest settings on every render: once a look finds the access granted, the
  // setup block goes and the interval returns from 3 to 15 seconds.
  const needsSetup = needsScreenAccess(settings);
  useRegularly(needsSetup ? SETUP_LOOK_MS : LOOK_MS, () => void load());

  // Nothing is set ahead of the answer: a switch moves when take receives the settings that the
  // host returns.
  const change = (patch: Change) =>
    void host()
      .remoteSetSettings(patch)
      .then(take, () => undefined); // what is shown is what holds
  // A failed request is passed over, since the next look shows the real state. Only accessibility
  // is looked up at once; the other kinds wait for the regular look.
  const permit = async (kind: Permission) => {
    await host()
      .remotePermission(kind)
      .catch(() => false);
    if (kind === 'accessibility') await load();
  };
  return (
    <>
      {needsSetup && <MacSetup settings={settings} onPermission={(kind) => void permit(kind)} />}
      <ThisComputer settings={settings} onChange={change} onPermission={(kind) => void permit(kind)} />
      <OtherComputers devices={devices} onRefresh={() => void load()} />
    </>
  );
}
