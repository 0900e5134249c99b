/** The first way to carry a call: a room in which the vendor's voice is another participant. */
import { msg } from '../i18n';
import { type CallLine, type Session, textsOf, wait } from './transport';

/** Lies beside the page where the build has it: the page loads scripts from nowhere else. */
const ROOM_ENGINE = 'call-engine/call-machine-object-bundle.js';
/**
 * In seconds, as giveUp takes it; the timer multiplies it by 1000.
 */
const JOIN_S = 12;

interface Participant {
  local: boolean;
}

interface RoomEvents {
  'track-started': { participant: Participant | null; track: MediaStreamTrack };
  'participant-joined': { participant: Participant };
  'participant-left': { participant: Participant };
  'app-message': { data: unknown };
}

/** What is used of the video-call client. */
export interface RoomClient {
  on<Name extends keyof RoomEvents>(name: Name, handler: (event: RoomEvents[Name]) => void): unknown;
  join(options: { url: string }): Promise<unknown>;
  participants(): Record<string, Participant>;
  leave(): Promise<unknown>;
  destroy(): Promise<unknown>;
}

export type OpenRoom = (microphone: MediaStreamTrack) => Promise<RoomClient | null>;

/** Null where this build came without the engine that runs rooms. */
const openRoom: OpenRoom = async (microphone) => {
  const engine = new URL(ROOM_ENGINE, document.baseURI).href;
  // A HEAD request finds out whether the engine is there without loading it. A failed request
  // counts the same as a missing file, and the client library is imported only after this check.
  if (!(await fetch(engine, { method: 'HEAD' }).catch(() => null))?.ok) return null;
  const { default: client } = await import('@daily-co/daily-js');
  const dailyConfig = { avoidEval: true, callObjectBundleUrlOverride: engine };
  return client.createCallObject({ audioSource: microphone, videoSource: false, dailyConfig }) as unknown as RoomClient;
};

/**
 * Data from the room has no known shape, so each field is checked before use. A user's words count
 * only once they are final, which keeps interim versions of the same sentence out of the
 * transcript. The assistant's text is added as it comes.
 */
function caption(line: CallLine, data: unknown): void {
  const message = data as { label?: unknown; type?: unknown; data?: { text?: unknown; final?: unknown } } | null;
  const { text, final } = message?.data ?? {};
  if (message?.label !== 'rtvi-ai' || typeof text !== 'string' || !text) return;
  if (message.type === 'bot-transcription') line.add('assistant', text);
  else if (message.type === 'user-transcription' && final === true) line.add('user', text);
}

/** False when the call has to be carried in another way. */
export async function startRoom(line: CallLine, open: OpenRoom = openRoom): Promise<boolean> {
  const answer = await line.post('simli', { conversationId: line.conversationId });
  // Both cases are settled before textsOf, which would throw on a refusal. False sends the caller
  // on to another way.
  if (answer.status === 404 || answer.body.code === 'simli_busy') return false;
  const { roomUrl, sessionId } = textsOf(answer, 'roomUrl', 'sessionId');
  line.accept(answer.body);
  if (line.cancelled()) {
    line.abandon(sessionId);
    return true;
  }
  const room = await open(line.mic.getAudioTracks()[0]!);
  // Each step swallows its own failure, so destroy still runs when leave rejects. Without a room
  // both steps do nothing.
  const leave = async () => {
    await room?.leave().catch(() => undefined); // it may never have been entered
    await room?.destroy().catch(() => undefined);
    return undefined;
  };
  if (!room || line.cancelled()) {
    line.abandon(sessionId);
    await leave();
    // No engine gives false, so another way is tried. A cancelled start with a room gives true,
    // since there is nothing left to carry.
    return room !== null;
  }

  let session: Session | null = null;
  let noteJoined = () => {};
  const joined = new Promise<true>((resolve) => {
    noteJoined = () => resolve(true);
  });
  const isVoice = (participant: Participant | null) => participant !== null && !participant.local;
  // Reached from the event and from the look round after joining. A promise settles once, so a
  // second noteJoined changes nothing.
  const voiceIsHere = () => {
    if (session) line.live(session);
    noteJoined();
  };
  // The handlers are in place before join, so that nothing raised while entering is missed.
  room.on('track-started', ({ participant, track }) => {
    if (isVoice(participant) && track.kind === 'audio') line.play(track);
  });
  room.on('participant-joined', ({ participant }) => {
    if (isVoice(participant)) voiceIsHere();
  });
  room.on('participant-left', ({ participant }) => {
    if (isVoice(participant) && session && line.carries(session)) line.end(msg('The voice service ended the call.'));
  });
  room.on('app-message', ({ data }) => caption(line, data));

  // The clock starts before the join, so entering the room uses up part of it: after a join of 5 s
  // the voice has 7 s left to appear.
  const late = wait(JOIN_S * 1000).then(() => false);
  session = line.carry({ engine: 'simli', id: sessionId, close: leave });
  await room.join({ url: roomUrl });
  // The voice may have entered first, so those already present are looked through as well.
  if (Object.values(room.participants()).some(isVoice)) voiceIsHere();
  // If both promises have settled by now, joined wins because it stands first in the race. A call
  // that was cancelled or ended during the wait also returns true, as it needs no other way and no
  // error.
  if ((await Promise.race([joined, late])) || line.cancelled() || !line.carries(session)) return true;
  await line.giveUp(session, JOIN_S);
  throw new Error(msg('The voice did not connect. Try again in a moment.'));
}
