/** The bar on a computer that is being watched: it shows who watches, sends the screen, and speaks for the viewer with the main process. */
import type { InputEvent, RemoteAct, RemoteCaps, SignalMessage } from '@agent-vantle/contract';
import { openPage, part, query, t } from '../page';
import { addCandidate, FILE_CHANNELS, type FromHost, heard, speakOn } from '../protocol';
import { receiveFile } from './receive-file';

const SESSIONS_MS = 3000;
const LOOK_MS = 1500;
/** A viewer that has vanished without a word must not keep others out. */
const CONNECTING_MS = 60_000;
/**
 * The most that is captured: a larger screen is scaled down to fit.
 */
const PICTURE = { maxWidth: 2560, maxHeight: 1440, maxFrameRate: 30 };

const { avRemote } = window;
const peerName = query.get('peer') || 'another computer';
const status = part('status');
const show = (text: string) => {
  status.textContent = text;
  status.title = text;
};
/** Where there is too little room the name is cut, never what its bearer does here. */
function showPeer(sentence: string): void {
  // A line break stands in for the name, so splitting gives the text on either side of it in any
  // language's word order. "{name} is viewing this screen" gives an empty part and " is viewing
  // this screen". The bdi element keeps a name written from right to left from reordering the
  // sentence.
  const parts = t(sentence, { name: '\n' }).split('\n');
  const [before, after] = parts.map((text) => Object.assign(document.createElement('span'), { textContent: text }));
  const name = Object.assign(document.createElement('bdi'), { textContent: peerName });
  status.replaceChildren(before!, name, after!);
  status.title = parts.join(peerName);
}
const showViewing = () => showPeer(caps.control ? '{name} is viewing and controlling this screen' : '{name} is viewing this screen');

let peer: RTCPeerConnection | null = null;
let control: RTCDataChannel | null = null;
/**
 * No control until the main process has said otherwise. Input and clipboard texts from the viewer
 * are checked against this at the moment they arrive.
 */
let caps: RemoteCaps = { control: false, locked: false, reason: null };
let screens: { id: string; name: string }[] = [];
let current = '';
let wasConnected = false;
/**
 * Set once and not taken back. Work that was waiting when the session ended looks at it before
 * going on.
 */
let ended = false;
/** What came before the viewer's offer was in place, and would be lost on the connection. */
let early: SignalMessage[] | null = [];
/**
 * The channel is looked up through a function, because it exists only after the viewer's
 * connection has brought it.
 */
const { post } = speakOn<FromHost>(() => control);

/** Nothing of the screen leaves this computer any more. */
function hangUp(): void {
  // Closing a connection does not stop the tracks it was sending, so the capture is stopped by
  // itself.
  for (const { track } of peer?.getSenders() ?? []) track?.stop();
  peer?.close();
}

/**
 * May be called from several places at once, such as the button, a lost channel and a goodbye;
 * only the first call acts. Failures of the first two messages are swallowed, so that the capture
 * still stops and the window still closes. The argument says whether the viewer is yet to be told.
 */
async function end(tell: boolean): Promise<void> {
  if (ended) return;
  ended = true;
  await avRemote.release().catch(() => false);
  if (tell) await avRemote.send({ kind: 'bye' }).catch(() => false);
  hangUp();
  await avRemote.close();
}

/**
 * Stops the picture at once, but leaves the text on the bar for the given time before closing. The
 * viewer gets the reason here, hence end(false) later. That call still works because ended is not
 * set here.
 */
async function giveUp(text: string, reason: string, afterMs: number): Promise<void> {
  if (ended) return;
  hangUp();
  show(t(text));
  setTimeout(() => void end(false), afterMs);
  await avRemote.send({ kind: 'bye', reason }).catch(() => false);
}

async function capture(screen: string): Promise<MediaStreamTrack> {
  const video = { mandatory: { chromeMediaSource: 'desktop', chromeMediaSourceId: screen, ...PICTURE } };
  // Only pages of a desktop application know a screen by name.
  const stream = await navigator.mediaDevices.getUserMedia({ audio: false, video } as MediaStreamConstraints);
  const [track] = stream.getVideoTracks();
  // Text stays legible; fewer pictures a second do no harm.
  track!.contentHint = 'detail';
  return track!;
}

const tellScreens = () => post({ type: 'screens', list: screens, current });

async function tellSessions(): Promise<void> {
  post({ type: 'sessions', rows: await avRemote.sessions().catch(() => []) });
}

/**
 * Ignores a screen that is already shown or not in the list sent to the viewer. The new track is
 * captured before the old one is stopped, so a failed capture leaves the running picture alone.
 */
async function changeScreen(id: unknown): Promise<void> {
  const sender = peer?.getSenders().find(({ track }) => track?.kind === 'video');
  if (!sender || id === current || !screens.some((screen) => screen.id === id)) return;
  const old = sender.track;
  const track = await capture(id as string);
  // The session may have ended during the capture. No sender holds the new track yet, so hangUp
  // could not have stopped it.
  if (ended) return track.stop();
  await sender.replaceTrack(track);
  old?.stop();
  current = id as string;
  tellScreens();
}

/**
 * Carries out what the viewer asks for over the control channel. Input and clipboard texts are
 * dropped without an answer while control is not allowed. After a stop or an approval the sessions
 * are sent again, whether it worked or not.
 */
function hear(data: unknown): void {
  const message = heard(data);
  switch (message?.type) {
    case 'sessions':
      void tellSessions();
      break;
    case 'screen':
      // The old screen stays when the new one can't be had.
      changeScreen(message.id).catch(() => {});
      break;
    case 'input':
      if (caps.control) void avRemote.input(current, message.ev as InputEvent[]);
      break;
    case 'clip':
      if (caps.control && typeof message.text === 'string') void avRemote.hostClipboardSet(message.text);
      break;
    case 'stop':
    case 'approval':
      void avRemote
        .act(message as unknown as RemoteAct)
        .catch(() => false)
        .then(tellSessions);
  }
}

