import { setTimeout as wait } from "node:timers/promises";
import { Browser, type BrowserEnd, type BrowserOptions } from "../browser/browser.ts";
import type { DevToolsConnection, DevToolsRecord } from "../browser/devtools.ts";
import { prepareProfile } from "../browser/profile.ts";
import type { Rectangle, ShellWindow, ShellWindowOptions } from "../interface.ts";
import type { Menus } from "../os/input/menus.ts";
import type { PageTransport } from "../transport/types.ts";
import { WebPage } from "./webPage.ts";
import { BrowserWindow } from "./window.ts";
import { guardDocuments } from "./documents.ts";
import { holdFor } from "./modality.ts";
import type { Overlay } from "./overlay/overlay.ts";
import type { Overlays } from "./overlay/overlays.ts";
import { OwnPages, type OwnPage } from "./ownPages.ts";

/** A window that was requested and has not opened yet. */
interface Expected {
  readonly url: string;
  readonly entry: string;
  readonly options: ShellWindowOptions;
  readonly window: PromiseWithResolvers<ShellWindow>;
  /** What a frameless window lies in. */
  readonly overlay: Promise<Overlay | undefined>;
}

export interface WindowsOptions {
  readonly transport: PageTransport;
  readonly menus: Menus;
  readonly headless: boolean;
  /** Absent where no window can do without a frame. */
  readonly overlays?: (() => Promise<Overlays>) | undefined;
  /** The browser's launch options; called before each launch. */
  readonly browser: () => Omit<BrowserOptions, "hostRules" | "headless">;
  /** The browser exited unexpectedly. */
  readonly browserGone: (end: BrowserEnd) => void;
  readonly allClosed: () => void;
}

const MAX_START_RETRIES = 10;
const START_RETRY_MS = 300;
const OPEN_TIMEOUT_MS = 60_000;

/** The application's windows, and the browser that draws them: it runs as long as there are any. */
export class Windows {
  readonly #options: WindowsOptions;
  readonly #windows = new Map<string, BrowserWindow>();
  readonly #expected = new Set<Expected>();
  #listening: Promise<void> | undefined;
  #browser: Browser | undefined;
  /** The origin of the application's pages. */
  #origin = "";
  /** The shell's own pages in this browser. */
  #ownPages: OwnPages | undefined;
  /** Resolves with the browser's first window. */
  #opened = Promise.withResolvers<void>();
  /** Settles when the browser before this one has gone; two cannot share their folder. */
  #ending = Promise.resolve();
  #ended = false;
  #overlays: Promise<Overlays | undefined> | undefined;
  /** Settles when the last requested window has opened. */
  #last: Promise<unknown> = Promise.resolve();

  constructor(options: WindowsOptions) {
    this.#options = options;
  }

  all(): readonly ShellWindow[] {
    return [...this.#windows.values()];
  }

  /** One after the other: the desktop doesn't tell which page a new window is for. */
  create(options: ShellWindowOptions): Promise<ShellWindow> {
    const window = this.#last.then(() => this.#create(options));
    this.#last = window.catch(() => undefined);
    return window;
  }

  async #create(options: ShellWindowOptions): Promise<ShellWindow> {
    const { transport } = this.#options;
    this.#listening ??= transport.listen();
    await this.#listening;
    await this.#ending;
    if (this.#ended) throw new Error("The application is ending");
    const address = transport.address(options);
    const overlay = this.#takeIntoOverlay(address.url, options, await this.#findOverlays(options));
    const expected = { ...address, options, overlay, window: Promise.withResolvers<ShellWindow>() };
    if (this.#browser) void this.#opened.promise.then(() => this.#browser?.openWindow(expected.url));
    else this.#start(expected, MAX_START_RETRIES);
    this.#expected.add(expected);
    const timer = setTimeout(() => {
      this.#expected.delete(expected);
      expected.window.reject(
        new Error(
          "The browser opened no window. If a company's policy disables its developer tools, name another browser in CORVANE_BROWSER.",
        ),
      );
    }, OPEN_TIMEOUT_MS);
    return expected.window.promise.finally(() => clearTimeout(timer));
  }

  async #findOverlays({ frameless }: ShellWindowOptions): Promise<Overlays | undefined> {
    if (!frameless) return undefined;
    this.#overlays ??= this.#options.overlays?.().catch(() => undefined);
    return this.#overlays;
  }

  /** To be called before the browser opens the window; without an overlay the window keeps its frame. */
  async #takeIntoOverlay(
    url: string,
    { frameless }: ShellWindowOptions,
    overlays: Overlays | undefined,
  ): Promise<Overlay | undefined> {
    if (!frameless) return undefined;
    const { applicationId } = this.#options.browser();
    const { hostname: host } = new URL(url);
    return overlays?.takeNext({ applicationId, host, ...frameless }).catch(() => undefined);
  }

