import { readFileSync } from "node:fs";
import { hasExactKeys, isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Rectangle, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { isZoomLevel } from "./shortcuts.ts";

/** Where a window stands, where it goes when it is no longer maximised, and how large its page is drawn. */
export interface WindowPlace {
  readonly bounds: Rectangle;
  readonly maximized: boolean;
  readonly zoomLevel: number;
}

const SAVE_DELAY_MS = 500;
/** So much of a window's upper edge must be on the screen that it can be taken and moved. */
const REACHABLE_WIDTH = 120;
const REACHABLE_HEIGHT = 40;
/** Three of the largest screens side by side. A larger size from a corrupt file would stop the browser. */
const MAXIMUM_SIZE = 12_000;

const isSize = (value: unknown) => Number(value) > 0 && Number(value) <= MAXIMUM_SIZE;

function isRectangle(value: unknown): value is Rectangle {
  return (
    isRecord(value) &&
    hasExactKeys(value, ["x", "y", "width", "height"]) &&
    Object.values(value).every(Number.isSafeInteger) &&
    isSize(value.width) &&
    isSize(value.height)
  );
}

export function readWindowPlace(file: string): WindowPlace | undefined {
  try {
    const value: unknown = JSON.parse(readFileSync(file, "utf8"));
    if (!isRecord(value) || !isRectangle(value.bounds) || typeof value.maximized !== "boolean")
      return undefined;
    const { bounds, maximized, zoomLevel } = value;
    return { bounds, maximized, zoomLevel: isZoomLevel(zoomLevel) ? zoomLevel : 0 };
  } catch {
    return undefined;
  }
}

/** The bounds moved and cut so that the window fits and can be reached; the same ones when it does already. */
export function placeWithin(area: Rectangle, bounds: Rectangle): Rectangle {
  const fits = bounds.width <= area.width && bounds.height <= area.height;
  const visibleWidth = Math.min(bounds.x + bounds.width, area.x + area.width) - Math.max(bounds.x, area.x);
  const top = bounds.y - area.y;
  const reachable = visibleWidth >= REACHABLE_WIDTH && top >= 0 && top <= area.height - REACHABLE_HEIGHT;
  if (fits && reachable) return bounds;
  const width = Math.min(bounds.width, area.width);
  const height = Math.min(bounds.height, area.height);
  return {
    x: Math.min(Math.max(bounds.x, area.x), area.x + area.width - width),
    y: Math.min(Math.max(bounds.y, area.y), area.y + area.height - height),
    width,
    height,
  };
}

/** Persists a window's bounds and zoom as they change; returns a function that saves the latest ones. */
export function rememberWindowPlace(window: ShellWindow, file: string): () => Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  let { bounds } = window;
  let saved = Promise.resolve();
  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    const { maximized, page } = window;
    const { zoomLevel } = page;
    // A place that cannot be kept is not worth a word to anyone.
    saved = saved
      .then(() => writeFileAtomically(file, JSON.stringify({ bounds, maximized, zoomLevel })))
      .catch(() => undefined);
  };
  const saveSoon = () => {
    if (!window.maximized && !window.fullScreen && !window.minimized) bounds = window.bounds;
    timer ??= setTimeout(save, SAVE_DELAY_MS).unref();
  };
  window.on("bounds", saveSoon);
  window.on("maximize", saveSoon);
  window.on("unmaximize", saveSoon);
  window.page.on("zoomed", saveSoon);
  const finish = () => {
    if (timer) save();
    return saved;
  };
  window.once("closed", () => void finish());
  return finish;
}
