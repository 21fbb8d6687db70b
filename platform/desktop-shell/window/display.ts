import type { DevToolsRecord, DevToolsSession } from "../browser/devtools.ts";
import type { Rectangle } from "../interface.ts";

export interface Display {
  /** What windows may cover. */
  readonly area: Rectangle;
  readonly pixelRatio: number;
}

export async function readDisplays(session: DevToolsSession): Promise<readonly [Display, ...Display[]]> {
  const { screenInfos } = await session.send("Emulation.getScreenInfos");
  const [first, ...others]: Display[] = screenInfos.map((screen: DevToolsRecord) => ({
    area: {
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    },
    pixelRatio: screen.devicePixelRatio,
  }));
  if (!first) throw new Error("There is no display");
  return [first, ...others];
}

/** The display that contains most of the given bounds. */
export async function displayAt(session: DevToolsSession, bounds: Rectangle): Promise<Display> {
  const covered = ({ area }: Display) => overlap(area, bounds);
  const displays = await readDisplays(session);
  return displays.reduce((best, display) => (covered(display) > covered(best) ? display : best));
}

/** The work area for these bounds: that of their display, or of all the displays that they span. */
export async function workAreaAt(session: DevToolsSession, bounds: Rectangle): Promise<Rectangle> {
  const displays = await readDisplays(session);
  const covered = displays.filter(({ area }) => overlap(area, bounds) > 0);
  return (covered.length > 0 ? covered : displays.slice(0, 1)).map(({ area }) => area).reduce(join);
}

function join(one: Rectangle, other: Rectangle): Rectangle {
  const [x, y] = [Math.min(one.x, other.x), Math.min(one.y, other.y)];
  const right = Math.max(one.x + one.width, other.x + other.width);
  const bottom = Math.max(one.y + one.height, other.y + other.height);
  return { x, y, width: right - x, height: bottom - y };
}

function overlap(one: Rectangle, other: Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return Math.max(0, width) * Math.max(0, height);
}

/** Zooms by emulating a smaller window on a denser display, so the page's measurements stay correct. */
export async function magnify(session: DevToolsSession, bounds: Rectangle, zoom: number): Promise<void> {
  // Always queried, so that two changes apply in order.
  const { pixelRatio } = await displayAt(session, bounds);
  if (zoom === 1) {
    await session.send("Emulation.clearDeviceMetricsOverride");
    return;
  }
  await session.send("Emulation.setDeviceMetricsOverride", {
    width: 0,
    height: 0,
    deviceScaleFactor: pixelRatio * zoom,
    scale: zoom,
    mobile: false,
  });
}
