// The screens and their working areas.
import { EventEmitter } from 'node:events';
import type { Display, Point, Rectangle } from 'electron';
import { openDisplay } from '../chromium/x11-display';
import { type DisplayFacts, displays, onDisplayChange, readDisplays } from '../displays';
import { BrowserWindow } from '../window';

const size = ({ width, height }: Rectangle) => ({ width, height });

/**
 * Facts that were not read get fixed values. The origin is scaled up: x = 1920 at a scale factor
 * of 2 gives 3840. A colour depth of 24 gives 8 per component.
 */
const describe = ({ id, label, bounds, workArea, scaleFactor, rotation, colorDepth, internal }: DisplayFacts): Display => ({
  id,
  label,
  bounds,
  workArea,
  size: size(bounds),
  workAreaSize: size(workArea),
  nativeOrigin: { x: bounds.x * scaleFactor, y: bounds.y * scaleFactor },
  scaleFactor,
  rotation,
  colorDepth,
  colorSpace: '',
  depthPerComponent: colorDepth / 3,
  detected: true,
  displayFrequency: 0,
  internal,
  maximumCursorSize: { width: 0, height: 0 },
  monochrome: false,
  accelerometerSupport: 'unknown',
  touchSupport: 'unknown',
});

/**
 * Starts a new reading through the first window and does not wait for it, so the caller goes on
 * with what was known before.
 */
function refresh(): void {
  const [window] = BrowserWindow.getAllWindows();
  // A window that is just going tells nothing; the next one will.
  window?.webContents.target.then(readDisplays).catch(() => undefined);
}

let followed = false;
/** The display says when screens come and go, but only to those who ask. */
function follow(): void {
  // The flag is set before the connection stands, so calls in the meantime open no second one. A
  // failed attempt is not repeated.
  if (followed || !process.env.DISPLAY || process.platform !== 'linux') return;
  followed = true;
  openDisplay(process.env.DISPLAY).then(
    ({ listen }) => listen(['StructureNotify'], ({ name }) => name === 'ConfigureNotify' && refresh()),
    () => undefined,
  );
}

function all(): Display[] {
  const known = displays();
  if (!known.length) throw new Error('The screens are known as soon as the first window stands.');
  follow();
  // Panels move without a word; the next call then tells of them.
  refresh();
  return known.map(describe);
}

/**
 * Each side is held at 0 or more before multiplying; for areas that are apart in both directions,
 * two negative sides would otherwise give a positive overlap.
 */
const overlap = (one: Rectangle, other: Rectangle) =>
  Math.max(0, Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x)) *
  Math.max(0, Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y));

/**
 * The last pixel inside is start + length - 1: for a screen 1920 wide at 0, x = 1919 is 0 away and
 * x = 1920 is 1 away. A point inside scores 0.
 */
function distance({ x, y }: Point, area: Rectangle): number {
  const beyond = (value: number, start: number, length: number) => Math.max(start - value, 0, value - (start + length - 1));
  return Math.hypot(beyond(x, area.x, area.width), beyond(y, area.y, area.height));
}

/**
 * Only a higher score replaces the earlier display, so a tie goes to the first one, also when an
 * area touches no display at all. The reduce needs no starting value because `all` throws on an
 * empty list.
 */
const best = (score: (display: Display) => number) => all().reduce((first, next) => (score(next) > score(first) ? next : first));

export const screen = Object.assign(new EventEmitter(), {
  getAllDisplays: all,
  getPrimaryDisplay: () => all()[0],
  // Negated, since `best` looks for the highest score and the nearest display has the smallest
  // distance.
  getDisplayNearestPoint: (point: Point) => best(({ bounds }) => -distance(point, bounds)),
  getDisplayMatching: (area: Rectangle) => best(({ bounds }) => overlap(area, bounds)),
});
// An application that only listens and never asks for the displays starts the following too.
screen.on('newListener', follow);

onDisplayChange((before, now) => {
  const find = (list: DisplayFacts[], id: number) => list.find((display) => display.id === id);
  for (const display of now) {
    const old = find(before, display.id);
    if (!old) screen.emit('display-added', {}, describe(display));
    else {
      // Compared as text, because bounds and workArea are objects and two readings with equal
      // numbers need not be the same object.
      const changed = (['bounds', 'workArea', 'scaleFactor', 'rotation'] as const).filter(
        (name) => JSON.stringify(old[name]) !== JSON.stringify(display[name]),
      );
      if (changed.length) screen.emit('display-metrics-changed', {}, describe(display), changed);
    }
  }
  for (const display of before) if (!find(now, display.id)) screen.emit('display-removed', {}, describe(display));
});
