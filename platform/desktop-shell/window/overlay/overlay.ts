import { PNG } from "pngjs";
import x11, { type XEvent, type XPoint } from "x11";
import type { DevToolsSession } from "../../browser/devtools.ts";
import type { Rectangle } from "../../interface.ts";
import { ask, type XConnection } from "./connection.ts";
import { outlineOf } from "./outline.ts";

/** Which fields of the window manager's hints hold something. */
const HAS_DECORATIONS = 2;
const HAS_PLACE_AND_SIZE = 1 | 2;
const HAS_INPUT = 1;

const REVERT_TO_PARENT = 2;

/** An animation brings 60 pictures a second, and each takes a few milliseconds to read. */
const PICTURE_INTERVAL_MS = 100;

const words = (values: readonly number[], count: number): Buffer => {
  const field = new Uint32Array(count);
  field.set(values);
  return Buffer.from(field.buffer);
};

function scale({ x, y, width, height }: Rectangle, by: number): Rectangle {
  const change = (value: number) => Math.round(value * by);
  return { x: change(x), y: change(y), width: change(width), height: change(height) };
}

/**
 * A bare window of the X server around one of the browser's, which would have a frame, paints all of itself
 * and loses any other shape when it moves.
 */
export class Overlay {
  readonly #x: XConnection;
  readonly #content: number;
  readonly #states: readonly string[];
  readonly #id: number;
  /** Real pixels in one of the page's. */
  #pixelRatio = 1;
  #isHidden = false;
  #isPainted = false;
  #outline: string | undefined;
  onMove: (bounds: Rectangle) => void = () => undefined;
  onCloseRequest: () => void = () => undefined;

  constructor(x: XConnection, content: number, windowClass: Buffer, alwaysOnTop: boolean) {
    const { client, root, atom, listeners } = x;
    this.#x = x;
    this.#content = content;
    this.#states = ["SKIP_TASKBAR", "SKIP_PAGER", ...(alwaysOnTop ? ["ABOVE"] : [])];
    this.#id = client.AllocID();
    const eventMask = x11.eventMask.StructureNotify;
    client.CreateWindow(this.#id, root, 0, 0, 1, 1, 0, 0, 0, 0, { eventMask });
    client.ChangeProperty(0, this.#id, atom("WM_CLASS"), atom("STRING"), 8, windowClass);
    this.#set("_MOTIF_WM_HINTS", "_MOTIF_WM_HINTS", [HAS_DECORATIONS], 5);
    this.#set("WM_PROTOCOLS", "ATOM", [atom("WM_DELETE_WINDOW")]);
    // It appears without taking the focus from what the user is doing.
    this.#set("WM_HINTS", "WM_HINTS", [HAS_INPUT], 9);
    listeners.set(this.#id, (event) => this.#handle(event));
    listeners.set(content, (event) => this.#handleContent(event));
    this.#takeContent();
  }

  /** Shows what the page paints from now on, and nothing before that. */
  async follow(page: DevToolsSession, pixelRatio: number): Promise<void> {
    this.#pixelRatio = pixelRatio;
    let latest = "";
    let timer: NodeJS.Timeout | undefined;
    const read = () => {
      timer = undefined;
      if (latest === "") return;
      this.#show(PNG.sync.read(Buffer.from(latest, "base64")));
      latest = "";
      timer = setTimeout(read, PICTURE_INTERVAL_MS).unref();
    };
    page.on("Page.screencastFrame", ({ data, sessionId }) => {
      page.post("Page.screencastFrameAck", { sessionId });
      latest = data;
      if (!timer) read();
    });
    const color = { r: 0, g: 0, b: 0, a: 0 };
    await page.send("Emulation.setDefaultBackgroundColorOverride", { color });
    await page.send("Page.startScreencast", { format: "png" });
  }

  place(bounds: Rectangle): void {
    const { client } = this.#x;
    const { x, y, width, height } = scale(bounds, this.#pixelRatio);
    this.#set("WM_NORMAL_HINTS", "WM_SIZE_HINTS", [HAS_PLACE_AND_SIZE, x, y, width, height], 18);
    client.ConfigureWindow(this.#id, { x, y, width, height });
    client.ConfigureWindow(this.#content, { x: 0, y: 0, width, height });
  }

  setHidden(hidden: boolean): void {
    this.#isHidden = hidden;
    this.#update();
  }

  focus(): void {
    this.#x.client.SetInputFocus(this.#content, REVERT_TO_PARENT);
  }

  #set(name: string, type: string, values: readonly number[], count = values.length): void {
    const { client, atom } = this.#x;
    client.ChangeProperty(0, this.#id, atom(name), atom(type), 32, words(values, count));
  }

  #show({ data, width, height }: PNG): void {
    const strips = outlineOf(data, width, height);
    const outline = strips.join(" ");
    if (outline === this.#outline) return;
    this.#outline = outline;
    this.#x.shape.Rectangles(0, 0, this.#id, 0, 0, strips);
    // The browser stops painting a window that is there but can't be seen anywhere.
    const isPainted = strips.length > 0;
    if (isPainted === this.#isPainted) return;
    this.#isPainted = isPainted;
    this.#update();
  }

  #update(): void {
    const { client, atom } = this.#x;
    if (!this.#isPainted || this.#isHidden) return client.UnmapWindow(this.#id);
    // The window manager forgets them with each hidden window.
    const states = this.#states.map((state) => atom(`_NET_WM_STATE_${state}`));
    this.#set("_NET_WM_STATE", "ATOM", states);
    client.MapWindow(this.#id);
  }

  #takeContent(): void {
    this.#x.client.ReparentWindow(this.#content, this.#id, 0, 0);
  }

  #handle({ name, width = 0, height = 0 }: XEvent): void {
    if (name === "ClientMessage") this.onCloseRequest();
    if (name !== "ConfigureNotify") return;
    // The event's own place may be that within a frame of the window manager's.
    const { client, root } = this.#x;
    ask<XPoint>((done) => client.TranslateCoordinates(this.#id, root, 0, 0, done)).then(
      ({ destX: x, destY: y }) => this.onMove(scale({ x, y, width, height }, 1 / this.#pixelRatio)),
      () => undefined,
    );
  }

  #handleContent({ name, parent }: XEvent): void {
    // The window manager was faster.
    if (name === "ReparentNotify" && parent !== this.#id) this.#takeContent();
    if (name !== "DestroyNotify") return;
    const { client, listeners } = this.#x;
    listeners.delete(this.#content);
    listeners.delete(this.#id);
    client.DestroyWindow(this.#id);
  }
}
