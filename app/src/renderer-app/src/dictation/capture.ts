/** The open microphone, whose samples gather in chunks. */

const BUFFER = 4096;

export interface Capture {
  sampleRate: number;
  chunks: Float32Array[];
  /** Closes the microphone; can be called again. */
  release(): void;
}

export const stopTracks = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop();
};

/** Listens until it is released. An empty device is the system's default. */
export async function openCapture(deviceId: string): Promise<Capture> {
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { ...(deviceId && { deviceId: { exact: deviceId } }), channelCount: 1, echoCancellation: true, noiseSuppression: true },
    video: false,
  });
  const context = new AudioContext();
  const chunks: Float32Array[] = [];
  // Runs on the page's own thread, so that no script from a blob address is needed.
  const processor = context.createScriptProcessor(BUFFER, 1, 1);
  const release = () => {
    processor.disconnect();
    stopTracks(stream);
    if (context.state !== 'closed') void context.close().catch(() => undefined); // there is nothing left to close
  };
  try {
    await context.resume();
    processor.onaudioprocess = ({ inputBuffer }) => chunks.push(inputBuffer.getChannelData(0).slice());
    context.createMediaStreamSource(stream).connect(processor);
    processor.connect(context.destination);
  } catch (error) {
    release();
    throw error;
  }
  return { sampleRate: context.sampleRate, chunks, release };
}