  /** An empty window, in the middle of its parent or else of any other window. */
  async openOver(
    parent: ShellWindow | undefined,
    { width, height }: Pick<Rectangle, "width" | "height">,
  ): Promise<OwnPage> {
    const windows = [...this.#windows.values()];
    const owner = windows.find((window) => window === parent);
    const below = owner ?? windows[0];
    if (!below || !this.#ownPages) throw new Error("There is no window to open another one over");
    // Its bounds are not known immediately after it opens.
    await below.settled();
    const { targetId, page, bounds } = below;
    const place = {
      x: Math.round(bounds.x + (bounds.width - width) / 2),
      y: Math.round(bounds.y + (bounds.height - height) / 2),
      width,
      height,
    };
    const own = await this.#ownPages.openWindow(place, { targetId, session: page.session });
    if (owner) holdFor(owner, own);
    return own;
  }

  /** A hidden, blank page, optionally at a path on the application's origin. */
  async openHidden(path?: string): Promise<OwnPage> {
    if (!this.#ownPages) throw new Error("No browser runs without a window");
    return this.#ownPages.openHidden(path && new URL(path, this.#origin).href);
  }

  /** Force-closes all windows and shuts the browser down permanently. */
  async end(): Promise<void> {
    this.#ended = true;
    this.#endBrowser();
    await this.#ending;
  }

  #start(first: Expected, retries: number): void {
    const { transport, headless, browser: browserOptions } = this.#options;
    const { hostRules } = transport;
    const options = { ...browserOptions(), headless, hostRules, keepsCompiledCode: true };
    const { theme } = first.options;
    // On Linux the desktop's toolkit paints the window before the browser does.
    if (theme) options.environment = { GTK_THEME: `Adwaita:${theme}`, ...options.environment };
    prepareProfile(options.profile, first.url, first.options);
    const browser = new Browser(options, first.url);
    this.#browser = browser;
    this.#ownPages = new OwnPages(browser.connection, (url) => browser.openWindow(url));
    this.#opened = Promise.withResolvers();
    this.#follow(browser.connection, this.#ownPages);
    this.#origin = new URL(first.entry).origin;
    for (const name of ["notifications", "microphone", "clipboard-read"]) {
      browser.connection.browser.post("Browser.setPermission", {
        permission: { name },
        setting: "granted",
        origin: this.#origin,
      });
    }
    void browser.ended.then(async (end) => {
      if (end.code === 0 && this.#expected.has(first) && retries > 0) {
        // The browser of an earlier start was still ending, and this one left its window to it.
        await wait(START_RETRY_MS);
        if (this.#browser === browser) return this.#start(first, retries - 1);
      }
      this.#browserEnded(browser, end);
    });
  }

  #endBrowser(): void {
    const browser = this.#browser;
    if (!browser) return;
    this.#browser = undefined;
    this.#ending = browser.close();
  }

  #browserEnded(browser: Browser, end: BrowserEnd): void {
    if (this.#browser === browser) {
      this.#browser = undefined;
      this.#options.browserGone(end);
    }
    const failure = new Error(`The browser ended before it opened the window. ${end.stderr}`.trim());
    for (const { window } of this.#expected) window.reject(failure);
    this.#expected.clear();
    for (const id of this.#windows.keys()) this.#closed(id);
  }

  #follow(connection: DevToolsConnection, ownPages: OwnPages): void {
    const { browser } = connection;
    browser.on("Target.attachedToTarget", (event) => {
      if (!ownPages.take(event)) this.#attached(connection, event);
    });
    browser.on("Target.detachedFromTarget", ({ targetId }) => this.#closed(targetId));
    browser.on("Target.targetCrashed", ({ targetId, status, errorCode }) => {
      this.#windows.get(targetId)?.page.processGone(status, errorCode);
    });
    guardDocuments(browser, (frameId, url) => {
      const window = [...this.#windows.values()].find(({ page }) => page.frames.has(frameId));
      return window ? window.page.mayLoad(frameId, url) : ownPages.has(frameId);
    });
    browser.post("Target.setDiscoverTargets", { discover: true });
    browser.post("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true });
  }

  #attached(connection: DevToolsConnection, { sessionId, targetInfo }: DevToolsRecord): void {
    const { targetId, type, url } = targetInfo;
    if (url.startsWith("devtools:")) void this.#developerToolsOpened(connection, targetId);
    if (type !== "page" || url.startsWith("devtools:")) return;
    const expected = [...this.#expected].find((each) => each.url === url);
    if (!expected) {
      // Windows that the application has not asked for are not its own. Closed at its first moment
      // one would leave the page that opened it at a halt.
      connection.session(sessionId).post("Runtime.runIfWaitingForDebugger");
      connection.browser.post("Target.closeTarget", { targetId });
      return;
    }
    this.#expected.delete(expected);
    const { entry, options } = expected;
    const session = connection.session(sessionId);
    const { transport, menus, headless } = this.#options;
    const window: BrowserWindow = new BrowserWindow(connection.browser, targetId, options, (own) => {
      return new WebPage(
        own,
        { window: own, session, entry },
        { transport, menus, connection, headless, bridge: options.bridge },
      );
    });
    window.place(options, expected.overlay);
    this.#windows.set(targetId, window);
    this.#opened.resolve();
    expected.window.resolve(window);
  }

  async #developerToolsOpened({ browser }: DevToolsConnection, toolsId: string): Promise<void> {
    for (const [targetId, { page }] of this.#windows) {
      const tools = await browser.send("Target.getDevToolsTarget", { targetId }).catch(() => undefined);
      if (tools?.targetId === toolsId) page.developerTools = toolsId;
    }
  }

  #closed(targetId: string): void {
    for (const { page } of this.#windows.values()) {
      if (page.developerTools !== targetId) continue;
      page.developerTools = undefined;
      page.emit("developer-tools-closed");
    }
    const window = this.#windows.get(targetId);
    if (!window) return;
    this.#windows.delete(targetId);
    window.end();
    if (this.#windows.size > 0 || this.#expected.size > 0) return;
    this.#endBrowser();
    this.#options.allClosed();
  }
}
