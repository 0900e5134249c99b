/** The window that shows another computer of the account: its screen, its chats and, when it allows that, a hand on it. */
import type { SignalMessage } from '@agent-vantle/contract';
import { openPage, part, query, t } from '../page';
import { addCandidate, CONTROL_CHANNEL, type FromViewer, heard, speakOn } from '../protocol';
import { createChatList } from './chats';
import { createInputQueue, followInput } from './input';
import { sendFile } from './send-file';

const NOTE_MS = 4000;
const CONTROL_NOTE_MS = 5000;
const ANSWER_MS = 45_000;
const CLIPBOARD_MS = 1500;
const ENDED_THERE = 'The other computer ended the connection.';

const { avRemote } = window;
const name = query.get('name') || 'Computer';

const stage = part('stage');
const picture = part<HTMLVideoElement>('picture');
const statusText = part('status');
const noteText = part('note');
const controlButton = part<HTMLButtonElement>('control');
const fileButton = part<HTMLButtonElement>('send');
const filePicker = part<HTMLInputElement>('files');
const chatsButton = part<HTMLButtonElement>('toggle');
const screenPicker = part<HTMLSelectElement>('screen');

/**
 * These variables are the whole state of the connection. Ended and answered go from false to true
 * once and stay there; canControl is what the other computer permits, controlling what the person
 * has switched on.
 */
let peer: RTCPeerConnection | null = null;
let channel: RTCDataChannel | null = null;
let ended = false;
let answered = false;
let canControl = false;
let controlling = false;
/**
 * Candidates that came before the answer was applied; a peer connection rejects them without a
 * remote description.
 */
let early: object[] = [];

/**
 * The channel is looked up at each post, because it does not exist until start has made it.
 */
const { post } = speakOn<FromViewer>(() => channel);
const input = createInputQueue({ send: (ev) => post({ type: 'input', ev }), onFrame: requestAnimationFrame });
const showChats = createChatList(part('chats'), post);

function showStatus(text: string): void {
  statusText.textContent = text;
  statusText.hidden = !text;
}

let hiding: ReturnType<typeof setTimeout> | undefined;
/** Without a time it stays until the next one. */
function note(text: string, ms = NOTE_MS): void {
  // The timer of the note before would otherwise hide this one too early.
  clearTimeout(hiding);
  noteText.textContent = text;
  noteText.hidden = false;
  if (ms)
    hiding = setTimeout(() => {
      noteText.hidden = true;
    }, ms);
}

/**
 * Asking for control is not enough: it stays off while the other computer forbids it or once the
 * connection has ended.
 */
function setControl(on: boolean): void {
  const was = controlling;
  controlling = on && canControl && !ended;
  controlButton.setAttribute('aria-pressed', String(controlling));
  controlButton.textContent = t(controlling ? 'Stop control' : 'Control');
  stage.classList.toggle('is-controlled', controlling);
  if (controlling) {
    picture.tabIndex = 0;
    picture.focus();
    // Keys and buttons still held are let go on the other computer, which would otherwise go on
    // seeing them pressed.
    note(t('Your mouse and keyboard now work on the other computer. Press Stop control to take them back.'), CONTROL_NOTE_MS);
  } else if (was) input.releaseAll();
}

/**
 * The first call decides the reason shown; later ones return at once. Tell is true when the other
 * side has yet to learn of the end.
 */
async function end(tell: boolean, reason = ''): Promise<void> {
  if (ended) return;
  // This comes before the peer is closed, since the releases it sends need an open channel.
  setControl(false);
  // Set before the first wait, so that the channel closing along with the peer does not start a
  // second end.
  ended = true;
  if (tell) await avRemote.send({ kind: 'bye' }).catch(() => false);
  peer?.close();
  picture.srcObject = null;
  for (const button of [controlButton, fileButton]) button.hidden = true;
  showStatus(t(reason || 'Disconnected.', { name }));
  // Without a reason it was the person who disconnected, and the window goes. Otherwise it stays
  // so that the reason can be read.
  if (tell && !reason) await avRemote.close();
}

function takeCaps(allowed: boolean, reason: unknown): void {
  canControl = allowed;
  for (const button of [controlButton, fileButton]) button.hidden = !allowed;
  // Permission can be withdrawn in the middle of control, so what is held must be released here as
  // well.
  if (!allowed) setControl(false);
  if (!allowed && typeof reason === 'string' && reason) note(t(reason));
}

function takeScreens(list: unknown[], current: unknown): void {
  const screens = (list as { id: unknown; name: unknown }[]).filter((screen) => typeof screen?.id === 'string');
  screenPicker.replaceChildren(...screens.map(({ id, name: label }) => new Option(String(label), String(id), false, id === current)));
  // With fewer than two screens there is nothing to choose.
  screenPicker.hidden = screens.length < 2;
}

function hear(data: unknown): void {
  const message = heard(data);
  if (ended || !message) return;
  // Values from the other side are checked before use: control must be exactly true, and a
  // clipboard text is taken over only while controlling.
  if (message.type === 'sessions' && Array.isArray(message.rows)) showChats(message.rows);
  else if (message.type === 'caps') takeCaps(message.control === true, message.reason);
  else if (message.type === 'clip' && controlling && typeof message.text === 'string') void avRemote.viewClipboardSet(message.text);
  else if (message.type === 'locked')
    showStatus(message.on === true ? t('The other computer is locked. Sign in on it to see its screen again; your chats stay available on the right.') : '');
  else if (message.type === 'screens' && Array.isArray(message.list)) takeScreens(message.list, message.current);
}

