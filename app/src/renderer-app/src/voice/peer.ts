/** The second way to carry a call: a connection straight to the vendor's voice, which the service only introduces. */
import { msg } from '../i18n';
import { type CallLine, type Closed, type NetStats, type Session, textIn, textsOf, wait } from './transport';

/**
 * The longest wait for network candidates. The offer then goes out with those found so far.
 */
const GATHER_MS = 400;
const START_MS = 7_000;
const CLOSE_MS = 15_000;

interface VoiceEvent {
  type?: string;
  delta?: string;
  usage?: { seconds?: number };
  delegation?: { id?: string };
}

/**
 * Text that is not JSON and a bare JSON null both end as an empty object, so the caller can
 * destructure the result without a check.
 */
function eventOf(data: unknown): VoiceEvent {
  try {
    return (JSON.parse(String(data)) as VoiceEvent | null) ?? {};
  } catch {
    return {}; // nothing that is read here
  }
}

const gathered = (peer: RTCPeerConnection) =>
  new Promise<void>((resolve) => {
    // Called once by hand as well, since gathering that is already complete raises no further
    // event.
    const look = () => peer.iceGatheringState === 'complete' && resolve();
    peer.addEventListener('icegatheringstatechange', look);
    look();
  });

async function netStats(peer: RTCPeerConnection): Promise<NetStats | undefined> {
  try {
    const stats: NetStats = {};
    // A later report of the same kind overwrites an earlier one. Jitter and round trip come in
    // seconds: 0.0124 becomes 12 ms.
    for (const report of (await peer.getStats()).values()) {
      if (report.type === 'inbound-rtp' && report.kind === 'audio') {
        stats.lost = report.packetsLost ?? 0;
        stats.received = report.packetsReceived ?? 0;
        stats.jitterMs = Math.round((report.jitter ?? 0) * 1000);
      } else if (report.type === 'candidate-pair' && report.nominated && typeof report.currentRoundTripTime === 'number') {
        stats.rttMs = Math.round(report.currentRoundTripTime * 1000);
      }
    }
    return stats;
  } catch {
    return undefined; // the call ends without them
  }
}

/** "late": the voice never reported, so that a fresh attempt is worth it. "elsewhere": the live WebSocket voice is to carry the call. */
export async function startPeer(line: CallLine): Promise<'done' | 'late' | 'elsewhere'> {
  const peer = new RTCPeerConnection();
  const channel = peer.createDataChannel('oai-events');
  let session: Session | null = null;
  let noteStarted = () => {};
  let noteClosed = (_usage?: Closed) => {};
  let hasStarted = false;
  // A promise runs its executor at once, so noteStarted is the real resolver before any handler
  // below can call it.
  const started = new Promise<void>((resolve) => {
    noteStarted = resolve;
  });
  const closed = new Promise<Closed | undefined>((resolve) => {
    noteClosed = resolve;
  });
  const isOpen = () => channel.readyState === 'open';
  const send = (event: object) => {
    // Events are dropped, not queued, while the channel is not open. A written answer that arrives
    // after the hang-up therefore goes nowhere.
    if (isOpen()) channel.send(JSON.stringify(event));
  };
  const hangUp = () => {
    channel.close();
    peer.close();
  };

  // The id ties the answer to the request it belongs to. The answer is awaited without holding up
  // the channel, so captions keep coming meanwhile.
  async function delegate(id: string): Promise<void> {
    if (!session || !line.carries(session)) return;
    const content = await line.answer(session);
    send({ type: 'session.commentary.append', event_id: `evt_${crypto.randomUUID().replaceAll('-', '')}`, delegation_id: id, content });
  }

  channel.onmessage = ({ data }) => {
    const { type, delta, usage, delegation } = eventOf(data);
    if (type === 'session.started' && session && line.carries(session)) {
      hasStarted = true;
      line.live(session);
      noteStarted();
    } else if (type === 'session.input_transcript.delta' && delta) line.add('user', delta);
    else if (type === 'session.output_transcript.delta' && delta) line.add('assistant', delta);
    else if (type === 'session.closed') noteClosed(usage);
    else if (type === 'session.delegation.created' && delegation?.id) void delegate(delegation.id);
  };
  peer.ontrack = ({ track }) => line.play(track);
  // A failure before the voice has started is not reported from here; the wait for START_MS at the
  // end of startPeer covers that case.
  peer.onconnectionstatechange = () => {
    if (peer.connectionState === 'failed' && hasStarted && session && line.carries(session)) line.end(msg('The connection dropped.'));
  };

  try {
    // The tracks and the data channel have to exist before createOffer, or the offer would not
    // describe them.
    for (const track of line.mic.getAudioTracks()) peer.addTrack(track, line.mic);
    await peer.setLocalDescription(await peer.createOffer());
    await Promise.race([gathered(peer), wait(GATHER_MS)]);
    const answer = await line.post('session', { sdp: peer.localDescription?.sdp ?? '', voice: line.voice, conversationId: line.conversationId });
    // This comes before textsOf, which throws on any answer that is not ok and would turn the
    // change of engine into an error.
    if (!answer.ok && textIn(answer.body, 'fallback') === 'gemini') {
      hangUp();
      return line.cancelled() ? 'done' : 'elsewhere';
    }
    const { id, sdp } = textsOf(answer, 'id', 'sdp');
    line.accept(answer.body);
    if (line.cancelled()) {
      line.abandon(id);
      hangUp();
      return 'done';
    }
    // The session is set before the remote description. The channel cannot open without that
    // description, so session is already there when session.started arrives.
    session = line.carry({
      engine: 'openai',
      id,
      async close() {
        send({ type: 'session.close' });
        // The usage comes over the data channel, so the connection stays up until session.closed
        // arrives or CLOSE_MS has passed. The statistics are read before hangUp for the same
        // reason: they describe the live connection.
        const usage = isOpen() ? await Promise.race([closed, wait(CLOSE_MS).then(() => undefined)]) : undefined;
        const net = await netStats(peer);
        hangUp();
        return { ...(typeof usage?.seconds === 'number' && { seconds: usage.seconds }), ...(net && { net }) };
      },
    });
    await peer.setRemoteDescription({ type: 'answer', sdp });
  } catch (error) {
    hangUp();
    throw error;
  }
  // Both promises resolve to nothing, so the outcome is read from hasStarted and not from the
  // race. The call may also have been cancelled or ended during the wait; that counts as 'done',
  // and no fresh attempt follows.
  await Promise.race([started, wait(START_MS)]);
  if (hasStarted || line.cancelled() || !line.carries(session)) return 'done';
  // Nobody is there to say goodbye to.
  session.close = async () => void hangUp();
  // With close replaced above, closing returns at once. The first close could wait up to 15 s for
  // a session.closed event if the channel is open.
  await line.giveUp(session, START_MS / 1000);
  return 'late';
}
