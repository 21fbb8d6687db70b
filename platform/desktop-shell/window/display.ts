import type { DevToolsRecord, DevToolsSession } from "../browser/devtools.ts";
import type { Rectangle } from "../interface.ts";

export interface Display {
  /** What windows may cover. */
  readonly area: Rectangle;
  readonly pixelRatio: number;
}

/** The display that most of the given bounds lie on, as the page's browser knows it. */
export async function displayAt(session: DevToolsSession, bounds: Rectangle): Promise<Display> {
  const { screenInfos } = await session.send("Emulation.getScreenInfos");
  const displays: Display[] = screenInfos.map((screen: DevToolsRecord) => ({
    area: {
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    },
    pixelRatio: screen.devicePixelRatio,
  }));
  const [first, ...others] = displays;
  if (!first) throw new Error("There is no display");
  const covered = ({ area }: Display) => overlap(area, bounds);
  return others.reduce((best, display) => (covered(display) > covered(best) ? display : best), first);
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