async function signal(message: SignalMessage): Promise<void> {
  if (ended || !peer) return;
  if (message.kind === 'answer' && message.sdp && !answered) {
    // Marked before the wait, so that a second answer arriving meanwhile is ignored.
    answered = true;
    await peer.setRemoteDescription({ type: 'answer', sdp: message.sdp });
    // The description is in place now, so the candidates held back can be added in the order they
    // came.
    const held = early;
    early = [];
    for (const candidate of held) await addCandidate(peer, candidate);
  } else if (message.kind === 'ice' && message.candidate) {
    if (peer.remoteDescription) await addCandidate(peer, message.candidate);
    else early.push(message.candidate);
  } else if (message.kind === 'bye') await end(false, String(message.reason || ENDED_THERE));
}

function followConnection(connection: RTCPeerConnection): void {
  connection.ontrack = ({ streams, track }) => {
    picture.srcObject = streams[0] ?? new MediaStream([track]);
    showStatus('');
  };
  connection.onicecandidate = ({ candidate }) => {
    // A null candidate merely says that the search is over, and there is nothing to send.
    if (candidate) void avRemote.send({ kind: 'ice', candidate: candidate.toJSON() });
  };
  connection.onconnectionstatechange = () => {
    const { connectionState } = connection;
    // A failed connection ends the session, while a disconnected one may still recover and just
    // changes the status.
    if (connectionState === 'failed') void end(true, 'The connection failed. Check that both computers are online and try again.');
    else if (connectionState === 'disconnected') showStatus(t('Connection lost, reconnecting...'));
    else if (connectionState === 'connected') showStatus('');
  };
}

async function start(): Promise<void> {
  const connection = new RTCPeerConnection({ iceServers: (await avRemote.ice()) as RTCIceServer[] });
  peer = connection;
  // The video and the channel must be there before the offer is created, or the offer would not
  // contain them.
  connection.addTransceiver('video', { direction: 'recvonly' });
  channel = connection.createDataChannel(CONTROL_CHANNEL);
  channel.onmessage = ({ data }) => hear(data);
  channel.onopen = () => post({ type: 'sessions' });
  channel.onclose = () => void end(false, ENDED_THERE);
  followConnection(connection);
  // Listening begins before the offer leaves, so that a quick answer is not missed.
  avRemote.onSignal((message) => void signal(message).catch(() => end(true, 'Could not start the connection.')));
  await connection.setLocalDescription(await connection.createOffer());
  const taken = await avRemote.send({ kind: 'offer', sdp: connection.localDescription!.sdp, name: query.get('self') || 'Computer' });
  // The answer, or the end, may have come while the offer was being sent, and its status must not
  // be overwritten.
  if (!answered && !ended) showStatus(t(taken ? 'Waiting for {name} to answer...' : 'Could not reach {name}.', { name }));
  setTimeout(() => !answered && void end(true, '{name} did not answer. Check that it is on and allows viewing.'), ANSWER_MS);
}

async function sendFiles(files: File[]): Promise<void> {
  for (const file of files) {
    // Checked again for each file, because permission or the connection may have gone during the
    // one before.
    if (!canControl || !peer || ended) {
      note(t('The other computer allows viewing only.'));
      return;
    }
    // A time of 0 keeps the progress on the page until the outcome replaces it.
    const outcome = await sendFile(peer, file, (percent) => note(t('Sending {name}: {percent}%', { name: file.name, percent }), 0));
    if (outcome === 'saved') note(t('Sent {name}. It is in Downloads, Agent Vantle remote, on the other computer.', { name: file.name }));
    else note(t(outcome === 'refused' ? 'The other computer did not accept {name}.' : 'Could not send {name}.', { name: file.name }));
  }
}

function followDrops(): void {
  const mark = (over: boolean) => stage.classList.toggle('is-target', over);
  stage.addEventListener('dragover', (event) => {
    // Cancelling the event makes the stage accept the drop. When it is left alone, the listener in
    // openPage shows that nothing can be dropped.
    if (!canControl || !event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    mark(true);
  });
  stage.addEventListener('dragleave', () => mark(false));
  stage.addEventListener('drop', ({ dataTransfer }) => {
    mark(false);
    if (canControl) void sendFiles([...(dataTransfer?.files ?? [])]);
  });
}

document.title = `${name} - Agent Vantle remote`;
part('name').textContent = name;
part('name').title = name;
followDrops();
followInput(picture, input, () => controlling);
controlButton.addEventListener('click', () => setControl(!controlling));
fileButton.addEventListener('click', () => filePicker.click());
filePicker.addEventListener('change', () => {
  // The files are copied first, because clearing the value empties the list. Without the clearing,
  // picking the same file again would bring no change event.
  const picked = [...(filePicker.files ?? [])];
  filePicker.value = '';
  void sendFiles(picked);
});
chatsButton.addEventListener('click', () => {
  const panel = part('panel');
  panel.hidden = !panel.hidden;
  chatsButton.textContent = t(panel.hidden ? 'Show chats' : 'Hide chats');
  chatsButton.setAttribute('aria-pressed', String(!panel.hidden));
});
screenPicker.addEventListener('change', () => post({ type: 'screen', id: screenPicker.value }));
// The first press disconnects; once the connection has ended, it closes the window.
part('disconnect').addEventListener('click', () => void (ended ? avRemote.close() : end(true)));
setInterval(async () => {
  const text = controlling ? await avRemote.viewClipboard().catch(() => null) : null;
  // Control may have been given back while the clipboard was being read, so it is checked a second
  // time.
  if (text && controlling) post({ type: 'clip', text });
}, CLIPBOARD_MS);
// The words are loaded before start, so that its first status is already in the person's language.
openPage()
  .then(start)
  .catch(() => end(true, 'Could not start the connection.'));
