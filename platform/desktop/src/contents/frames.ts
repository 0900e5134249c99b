// The frames of a page, as the application sees them: addresses in its own terms, one lasting object a frame.
import type { Params, Session } from '../chromium/connection';
import { isBlank } from '../page/blank';
import { fromStandIn } from '../schemes';

export class WebFrameMain {
  url = '';
  name = '';
  detached = false;
  readonly frames: WebFrameMain[] = [];

  constructor(
    readonly parent: WebFrameMain | null,
    readonly frameToken: string,
  ) {}

  get top(): WebFrameMain {
    return this.parent?.top ?? this;
  }

  get origin(): string {
    // Keeps the scheme and host, up to the first '/', '?' or '#'. An address without '//' gives
    // the string 'null', as does the empty one that a frame starts with.
    return /^[a-z][a-z0-9+.-]*:\/\/[^/?#]+/i.exec(this.url)?.[0] ?? 'null';
  }

  get framesInSubtree(): WebFrameMain[] {
    return [this, ...this.frames.flatMap((frame) => frame.framesInSubtree)];
  }

  isDestroyed(): boolean {
    return this.detached;
  }
}

export function createFrameTree(main: WebFrameMain) {
  const frames = new Map<string, WebFrameMain>();

  function known(id: string, parentId: string | undefined): WebFrameMain {
    // A frame without a parent is the main one. It is never put into the map, which is why `get`
    // compares with the main id first.
    if (!parentId) return main;
    const existing = frames.get(id);
    // A frame may be reported more than once, by several sessions or by attaching and then
    // navigating; it must stay the same object.
    if (existing) return existing;
    // A parent that has not been reported counts as the main frame, so the new frame still has a
    // place in the tree.
    const parent = frames.get(parentId) ?? main;
    const frame = new WebFrameMain(parent, id);
    parent.frames.push(frame);
    frames.set(id, frame);
    return frame;
  }

  return {
    get: (id: string, mainId: string) => (id === mainId ? main : frames.get(id)),
    /** Frames of other sites report through sessions of their own. */
    follow(session: Session) {
      session.on('Page.frameAttached', ({ frameId, parentFrameId }) => known(frameId, parentFrameId));
      session.on('Page.frameNavigated', ({ frame }: Params) => {
        if (isBlank(frame.url)) return;
        const entry = frames.get(frame.id) ?? known(frame.id, frame.parentId);
        // After a failed load, `unreachableUrl` holds the address that was asked for, while `url`
        // is that of the error page. The fragment comes separately and is put back.
        entry.url = fromStandIn(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''));
        entry.name = frame.name ?? '';
      });
      session.on('Page.frameDetached', ({ frameId, reason }) => {
        const frame = frames.get(frameId);
        // With 'swap' the frame goes on in another process, so its object must survive. An id that
        // is already gone is ignored.
        if (!frame || reason === 'swap') return;
        // framesInSubtree builds a new array, so deleting map entries during the loop is harmless.
        // Descendants go too: they are marked detached even without an event of their own.
        for (const gone of frame.framesInSubtree) {
          gone.detached = true;
          frames.delete(gone.frameToken);
        }
        frame.parent?.frames.splice(frame.parent.frames.indexOf(frame), 1);
      });
    },
  };
}
