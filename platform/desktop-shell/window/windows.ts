import { Browser, type BrowserEnd, type BrowserOptions } from "../browser/browser.ts";
import type { DevToolsConnection, DevToolsRecord } from "../browser/devtools.ts";
import type { ShellWindow, ShellWindowOptions } from "../interface.ts";
import type { PageRoad } from "../road/types.ts";
import { WebPage } from "./webPage.ts";
import { BrowserWindow } from "./window.ts";
import { guardDocuments } from "./documents.ts";

/** A window that the browser was asked for and has not opened yet. */
interface Expected {
  readonly url: string;
  readonly entry: string;
  readonly options: ShellWindowOptions;
  readonly window: PromiseWithResolvers<ShellWindow>;
}

export interface WindowsOptions {
  readonly road: PageRoad;
  readonly headless: boolean;
  /** Where and how the browser runs; asked before each of its starts. */
  readonly browser: () => Omit<BrowserOptions, "hostRules" | "headless">;
  /** The browser ended without being told to. */
  readonly browserGone: (end: BrowserEnd) => void;
  readonly allClosed: () => void;
}

/** The application's windows, and the browser that draws them: it runs as long as there are any. */
export class Windows {
  readonly #options: WindowsOptions;
  readonly #windows = new Map<string, BrowserWindow>();
  readonly #expected = new Set<Expected>();
  #listening: Promise<void> | undefined;
  #browser: Browser | undefined;
  /** Settles when the browser before this one has gone; two cannot share their folder. */
  #ending = Promise.resolve();

  constructor(options: WindowsOptions) {
    this.#options = options;
  }

  all(): readonly ShellWindow[] {
    return [...this.#windows.values()];
  }

  async create(options: ShellWindowOptions): Promise<ShellWindow> {
    const { road } = this.#options;
    this.#listening ??= road.listen();
    await this.#listening;
    await this.#ending;
    const window = Promise.withResolvers<ShellWindow>();
    const { entry, url } = road.address(options);
    this.#expected.add({ url, entry, options, window });
    if (this.#browser) this.#browser.openWindow(url);
    else this.#start(url, options);
    return window.promise;
  }

  /** Closes all windows, whoever objects, and ends the browser. */
  async close(): Promise<void> {
    this.#endBrowser();
    await this.#ending;
  }

  #endBrowser(): void {
    const browser = this.#browser;
    if (!browser) return;
    this.#browser = undefined;
    this.#ending = browser.close();
  }

  #start(url: string, { width, height, x, y }: ShellWindowOptions): void {
    const { road, headless, browser: browserOptions, browserGone } = this.#options;
    const place = [`--window-size=${width},${height}`];
    if (x !== undefined && y !== undefined) place.push(`--window-position=${x},${y}`);
    const browser = new Browser({ ...browserOptions(), headless, hostRules: road.hostRules }, url, place);
    this.#browser = browser;
    this.#follow(browser.connection);
    void browser.ended.then((end) => {
      const lost = this.#browser === browser;
      if (lost) {
        this.#browser = undefined;
        browserGone(end);
      }
      for (const { window } of this.#expected) {
        window.reject(new Error(`The browser ended before it opened the window. ${end.complaint}`.trim()));
      }
      this.#expected.clear();
      for (const id of this.#windows.keys()) this.#closed(id);
    });
  }

  #follow(connection: DevToolsConnection): void {
    const { browser } = connection;
    browser.on("Target.attachedToTarget", (event) => this.#attached(connection, event));
    browser.on("Target.detachedFromTarget", ({ targetId }) => this.#closed(targetId));
    browser.on("Target.targetCrashed", ({ targetId, status, errorCode }) => {
      this.#windows.get(targetId)?.page.processGone(status, errorCode);
    });
    guardDocuments(browser, (frameId) => {
      for (const { page } of this.#windows.values()) if (page.frames.has(frameId)) return page;
      return undefined;
    });
    browser.tell("Target.setDiscoverTargets", { discover: true });
    browser.tell("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true });
  }

  #attached(connection: DevToolsConnection, { sessionId, targetInfo }: DevToolsRecord): void {
    const { targetId, type, url } = targetInfo;
    if (type !== "page") return;
    const expected = [...this.#expected].find((each) => each.url === url);
    if (!expected) {
      // Windows that the application has not asked for are not its own.
      if (!url.startsWith("devtools:")) connection.browser.tell("Target.closeTarget", { targetId });
      return;
    }
    this.#expected.delete(expected);
    const { entry, options } = expected;
    const session = connection.session(sessionId);
    const { road, headless } = this.#options;
    const window: BrowserWindow = new BrowserWindow(connection.browser, targetId, options, (own) => {
      return new WebPage(own, { window: own, session, entry }, { road, connection, headless });
    });
    this.#windows.set(targetId, window);
    expected.window.resolve(window);
  }

  #closed(targetId: string): void {
    const window = this.#windows.get(targetId);
    if (!window) return;
    this.#windows.delete(targetId);
    window.end();
    if (this.#windows.size > 0 || this.#expected.size > 0) return;
    this.#endBrowser();
    this.#options.allClosed();
  }
}
