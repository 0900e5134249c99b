// What a page's bridge world and the main process say to each other.

export type FromPage =
  /** `born` tells one document from the next. */
  | { kind: 'ready'; url: string; born: number }
  | { kind: 'invoke'; id: number; channel: string; args: unknown[] }
  | { kind: 'send'; channel: string; args: unknown[] }
  | { kind: 'open'; url: string; name: string; features: string }
  /** Answered with the name of the error that the page gets, or with nothing. */
  | { kind: 'capture'; id: number; wish: CaptureWish }
  | { kind: 'files'; id: number; count: number }
  | { kind: 'window'; change: 'focus' | 'blur' | 'resize' }
  /** The person moves the window by a part of its page: where its corner should be now. */
  | { kind: 'drag'; x: number; y: number }
  | { kind: 'title'; title: string }
  | ({ kind: 'key' } & KeyPress);

/** Microphone and camera, a screen that the application named, or whichever screen it names now. */
export type CaptureWish = { devices: ('audio' | 'video')[] } | { source: string } | { display: true; audio: boolean };

export type ToPage =
  /** Answers `ready`. */
  | { kind: 'hello' }
  | { kind: 'answer'; id: number; value?: unknown; error?: string }
  | { kind: 'push'; channel: string; args: unknown[] }
  | { kind: 'reply'; id: number; value: unknown };

export interface KeyPress {
  key: string;
  code: string;
  control: boolean;
  alt: boolean;
  shift: boolean;
  meta: boolean;
}
