/** What the window that shows a computer and the bar on that computer say to each other, over the connection between them. */
import type { InputEvent, RemoteApi, RemoteCaps, RemoteChatRow, RemoteScreen } from '@agent-vantle/contract';
import { record } from '@agent-vantle/contract/reading';

declare global {
  interface Window {
    avRemote: RemoteApi;
  }
}

export const CONTROL_CHANNEL = 'av';
export const FILE_CHANNELS = 'file:';
export const CHUNK = 65_536;

export type FromViewer =
  | { type: 'sessions' }
  | { type: 'screen'; id: string }
  | { type: 'input'; ev: InputEvent[] }
  | { type: 'clip'; text: string }
  | { type: 'stop'; sessionId: string }
  | { type: 'approval'; sessionId: string; requestId: string; decision: 'once' | 'reject' };

export type FromHost =
  | { type: 'screens'; list: RemoteScreen[]; current: string }
  | ({ type: 'caps' } & Partial<RemoteCaps>)
  | { type: 'locked'; on: boolean }
  | { type: 'sessions'; rows: RemoteChatRow[] }
  | { type: 'clip'; text: string };

/** A message as it came: only its type is known to be a text. Null when it is none. */
export function heard(data: unknown): { type: string; [field: string]: unknown } | null {
  try {
    const message = record(JSON.parse(String(data)));
    return typeof message.type === 'string' ? { ...message, type: message.type } : null;
  } catch {
    // Whatever it was, it was not meant for this program.
    return null;
  }
}

interface Line<Message> {
  /** Dropped while the channel is not open. */
  post(message: Message): void;
}

export function speakOn<Message>(channel: () => Pick<RTCDataChannel, 'readyState' | 'send'> | null): Line<Message> {
  return {
    post(message) {
      const open = channel();
      if (open?.readyState === 'open') open.send(JSON.stringify(message));
    },
  };
}

/** Candidates say by which ways the other side can be reached; one that doesn't fit leaves the others. */
export const addCandidate = (peer: RTCPeerConnection, candidate: unknown): Promise<void> =>
  peer.addIceCandidate(candidate as RTCIceCandidateInit).catch(() => {});
