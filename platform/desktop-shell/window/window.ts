import type { DevToolsSession } from "../browser/devtools.ts";
import { Emitter } from "../events.ts";
import type { Rectangle, ShellWindow, ShellWindowOptions, WindowEvents } from "../interface.ts";
import type { WebPage } from "./webPage.ts";

type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

/** How long a window may stay below its minimum size, so that nobody's drag is fought. */
const MINIMUM_SIZE_DELAY_MS = 300;

/** An application window of the browser. It answers with what the browser said last. */
export class BrowserWindow extends Emitter<WindowEvents> implements ShellWindow {
  readonly targetId: string;
  readonly page: WebPage;
  /** A page has a say in being closed, and the shell's script in the page gives it to the host. */
  readonly closeCancellable = true;
  destroyed = false;
  focused = true;
  bounds: Rectangle;
  readonly #browser: DevToolsSession;
  readonly #id: Promise<number>;
  readonly #minimum: { readonly width: number; readonly height: number };
  #state: WindowState = "normal";
  /** While the window is hidden: the state to come back to. */
  #hidden: WindowState | undefined;
  #minimumTimer: NodeJS.Timeout | undefined;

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

  get visible(): boolean {
    return !this.destroyed && this.#hidden === undefined;
  }

  get minimized(): boolean {
    return this.#state === "minimized";
  }

  get maximized(): boolean {
    return this.#state === "maximized";
  }

  get fullScreen(): boolean {
    return this.#state === "fullscreen";
  }

  workArea(): Promise<Rectangle> {
    return this.page.workArea(this.bounds);
  }

  show(): void {
    const state = this.#hidden;
    if (state === undefined) return;
    this.#hidden = undefined;
    this.#change(state);
    this.emit("show");
  }

  /** The browser cannot take a window off the desktop; minimised is the nearest to it. */
  hide(): void {
    if (this.#hidden !== undefined) return;
    this.#hidden = this.minimized ? "normal" : this.#state;
    this.#change("minimized");
  }

  focus(): void {
    this.#browser.tell("Target.activateTarget", { targetId: this.targetId });
  }

  restore(): void {
    if (this.minimized) this.#change("normal");
  }

  minimize(): void {
    this.#change("minimized");
  }

  maximize(): void {
    this.#change("maximized");
  }

  unmaximize(): void {
    if (this.maximized) this.#change("normal");
  }

  setFullScreen(on: boolean): void {
    if (on !== this.fullScreen) this.#change(on ? "fullscreen" : "normal");
  }

  setBounds({ x: left, y: top, width, height }: Partial<Rectangle>): void {
    // The browser moves and sizes a window in its normal state only.
    if (this.#state !== "normal") this.#place({ windowState: "normal" });
    this.#place({ left, top, width, height });
  }

  /** The browser shows no progress on a taskbar or dock. */
  setProgress(): void {}

  close(): void {
    void this.mayClose().then((may) => {
      if (may) this.destroy();
    });
  }

  destroy(): void {
    this.#browser.tell("Target.closeTarget", { targetId: this.targetId });
  }

  /** Asks whoever listens to `close`. */
  async mayClose(): Promise<boolean> {
    // A listener that keeps the window's place reads it now.
    await this.refresh();
    let may = true;
    if (!this.destroyed) this.emit("close", { preventDefault: () => (may = false) });
    return may;
  }

  /** Reads where and how the window stands now, and tells what has changed. */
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
    this.emit("closed");
  }

  #change(state: WindowState): void {
    // The browser leads from one special state to another through the normal one only.
    if (state !== "normal" && (this.minimized || this.fullScreen)) this.#place({ windowState: "normal" });
    this.#place({ windowState: state });
  }

  #place(bounds: Readonly<Record<string, unknown>>): void {
    this.#id
      .then((windowId) => this.#browser.send("Browser.setWindowBounds", { windowId, bounds }))
      .then(() => this.#read())
      // The window is gone.
      .catch(() => undefined);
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
    const before = { state: this.#state, bounds: this.bounds };
    this.#state = state;
    if (state !== "minimized") {
      this.bounds = bounds;
      // Whoever brings a hidden window back by the taskbar has shown it.
      if (this.#hidden !== undefined && before.state === "minimized") {
        this.#hidden = undefined;
        this.emit("show");
      }
    }
    if (state === "maximized" && before.state !== state) this.emit("maximize");
    if (state === "normal" && before.state === "maximized") this.emit("unmaximize");
    if (!sameRectangle(this.bounds, before.bounds)) this.emit("bounds", this.bounds);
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
