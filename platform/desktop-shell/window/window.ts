import { setTimeout as wait } from "node:timers/promises";
import type { DevToolsSession } from "../browser/devtools.ts";
import { Emitter } from "../events.ts";
import type { Rectangle, ShellWindow, ShellWindowOptions, WindowEvents } from "../interface.ts";
import { displayAt, readDisplays, workAreaAt } from "./display.ts";
import type { Overlay } from "./overlay/overlay.ts";
import type { WebPage } from "./webPage.ts";

type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

/** How long a window may stay below its minimum size, so that nobody's drag is fought. */
const MINIMUM_SIZE_DELAY_MS = 300;
/** What a system's frame takes at most of each side. */
const FRAME = 40;
const SETTLE_STEP_MS = 20;
const SETTLE_TIMEOUT_MS = 400;

/** An application window of the browser. Its getters return the last state that the browser reported. */
export class BrowserWindow extends Emitter<WindowEvents> implements ShellWindow {
  readonly targetId: string;
  readonly page: WebPage;
  /** A page can veto closing, and the shell's script in the page delegates that decision to the host. */
  readonly closeCancellable = true;
  destroyed = false;
  focused = true;
  bounds: Rectangle;
  readonly #browser: DevToolsSession;
  readonly #id: Promise<number>;
  readonly #minimum: { readonly width: number; readonly height: number };
  #state: WindowState = "normal";
  #hidden = false;
  #commands = Promise.resolve();
  #minimumTimer: NodeJS.Timeout | undefined;
  /** Whether `close` has been emitted. */
  #closeEmitted = false;
  /** Has the place and shape of a frameless window. */
  #overlay: Overlay | undefined;

  constructor(
    browser: DevToolsSession,
    targetId: string,
    options: ShellWindowOptions,
    createPage: (window: BrowserWindow) => WebPage,
  ) {
    super();
    const { x = 0, y = 0, width, height, minimumWidth = 0, minimumHeight = 0 } = options;
    this.targetId = targetId;
    this.bounds = { x, y, width, height };
    this.#browser = browser;
    this.#minimum = { width: minimumWidth, height: minimumHeight };
    this.#id = this.#read();
    this.#id.catch(() => undefined);
    this.page = createPage(this);
  }

