import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { Rectangle, Size } from "./geometry.ts";

export interface CanvasViewport {
  readonly x: number;
  readonly y: number;
  readonly zoom: number;
}

export const MAX_ZOOM = 2;
const LEAST_ZOOM = 0.001;
const PREFIX = "cvn.orchestration.viewport.v1:";

const saved = new Map<string, CanvasViewport>();

/** Where somebody left an orchestration's canvas since the window opened. */
export function readSavedCanvasViewport(key: string, minimumZoom = LEAST_ZOOM): CanvasViewport | undefined {
  const known = saved.get(key);
  if (known || typeof window === "undefined") return known;
  const value = parseJson(sessionStorage.getItem(PREFIX + key) ?? "");
  if (!isRecord(value)) return undefined;
  const { x, y, zoom } = value;
  if (![x, y, zoom].every(Number.isFinite)) return undefined;
  const viewport = { x, y, zoom } as CanvasViewport;
  if (viewport.zoom < minimumZoom || viewport.zoom > MAX_ZOOM) return undefined;
  saved.set(key, viewport);
  return viewport;
}

export function saveCanvasViewport(key: string, viewport: CanvasViewport): void {
  saved.set(key, viewport);
  try {
    sessionStorage.setItem(PREFIX + key, JSON.stringify(viewport));
  } catch {
    // It only means that the canvas opens at its beginning again.
  }
}

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value));

/** Keeps the content's edge inside the container, on an axis on which it is smaller, or over it where it is larger. */
function constrained(
  offset: number,
  start: number,
  extent: number,
  container: number,
  zoom: number,
  margin: number,
): number {
  const [low, high] = [margin - start * zoom, container - margin - (start + extent) * zoom];
  return clamp(offset, Math.min(low, high), Math.max(low, high));
}

/** The viewport in which the content can be read and, if possible, is seen whole. */
export function fitViewportToContent(
  current: CanvasViewport,
  content: Rectangle,
  container: Size,
  alignment: "center" | "start" = "center",
  preferred: Rectangle = content,
): CanvasViewport {
  const { width, height } = container;
  const largest = Math.max(0.7, Math.min(1, (0.8 * width) / content.width, (0.8 * height) / content.height));
  const smallest = Math.min(0.8, largest);
  const fits = content.width * current.zoom <= 0.8 * width && content.height * current.zoom <= 0.8 * height;
  if (current.zoom >= smallest && current.zoom <= largest && fits) return current;
  const zoom = clamp(current.zoom, smallest, largest);
  const target = preferred.width * zoom <= 0.8 * width ? preferred : content;
  const x = width / 2 - (target.x + target.width / 2) * zoom;
  const y =
    alignment === "start" ? 32 - content.y * zoom : height / 2 - (content.y + content.height / 2) * zoom;
  const margin = Math.min(32, width * 0.1, height * 0.1);
  return {
    x: constrained(x, content.x, content.width, width, zoom, margin),
    y: constrained(y, content.y, content.height, height, zoom, margin),
    zoom,
  };
}

/** The least pan that brings a rectangle into view, with some room around it. */
export function panIntoView(
  viewport: CanvasViewport,
  { x, y, width, height }: Rectangle,
  container: Size,
  margin = 24,
): CanvasViewport {
  const { zoom } = viewport;
  const along = (offset: number, start: number, extent: number, room: number) => {
    const from = start * zoom + offset;
    const to = from + extent * zoom;
    if (to - from > room - 2 * margin || from < margin) return offset + margin - from;
    return to > room - margin ? offset + room - margin - to : offset;
  };
  return {
    x: along(viewport.x, x, width, container.width),
    y: along(viewport.y, y, height, container.height),
    zoom,
  };
}
