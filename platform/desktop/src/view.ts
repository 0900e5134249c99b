// Pages inside a window, beside or over its own: `View` and `WebContentsView`. On the screen each is a Chromium window that
// has become a part of the other one.
import { EventEmitter } from 'node:events';
import type { Rectangle } from 'electron';
import { app } from './app';
import { drawsNoWindows } from './browsers';
import type { NativeWindow } from './chromium/x11-window';
import { WebContents, type WebPreferences } from './contents/contents';
import { displayScale } from './displays';
import { openPage } from './pages';
import { createPlacement, type Placement } from './placement';
import { session } from './sessions';

/** The window that everything in a tree of views stands in. */
export interface ViewHost {
  native: Promise<NativeWindow | undefined>;
}

/**
 * The size a page is opened at. The view's own area still starts as zero by zero, until setBounds
 * gives it one.
 */
const START = { width: 800, height: 600 };

export class View extends EventEmitter {
  /**
   * From back to front: a later view stands before an earlier one.
   */
  private readonly inside: View[] = [];
  private owner: View | undefined;
  private area: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  private shown = true;

  constructor(private readonly host?: ViewHost) {
    super();
  }

  get children(): View[] {
    return [...this.inside];
  }

  addChildView(view: View, index = this.inside.length): void {
    // Climbs from this view to the root before anything is changed. A view placed inside itself or
    // its own descendant would make position() and arrange() call themselves without end.
    for (let above: View | undefined = this; above; above = above.owner) if (above === view) throw new Error('A view can not contain itself.');
    // Leaves its old place first, even if that is in this same view. Adding the first of three
    // children again takes it out, and the index 3 worked out beforehand then puts it at the end,
    // so it comes to the front.
    view.owner?.removeChildView(view);
    view.owner = this;
    this.inside.splice(index, 0, view);
    // Each comes to stand in front of those before it.
    for (const child of this.inside) child.arrange(true);
  }

  removeChildView(view: View): void {
    const place = this.inside.indexOf(view);
    if (place < 0) return;
    this.inside.splice(place, 1);
    view.owner = undefined;
    // Arranged once more after it has lost its owner: position() now finds no host, and pages in
    // this branch are taken out of the window.
    view.arrange();
  }

  getBounds = (): Rectangle => ({ ...this.area });
  setBounds({ x, y, width, height }: Rectangle): void {
    this.area = { x, y, width, height };
    this.arrange();
    this.emit('bounds-changed');
  }

  getVisible = () => this.shown;
  setVisible(visible: boolean): void {
    this.shown = visible;
    this.arrange();
  }

  /** Where it stands in its window, if it can be seen in one. */
  protected position(): { host: ViewHost; corner: { x: number; y: number }; shown: boolean } | undefined {
    // Only the root has a host. Its own area and visibility are left out of the reckoning, so
    // everything below counts from the window's corner.
    if (this.host) return { host: this.host, corner: { x: 0, y: 0 }, shown: true };
    const above = this.owner?.position();
    if (!above) return undefined;
    // A view at 10, 20 inside one at 100, 50 stands at 110, 70 in the window.
    const corner = { x: above.corner.x + this.area.x, y: above.corner.y + this.area.y };
    return { host: above.host, corner, shown: above.shown && this.shown };
  }

  protected arrange(forward = false): void {
    for (const child of this.inside) child.arrange(forward);
  }
}

export class WebContentsView extends View {
  readonly webContents: WebContents;
  private readonly native: Promise<NativeWindow | undefined>;
  private readonly placement: Placement;

  constructor({ webPreferences: preferences = {} }: { webPreferences?: WebPreferences } = {}) {
    super();
    if (!app.isReady()) throw new Error('Cannot create WebContentsView before app is ready');
    const owner = preferences.session ?? session.fromPartition(preferences.partition ?? '');
    const { page, native } = openPage({ ...START, title: app.name, backgroundColor: '#ffffff', session: owner, held: true });
    this.native = native;
    this.webContents = new WebContents({ page, session: owner, preferences, holdClose: false });
    this.webContents.on('-window', (change: 'focus' | 'blur' | 'resize') => {
      // The size of a view comes from setBounds, so a resize reported by its page has nothing to
      // tell.
      if (change === 'resize') return;
      this.webContents.focused = change === 'focus';
      this.webContents.emit(change);
    });
    this.placement = createPlacement({ page, native, target: this.webContents.target, isGone: this.webContents.isDestroyed });
  }

  setBackgroundColor(color: string): void {
    this.webContents.setBackgroundColor(color);
  }

  protected override arrange(forward = false): void {
    const position = this.position();
    // Set at once, without waiting for the placing: BrowserWindow compares this host with itself
    // to find the window of a page and to tell whether it has the focus.
    this.webContents.host = position?.host;
    void this.place(position, forward).catch((error) => {
      if (!this.webContents.isDestroyed()) console.error(`[desktop] a view could not be placed: ${error.message}`);
    });
    super.arrange(forward);
  }

  private async place(position: ReturnType<View['position']>, forward: boolean): Promise<void> {
    // Read before the first wait, so the size belongs to the same moment as the position that was
    // passed in.
    const { width, height } = this.getBounds();
    // Without windows on a screen only the page's size counts. At least 1 by 1 is asked for, as a
    // new view's area is still zero.
    if (drawsNoWindows(process.env)) return this.placement.setContentSize(Math.max(1, width), Math.max(1, height));
    const [native, host] = [await this.native, await position?.host.native];
    // The page may have been destroyed during the waiting above.
    if (this.webContents.isDestroyed()) return;
    if (!native) throw new Error('a page can only be put into a window on an X11 display.');
    if (!position || !host) return native.embed(undefined);
    native.embed(host);
    if (forward) native.raise();
    const scale = displayScale();
    const { x, y } = position.corner;
    // Edges are rounded, not sizes, so that neighbours meet. At a scale of 1.5, views 33 wide at 0
    // and 33 reach from 0 to 50 and from 50 to 99; a rounded width of 50 would take the second one
    // pixel too far.
    const [left, top, right, bottom] = [x, y, x + width, y + height].map((edge) => Math.round(edge * scale));
    native.place({ x: left, y: top, width: right - left, height: bottom - top });
    native.setShownInside(position.shown);
  }
}
