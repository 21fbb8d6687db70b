import type { DevToolsRecord, DevToolsSession } from "../browser/devtools.ts";
import type { Rectangle } from "../interface.ts";

export interface Display {
  /** What windows may cover. */
  readonly area: Rectangle;
  readonly pixelRatio: number;
}

async function readDisplays(session: DevToolsSession): Promise<readonly [Display, ...Display[]]> {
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

/** The display that most of the given bounds lie on, as the page's browser knows it. */
export async function displayAt(session: DevToolsSession, bounds: Rectangle): Promise<Display> {
  const covered = ({ area }: Display) => overlap(area, bounds);
  const displays = await readDisplays(session);
  return displays.reduce((best, display) => (covered(display) > covered(best) ? display : best));
}

/** What a window with these bounds may cover: of its display, or of all those that it lies on. */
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

/** As if the window were smaller and its display finer: the page's own measures stay true. */
export async function magnify(session: DevToolsSession, bounds: Rectangle, zoom: number): Promise<void> {
  // Asked for in any case, so that of two changes the later one lasts.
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
