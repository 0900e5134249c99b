/** Remote access: what the windows that show another computer, or that this one is watched, ask of the main process and say to each other. */
import { asked } from './channel';
import { record, textOf, untouched } from './reading';

/** One message of the way from computer to computer through the service's mailbox. Further fields travel unchanged. */
export type SignalMessage =
  | { kind: 'offer'; sid?: string; sdp: string; name: string; web?: boolean }
  | { kind: 'answer'; sid?: string; sdp: string }
  | { kind: 'ice'; sid?: string; candidate: object }
  | { kind: 'bye'; sid?: string; reason?: string };

/** One event of the viewer's mouse and keyboard; places are shares of the shown screen. */
export type InputEvent =
  | { m: [x: number, y: number] }
  | { d: number }
  | { u: number }
  /** Wheel units, 120 to a notch: up, or right. */
  | { w: number }
  | { h: number }
  | { k: string; down: boolean };

export type FileRequest =
  { op: 'open'; name: string; size: number } | { op: 'chunk'; id: string; data: Uint8Array } | { op: 'close'; id: string } | { op: 'abort'; id: string };
export type FileAnswer = { id: string; name: string } | { saved: string } | true | null;

export interface RemoteApproval {
  requestId: string;
  sessionId: string;
  title: string;
  /** What exactly is asked for, as the title may be the agent's own description. */
  detail?: string;
}

export interface RemoteChatRow {
  id: string;
  title: string;
  busy: boolean;
  updatedAt: number;
  approvals: RemoteApproval[];
}

/** What the viewer may do here, and why not more. */
export interface RemoteCaps {
  control: boolean;
  locked: boolean;
  reason: string | null;
}

export interface RemoteScreen {
  id: string;
  name: string;
}

export type RemoteAct = { type: 'stop'; sessionId: string } | { type: 'approval'; sessionId: string; requestId: string; decision: 'once' | 'reject' };

/** The windows' requests. Each kind of window is answered only what is meant for it. */
export const REMOTE_CHANNELS = {
  /** Its texts, in the language of the application's window. */
  'remote:words': asked<() => Record<string, string>>()({ remote: 'words' }, [], {}),
  'remote:ice': asked<() => object[]>()({ remote: 'ice' }, [], []),
  'remote:send': asked<(message: SignalMessage) => boolean>()({ remote: 'send' }, [untouched], false),
  'remote:close': asked<() => boolean>()({ remote: 'close' }, [], true),
  'remote:host:offer': asked<() => { offer: SignalMessage; pending: SignalMessage[] } | null>()({ remote: 'hostOffer' }, [], null),
  'remote:host:screens': asked<() => RemoteScreen[]>()({ remote: 'screens' }, [], []),
  'remote:host:sessions': asked<() => RemoteChatRow[]>()({ remote: 'sessions' }, [], []),
  'remote:host:act': asked<(act: RemoteAct) => boolean>()({ remote: 'act' }, [record as () => RemoteAct], false),
  'remote:host:caps': asked<() => RemoteCaps | null>()({ remote: 'caps' }, [], null),
  'remote:host:input': asked<(screen: string, events: InputEvent[]) => boolean>()({ remote: 'input' }, [textOf(200), untouched], false),
  'remote:host:release': asked<() => boolean>()({ remote: 'release' }, [], true),
  'remote:host:clipboard': asked<() => string | null>()({ remote: 'hostClipboard' }, [], null),
  // Whoever copies more than may travel keeps what was there before: nothing is cut here.
  'remote:host:clipboardSet': asked<(text: string) => boolean>()({ remote: 'hostClipboardSet' }, [untouched], true),
  'remote:host:file': asked<(request: FileRequest) => FileAnswer>()({ remote: 'file' }, [record as () => FileRequest], null),
  'remote:view:clipboard': asked<() => string | null>()({ remote: 'viewClipboard' }, [], null),
  'remote:view:clipboardSet': asked<(text: string) => boolean>()({ remote: 'viewClipboardSet' }, [untouched], true),
};
