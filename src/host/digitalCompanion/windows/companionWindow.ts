import type { ShellWindow } from "../../../../platform/desktop-shell/index.ts";
import type { SurfaceOptions, SurfaceWindows } from "../../window/surfaceWindow.ts";

export type OpenWindow = Pick<SurfaceWindows, "open">["open"];

/** One of the companion's windows, of which there is never a second one. */
export class CompanionWindow {
  readonly #openWindow: OpenWindow;
  #opening: Promise<ShellWindow> | undefined;
  #window: ShellWindow | undefined;

  constructor(openWindow: OpenWindow) {
    this.#openWindow = openWindow;
  }

  /** The window, once its page is loaded and as long as it is there. */
  get current(): ShellWindow | undefined {
    return this.#window?.destroyed === false ? this.#window : undefined;
  }

  get isOpen(): boolean {
    return this.#opening !== undefined;
  }

  /** Whoever asks while it opens gets the same window. */
  open(options: SurfaceOptions): Promise<ShellWindow> {
    if (this.#opening) return this.#opening;
    const forget = () => {
      if (this.#opening !== opening) return;
      this.#opening = undefined;
      this.#window = undefined;
    };
    const opening = this.#openWindow(options).then(
      (window) => {
        if (this.#opening !== opening) {
          window.destroy();
          return window;
        }
        this.#window = window;
        window.once("closed", forget);
        return window;
      },
      (failure: unknown) => {
        forget();
        throw failure;
      },
    );
    this.#opening = opening;
    return opening;
  }

  close(): void {
    const window = this.#window;
    this.#opening = undefined;
    this.#window = undefined;
    window?.destroy();
  }
}
