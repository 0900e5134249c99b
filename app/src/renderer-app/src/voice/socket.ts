/** The last way to carry a call: the live voice over a WebSocket, with the sound in its messages. */
import { msg } from '../i18n';
import { levelOf } from './levels';
import { fromPcm, toPcm } from './pcm';
import { type CallLine, type Session, textsOf } from './transport';
import { addUsage, NO_TOKENS, type UsageMetadata } from './usage';

const MODEL = 'models/gemini-3.8-live';
/**
 * The listening context runs at this rate, so the browser resamples the microphone and the samples
 * can be sent as they come.
 */
const HEARD_RATE = 16_000;
const SPOKEN_RATE = 24_000;
/** 128 ms of sound. */
const PIECE = 2048;
/**
 * A small lead, so that a piece is not scheduled for a moment that has already passed.
 */
const AHEAD_S = 0.05;

interface VoiceMessage {
  setupComplete?: unknown;
  usageMetadata?: UsageMetadata;
  serverContent?: {
    inputTranscription?: { text?: string };
    outputTranscription?: { text?: string };
    interrupted?: boolean;
    modelTurn?: { parts?: { inlineData?: { data?: string; mimeType?: string } }[] };
  };
  toolCall?: { functionCalls?: { id?: string; name?: string; args?: { request?: string } }[] };
}

/**
 * Frames may come as text or, given the binaryType set below, as an ArrayBuffer; both are read as
 * JSON. Anything unreadable becomes an empty message.
 */
function messageIn(data: unknown): VoiceMessage {
  try {
    return (JSON.parse(data instanceof ArrayBuffer ? new TextDecoder().decode(data) : String(data)) as VoiceMessage | null) ?? {};
  } catch {
    return {}; // nothing that is read here
  }
}

/** Plays pieces back to back, each as soon as it is there. */
function createPlayer() {
  const context = new AudioContext({ sampleRate: SPOKEN_RATE });
  const output = context.createGain();
  output.connect(context.destination);
  const playing = new Set<AudioBufferSourceNode>();
  let next = 0;
  return {
    level: levelOf(output),
    play(data: string, mimeType = '') {
      const samples = fromPcm(data);
      // createBuffer throws on a length of zero.
      if (samples.length === 0) return;
      // 'audio/pcm;rate=16000' gives 16000. Without a rate the match is undefined, Number makes it
      // NaN, and SPOKEN_RATE is used.
      const buffer = context.createBuffer(1, samples.length, Number(/rate=(\d+)/.exec(mimeType)?.[1]) || SPOKEN_RATE);
      buffer.copyToChannel(samples, 0);
      const piece = context.createBufferSource();
      piece.buffer = buffer;
      piece.connect(output);
      piece.onended = () => playing.delete(piece);
      playing.add(piece);
      // At time 10 with next at 0, a piece of 0.5 s starts at 10.05 and moves next to 10.55. One
      // that arrives at 10.2 waits until 10.55, without a gap. After a pause, at 12, the clock
      // leads again and the start is 12.05.
      const at = Math.max(next, context.currentTime + AHEAD_S);
      piece.start(at);
      next = at + buffer.duration;
    },
    silence() {
      for (const piece of playing) piece.stop();
      playing.clear();
      // Otherwise the next piece would wait until the dropped ones would have ended.
      next = 0;
    },
    close: () => context.close(),
  };
}

function createListener(microphone: MediaStream, onPiece: (data: string) => void) {
  const context = new AudioContext({ sampleRate: HEARD_RATE });
  const source = context.createMediaStreamSource(microphone);
  const processor = context.createScriptProcessor(PIECE, 1, 1);
  processor.onaudioprocess = ({ inputBuffer }) => {
    // Nothing is sent while the track is disabled.
    if (microphone.getAudioTracks()[0]?.enabled) onPiece(toPcm(inputBuffer.getChannelData(0)));
  };
  // A script processor may not be called unless it leads to a destination. Its output buffer is
  // never filled, so the user does not hear themselves.
  source.connect(processor).connect(context.destination);
  return {
    close() {
      processor.disconnect();
      source.disconnect();
      return context.close();
    },
  };
}

export async function startSocket(line: CallLine): Promise<void> {
  const answer = await line.post('gemini', { voice: line.voice, conversationId: line.conversationId });
  const { token, url, sessionId } = textsOf(answer, 'token', 'url', 'sessionId');
  line.accept(answer.body);
  if (line.cancelled()) return line.abandon(sessionId);

  const socket = new WebSocket(`${url}?access_token=${encodeURIComponent(token)}`);
  socket.binaryType = 'arraybuffer';
  const send = (message: object) => {
    // Sound picked up before the socket opens, or after it closes, is dropped and not queued.
    if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
  };
  const player = createPlayer();
  const listener = createListener(line.mic, (data) => send({ realtimeInput: { audio: { data, mimeType: `audio/pcm;rate=${HEARD_RATE}` } } }));
  let totals = NO_TOKENS;
  line.hear(player.level);

  const session: Session = line.carry({
    engine: 'gemini',
    id: sessionId,
    async close() {
      // The handler goes first, so that hanging up here is not reported as the service ending the
      // call.
      socket.onclose = null;
      socket.close();
      await Promise.all([listener.close(), player.close()]);
      return { gemini: totals };
    },
  });

  async function answerCalls(calls: NonNullable<NonNullable<VoiceMessage['toolCall']>['functionCalls']>): Promise<void> {
    // The calls are answered one after another, each with its own id and name so that the voice
    // can match the result to its request.
    for (const { id, name, args } of calls) {
      const result = await line.answer(session, args?.request);
      send({ toolResponse: { functionResponses: [{ id, name, response: { result } }] } });
    }
  }

  socket.onopen = () => send({ setup: { model: MODEL } });
  socket.onclose = () => {
    if (line.carries(session)) line.end(msg('The voice service ended the call.'));
  };
  socket.onmessage = ({ data }) => {
    // Messages can still arrive after the call has ended or been replaced. They must not play
    // sound, add captions or change the totals.
    if (!line.carries(session)) return;
    const { setupComplete, usageMetadata, serverContent = {}, toolCall } = messageIn(data);
    if (setupComplete !== undefined) line.live(session);
    totals = addUsage(totals, usageMetadata);
    const { inputTranscription, outputTranscription, interrupted, modelTurn } = serverContent;
    if (inputTranscription?.text) line.add('user', inputTranscription.text);
    if (outputTranscription?.text) line.add('assistant', outputTranscription.text);
    // This comes before the parts are played: an interruption clears the old speech, while sound
    // in the same message is still heard.
    if (interrupted === true) player.silence();
    for (const { inlineData } of modelTurn?.parts ?? []) if (inlineData?.data) player.play(inlineData.data, inlineData.mimeType);
    if (toolCall?.functionCalls) void answerCalls(toolCall.functionCalls);
  };
}