  /** Puts a new window in its place, should the browser have opened it in another. */
  place(
    { x, y, width, height, maximized = false }: ShellWindowOptions,
    overlay?: Promise<Overlay | undefined>,
  ): void {
    this.#enqueue(async () => {
      await this.refresh();
      await this.#enclose(await overlay);
      if (maximized) {
        this.maximize();
        return;
      }
      const placed = x !== undefined && y !== undefined;
      const wanted = placed ? { x, y, width, height } : await this.#centre(width, height);
      if (!sameRectangle(wanted, this.bounds)) this.setBounds(wanted);
    });
  }

  /** Resolves when all queued commands have completed. */
  async settled(): Promise<void> {
    for (let last; last !== this.#commands; await last) last = this.#commands;
  }

  get visible(): boolean {
    return !this.destroyed && !this.#hidden;
  }

  get minimized(): boolean {
    return this.#state === "minimized" && !this.#hidden;
  }

  get maximized(): boolean {
    return this.#state === "maximized";
  }

  get fullScreen(): boolean {
    return this.#state === "fullscreen";
  }

  async workArea(): Promise<Rectangle> {
    await this.settled();
    return workAreaAt(this.page.session, this.bounds);
  }

  async workAreas(): Promise<readonly Rectangle[]> {
    return (await readDisplays(this.page.session)).map(({ area }) => area);
  }

  show(): void {
    if (!this.#hidden) return;
    this.#shown();
    this.#enqueue(async () => this.#overlay?.setHidden(false));
    this.restore();
  }

  /** The browser cannot take a window off the desktop; minimised is the nearest to it. */
  hide(): void {
    this.#hidden = true;
    this.#enqueue(async () => this.#overlay?.setHidden(true));
    this.minimize();
  }

  focus(): void {
    this.#overlay?.focus();
    this.#browser.post("Target.activateTarget", { targetId: this.targetId });
    // A dead page does not notice that it should.
    this.page.input.focusModal();
  }

  restore(): void {
    this.#enqueue(async () => {
      if (this.minimized) await this.#place({ windowState: "normal" });
    });
  }

  minimize(): void {
    this.#enter("minimized");
  }

  maximize(): void {
    this.#enter("maximized");
  }

  unmaximize(): void {
    this.#enqueue(async () => {
      if (this.maximized) await this.#place({ windowState: "normal" });
    });
  }

  setFullScreen(on: boolean): void {
    if (on) this.#enter("fullscreen");
    else {
      this.#enqueue(async () => {
        if (this.fullScreen) await this.#place({ windowState: "normal" });
      });
    }
  }

  setBounds(bounds: Partial<Rectangle>): void {
    this.#enqueue(async () => {
      if (this.#overlay) {
        this.#moved({ ...this.bounds, ...bounds });
        this.#overlay.place(this.bounds);
        return;
      }
      const { x: left, y: top, width, height } = bounds;
      // The browser moves and sizes a window in its normal state only, and may come there by another.
      if (this.#state !== "normal") await this.#place({ windowState: "normal" });
      if (this.#state !== "normal") await this.#place({ windowState: "normal" });
      await this.#place({ left, top, width, height });
    });
  }

  /** Other windows are moved by their frame. */
  dragTo({ x, y }: Pick<Rectangle, "x" | "y">): void {
    if (this.#overlay) this.setBounds({ x, y });
  }

  /** The browser shows no progress on a taskbar or dock. */
  setProgress(): void {}

  close(): void {
    void this.mayClose().then((may) => {
      if (may) this.destroy();
    });
  }

  destroy(): void {
    this.#closeEmitted = true;
    this.#browser.post("Target.closeTarget", { targetId: this.targetId });
  }

  /** Emits `close` and returns whether no listener cancelled it. */
  async mayClose(): Promise<boolean> {
    // A listener that keeps the window's place reads it now.
    await this.refresh();
    if (this.destroyed) return true;
    this.#closeEmitted = true;
    this.emit("close", { preventDefault: () => (this.#closeEmitted = false) });
    return this.#closeEmitted;
  }

  /** Reads the window's current bounds and state, and emits events for the changes. */
  async refresh(): Promise<void> {
    await this.#read().catch(() => undefined);
  }

  setFocused(focused: boolean): void {
    if (focused === this.focused) return;
    this.focused = focused;
    if (focused) this.emit("focus");
  }

  /** The browser has closed the window. */
  end(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.focused = false;
    clearTimeout(this.#minimumTimer);
    this.page.end();
    // The browser skips `beforeunload` for a crashed page and when the application quits.
    if (!this.#closeEmitted) this.emit("close", { preventDefault() {} });
    this.emit("closed");
  }

  /** The middle of the display, with room for the frame that the system draws around the window. */
  async #centre(width: number, height: number): Promise<Rectangle> {
    const { area } = await displayAt(this.page.session, this.bounds);
    const fitting = {
      width: Math.min(width, area.width - 2 * FRAME),
      height: Math.min(height, area.height - 2 * FRAME),
    };
    return {
      x: area.x + Math.round((area.width - fitting.width) / 2),
      y: area.y + Math.round((area.height - fitting.height) / 2),
      ...fitting,
    };
  }

  async #enclose(overlay: Overlay | undefined): Promise<void> {
    if (!overlay) return;
    this.#overlay = overlay;
    overlay.onMove = (bounds) => this.#moved(bounds);
    overlay.onCloseRequest = () => this.close();
    const { pixelRatio } = await displayAt(this.page.session, this.bounds);
    await overlay.follow(this.page.session, pixelRatio);
  }

  #shown(): void {
    this.#hidden = false;
    this.emit("show");
  }

  #enter(state: WindowState): void {
    this.#enqueue(async () => {
      if (this.#overlay) return;
      // From one of its special states to another the browser goes through the normal one only.
      if (this.#state !== state && (this.minimized || this.fullScreen)) {
        await this.#place({ windowState: "normal" });
      }
      if (this.#state !== state) await this.#place({ windowState: state });
    });
  }

  /** Commands run in order, each from the state that the previous one left. */
  #enqueue(command: () => Promise<void>): void {
    // It fails only when the window is gone.
    this.#commands = this.#commands.then(command).catch(() => undefined);
  }

  async #place(
    bounds: { readonly windowState?: WindowState } & Readonly<Record<string, unknown>>,
  ): Promise<void> {
    const before = this.#state;
    await this.#browser.send("Browser.setWindowBounds", { windowId: await this.#id, bounds });
    await this.#read();
    // Window managers apply changes asynchronously, and may choose another state than the requested one.
    const end = performance.now() + SETTLE_TIMEOUT_MS;
    while (bounds.windowState && this.#state === before && performance.now() < end) {
      await wait(SETTLE_STEP_MS);
      await this.#read();
    }
  }

  async #read(): Promise<number> {
    const { windowId, bounds } = await this.#browser.send("Browser.getWindowForTarget", {
      targetId: this.targetId,
    });
    const { left: x, top: y, width, height, windowState } = bounds;
    if (!this.destroyed) this.#update(windowState, { x, y, width, height });
    return windowId;
  }

  #update(state: WindowState, bounds: Rectangle): void {
    // The browser knows nothing of what is around its window.
    if (this.#overlay) return;
    const before = { state: this.#state, bounds: this.bounds };
    this.#state = state;
    if (state !== "minimized") this.bounds = bounds;
    // A hidden window can be brought back by the taskbar.
    if (this.#hidden && before.state === "minimized" && state !== "minimized") this.#shown();
    if (state === "maximized" && before.state !== state) this.emit("maximize");
    if (state === "normal" && before.state === "maximized") this.emit("unmaximize");
    this.#reportBounds(before.bounds);
  }

  #moved(bounds: Rectangle): void {
    const before = this.bounds;
    this.bounds = bounds;
    this.#reportBounds(before);
  }

  #reportBounds(before: Rectangle): void {
    if (sameRectangle(this.bounds, before)) return;
    this.emit("bounds", this.bounds);
    this.#keepMinimum();
  }

  /** The browser lets its windows become as small as anyone likes; this brings them back. */
  #keepMinimum(): void {
    clearTimeout(this.#minimumTimer);
    const width = Math.max(this.bounds.width, this.#minimum.width);
    const height = Math.max(this.bounds.height, this.#minimum.height);
    if (this.#state !== "normal" || (width === this.bounds.width && height === this.bounds.height)) return;
    this.#minimumTimer = setTimeout(() => this.setBounds({ width, height }), MINIMUM_SIZE_DELAY_MS).unref();
  }
}

function sameRectangle(one: Rectangle, other: Rectangle): boolean {
  return one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;
}