/**
 * Sorts channels by label: those with the file prefix each carry a file, and any other becomes the
 * control channel. The permission is handed over as a function, so receiveFile can ask for its
 * present value instead of the one at the start.
 */
function takeChannel(channel: RTCDataChannel): void {
  if (channel.label.startsWith(FILE_CHANNELS)) {
    receiveFile(channel, { allowed: () => caps.control, file: avRemote.file });
    return;
  }
  control = channel;
  channel.onmessage = ({ data }) => hear(data);
  // A viewer that has signed out can say goodbye in no other way.
  channel.onclose = () => void end(false);
  // Gives the viewer the whole state at once, since messages posted before the channel was there
  // had nowhere to go.
  const greet = () => {
    tellScreens();
    post({ type: 'caps', ...caps });
    if (caps.locked) post({ type: 'locked', on: true });
    void tellSessions();
  };
  // A channel that is already open fires no open event, so it is greeted directly.
  if (channel.readyState === 'open') greet();
  else channel.onopen = greet;
}

function followConnection(connection: RTCPeerConnection): void {
  connection.onicecandidate = ({ candidate }) => {
    if (candidate) void avRemote.send({ kind: 'ice', candidate: candidate.toJSON() });
  };
  // A disconnected connection may recover by itself, so only the viewer's hold on the input is
  // released. A failed or closed one ends the session.
  connection.onconnectionstatechange = () => {
    const { connectionState } = connection;
    if (connectionState === 'connected') {
      wasConnected = true;
      showViewing();
    } else if (connectionState === 'disconnected') void avRemote.release();
    else if (connectionState === 'failed' || connectionState === 'closed') void end(false);
  };
  connection.ondatachannel = ({ channel }) => takeChannel(channel);
}

/**
 * Candidates wait in the early list until the viewer's offer is set, as a connection can't take
 * them before. A goodbye is obeyed at once, even during the start.
 */
async function signal(message: SignalMessage): Promise<void> {
  if (message.kind === 'bye') await end(false);
  else if (message.kind === 'ice' && early) early.push(message);
  else if (message.kind === 'ice' && message.candidate && peer) await addCandidate(peer, message.candidate);
}

/** The person may allow more or less while somebody watches: both sides are to see what holds. */
async function followCaps(): Promise<void> {
  // Compares control and reason only. The locked state is kept from here because onLocked
  // maintains it, and an answer that was asked for earlier must not overwrite it.
  const now = await avRemote.caps().catch(() => null);
  if (ended || !now || (now.control === caps.control && now.reason === caps.reason)) return;
  caps = { ...now, locked: caps.locked };
  post({ type: 'caps', ...caps });
  if (wasConnected) showViewing();
}

function keepTelling(): void {
  setInterval(() => !ended && void tellSessions(), SESSIONS_MS);
  // The permissions are refreshed before the clipboard is looked at, so once control is withdrawn
  // its text is no longer read. An empty or failed reading sends nothing.
  setInterval(async () => {
    if (!ended) await followCaps();
    const text = ended || !caps.control ? null : await avRemote.hostClipboard().catch(() => null);
    if (text) post({ type: 'clip', text });
  }, LOOK_MS);
}

async function start(): Promise<void> {
  // Listening starts before the first wait, so that candidates arriving during the start are
  // collected rather than missed.
  avRemote.onSignal((message) => void signal(message));
  // Without a waiting offer nobody is there to be told, so the window just closes.
  const waiting = await avRemote.hostOffer();
  if (!waiting) return end(false);
  screens = await avRemote.screens();
  const [first] = screens;
  if (!first)
    return giveUp(
      'Screen recording is not allowed for Agent Vantle.',
      'That Mac does not allow screen recording yet. On the Mac, open Agent Vantle, Settings, Remote access and follow the steps there, then connect again.',
      6000,
    );
  current = first.id;
  caps = (await avRemote.caps()) ?? caps;
  avRemote.onLocked((locked) => {
    caps = { ...caps, locked };
    post({ type: 'locked', on: locked });
  });
  const connection = new RTCPeerConnection({ iceServers: (await avRemote.ice()) as RTCIceServer[] });
  peer = connection;
  followConnection(connection);
  // The track is added before the answer is created, so that the answer already includes the
  // picture.
  const track = await capture(current);
  connection.addTrack(track, new MediaStream([track]));
  const { offer, pending } = waiting;
  await connection.setRemoteDescription({ type: 'offer', sdp: 'sdp' in offer ? String(offer.sdp) : '' });
  await connection.setLocalDescription(await connection.createAnswer());
  await avRemote.send({ kind: 'answer', sdp: connection.localDescription!.sdp });
  // Candidates held by the main process come first, then those heard here. The list is set to null
  // before they are replayed; otherwise signal would put each one back into it.
  const held = [...pending, ...(early ?? [])];
  early = null;
  for (const message of held) await signal(message);
  // The connection can be up by now, and its text about viewing must not be replaced by one about
  // connecting.
  if (connection.connectionState !== 'connected') showPeer('{name} is connecting to this screen');
  // Ends the session after a minute only if it was never connected; a later interruption is
  // followConnection's to handle.
  setTimeout(() => !wasConnected && void end(true), CONNECTING_MS);
  keepTelling();
}

part('disconnect').addEventListener('click', () => void end(true));
openPage()
  .then(start)
  .catch(() => giveUp('The screen could not be shared.', 'The screen could not be shared.', 5000));
