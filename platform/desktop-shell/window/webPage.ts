import type { DevToolsConnection, DevToolsSession } from "../browser/devtools.ts";
import { Emitter } from "../events.ts";
import {
  PageGoneError,
  type KeyInput,
  type NavigationPolicy,
  type PageEvents,
  type ShellWebPage,
} from "../interface.ts";
import type { Menus } from "../os/input/menus.ts";
import { PageInput } from "../os/input/pageInput.ts";
import type { PageTransport, PageTarget } from "../transport/types.ts";
import { magnify } from "./display.ts";
import type { DocumentVerdict } from "./documents.ts";
import { PageFrames } from "./frames.ts";
import { GuestViews } from "./guests.ts";
import { readLoadError } from "./loadErrors.ts";
import { Heartbeat } from "./heartbeat.ts";
import type { WindowReport } from "./windowReport.ts";
import { consoleLevel, consoleText, endReason } from "./terms.ts";
import type { BrowserWindow } from "./window.ts";

export interface WebPageOptions {
  readonly transport: PageTransport;
  readonly connection: DevToolsConnection;
  readonly menus: Menus;
  readonly headless: boolean;
  /** The application's own script for the page. */
  readonly bridge: string;
}

/** How much larger everything is one zoom level up. */
const ZOOM_STEP = 1.2;

/** The page of one window, as reported by DevTools and the shell's script in the page. */
export class WebPage extends Emitter<PageEvents> implements ShellWebPage {
  readonly session: DevToolsSession;
  readonly input: PageInput;
  readonly frames: PageFrames;
  destroyed = false;
  url = "";
  zoomLevel = 0;
  /** The target of the developer tools' own window. */
  developerTools: string | undefined;
  readonly #window: BrowserWindow;
  readonly #target: PageTarget;
  readonly #options: WebPageOptions;
  #policy: NavigationPolicy | undefined;
  #shown = false;
  /** Whether the page is about to load something in its place. */
  #navigating = false;
  /** Whether the latest such navigation is a reload. */
  #reloading = false;
  /** Whether the page's process has died and not been started again. */
  #crashed = false;
  /** Whether one of the page's own dialogs holds it up. */
  #dialog = false;
  readonly #heartbeat: Heartbeat;
  readonly #guests: GuestViews;

  constructor(window: BrowserWindow, target: PageTarget, options: WebPageOptions) {
    super();
    this.#window = window;
    this.#target = target;
    this.#options = options;
    const { session } = target;
    const { transport } = options;
    this.session = session;
    // Must come first: frames that are resumed below need the application's schemes.
    transport.admit(target).catch(() => undefined);
    this.input = this.#takeInput();
    this.frames = new PageFrames(window.targetId, session, {
      attached: (process) => this.input.watch(process),
      failed: (frameId, url, process) => void this.#loadFailed(frameId, url, process),
      loaded: (frameId, url, process) =>
        this.emit("frame-loaded", {
          url: transport.applicationAddress(url),
          async run(expression) {
            const { executionContextId: contextId } = await process.send("Page.createIsolatedWorld", {
              frameId,
            });
            await process.send("Runtime.evaluate", { expression, contextId });
          },
        }),
      navigated: (frameId, url, isInPage) => {
        this.#guests
          .reportNavigation(frameId, isInPage ? "did-navigate-in-page" : "did-navigate", url)
          .catch(() => undefined);
      },
    });
    this.#guests = new GuestViews(session, this.frames);
    this.#listen(session);
    this.#heartbeat = new Heartbeat(session, {
      // A page may be paused in a debugger, and the browser may suspend a hidden one.
      isPaused: () =>
        this.#crashed || this.#dialog || this.developerToolsOpen || window.minimized || !window.visible,
      lastMessageAt: () => transport.lastMessageAt(target),
      changed: (responsive) => window.emit(responsive ? "responsive" : "unresponsive"),
    });
    transport.onShellScript(target, "window", (report: WindowReport) => this.#handleReport(report));
  }

  get developerToolsOpen(): boolean {
    return this.developerTools !== undefined;
  }

  send(channel: string, payload?: unknown): void {
    this.#options.transport.send(this.#target, channel, payload);
  }

  reload({ ignoreCache = false }: { readonly ignoreCache?: boolean } = {}): void {
    const { session } = this.#target;
    // A busy script would keep the old page for as long as it runs.
    if (this.#heartbeat.unresponsive) session.post("Runtime.terminateExecution");
    session.post("Page.reload", { ignoreCache });
  }

  setZoomLevel(level: number): void {
    this.zoomLevel = level;
    // At other factors the browser puts the lists of a page's native controls elsewhere.
    const zoom = Math.round(ZOOM_STEP ** level * 20) / 20;
    this.input.zoom = zoom;
    magnify(this.session, this.#window.bounds, zoom).catch(() => undefined);
    this.emit("zoomed", level);
  }

  toggleDeveloperTools(): void {
    const { browser } = this.#options.connection;
    const { developerTools: targetId } = this;
    if (targetId !== undefined) browser.post("Target.closeTarget", { targetId });
    else browser.post("Target.openDevTools", { targetId: this.#window.targetId });
  }

  async evaluate(expression: string, { userGesture = false } = {}): Promise<unknown> {
    // The browser would not respond until the page is reloaded.
    if (this.destroyed || this.#crashed) throw new PageGoneError("The page is gone");
    const { result, exceptionDetails } = await this.session.send("Runtime.evaluate", {
      expression,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  setNavigationPolicy(policy: NavigationPolicy): void {
    this.#policy = policy;
  }

  consumeKeys(consumes: (input: KeyInput) => boolean): void {
    this.input.consumeKeys(consumes);
  }

  /** Whether a frame of this page may load a document from the address. */
  async mayLoad(frameId: string, url: string): Promise<DocumentVerdict> {
    if (frameId !== this.frames.mainId) {
      const address = this.#options.transport.applicationAddress(url);
      if (!(await this.#guests.holds(frameId))) {
        return this.#policy?.embeds?.(address) ? "embedded" : (this.#policy?.frame(address) ?? true);
      }
      // A document of the application's own origin could reach the page around the guest.
      if (this.#isOwn(url) || !this.#policy?.guest?.(address)) return false;
      return this.frames.outermostId(frameId) === frameId ? "guest" : true;
    }
    // After its first load the page is only ever reloaded. A frame can send it to any query, but not reload it.
    if (withoutQuery(url) === this.#target.entry) return !this.#shown || this.#reloading;
    // The initiator is unknown here: a frame can navigate its whole page.
    this.#delegateNavigation("leave", url, true);
    return false;
  }

  processGone(reason: string, exitCode: number): void {
    this.#crashed = true;
    this.emit("process-gone", { reason: endReason(reason), exitCode });
  }

  end(): void {
    this.destroyed = true;
    this.#heartbeat.stop();
    this.emit("destroyed");
  }

  /** Whether the address is one of the application's pages, which no other program would find. */
  #isOwn(url: string): boolean {
    return URL.parse(url)?.origin === new URL(this.#target.entry).origin;
  }

  #delegateNavigation(how: "newWindow" | "leave", url: string, embedded: boolean, opener?: string): void {
    if (!this.#isOwn(url)) this.#policy?.[how](url, embedded, opener);
  }

  async #loadFailed(frameId: string, url: string, session: DevToolsSession): Promise<void> {
    const { transport } = this.#options;
    const mainFrame = frameId === this.frames.mainId;
    const outermost = mainFrame ? undefined : this.frames.outermostUrl(frameId);
    this.emit("load-failed", {
      ...(await readLoadError(session, frameId)),
      url: transport.applicationAddress(url),
      mainFrame,
      outermostFrameUrl: outermost && transport.applicationAddress(outermost),
    });
  }

  #takeInput(): PageInput {
    const { transport, menus } = this.#options;
    const input = new PageInput(this.session, this.#window.targetId, {
      key: (pressed) => this.emit("key", pressed),
      accelerator: (combination) => menus.accelerate(this.#window, combination),
      contextMenu: (request) => {
        const linkUrl = this.#isOwn(request.linkUrl) ? "" : transport.applicationAddress(request.linkUrl);
        this.emit("context-menu", { ...request, linkUrl });
      },
      newWindow: (url, opener) => this.#delegateNavigation("newWindow", url, true, opener),
    });
    menus.follow(this.#window, input);
    return input;
  }

  #listen(session: DevToolsSession): void {
    session.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
      if (frameId !== this.frames.mainId) return;
      this.#navigating = true;
      if (!/sameDocument/i.test(navigationType)) this.#reloading = navigationType.startsWith("reload");
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === this.frames.mainId) this.#navigating = false;
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== this.frames.mainId) return;
      this.url = frame.url + (frame.urlFragment ?? "");
      this.#crashed = false;
      this.emit("navigated");
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === this.frames.mainId) this.url = url;
    });
    session.on("Page.loadEventFired", () => {
      // The browser lets only pages that the user has touched object to being closed.
      session.post("Runtime.evaluate", { expression: "0", userGesture: true });
      // The browser's error page does not count as loaded.
      if (!this.url.startsWith("chrome-error:")) this.emit("loaded");
      if (!this.#shown) this.#window.emit("ready-to-show");
      this.#shown = true;
    });
    session.on("Page.frameResized", () => void this.#window.refresh());
    session.on("Page.javascriptDialogOpening", ({ type }) => void this.#handleDialog(type));
    session.on("Page.javascriptDialogClosed", () => (this.#dialog = false));
    session.on("Runtime.consoleAPICalled", ({ type, args }) => {
      this.emit("console", consoleLevel(type), consoleText(args));
      // The browser keeps for us whatever a page logs.
      session.post("Runtime.releaseObjectGroup", { objectGroup: "console" });
    });
    session.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception } }) => {
      this.emit("console", 3, exception?.description ? `${text} ${exception.description}` : text);
    });
    session.on("Log.entryAdded", ({ entry }) => this.emit("console", consoleLevel(entry.level), entry.text));
    session.post("Log.enable");
  }

  async #handleDialog(type: string): Promise<void> {
    this.#dialog = true;
    let accept = false;
    // Whether a navigation is allowed is decided when its document is requested.
    if (type === "beforeunload") accept = this.#navigating || (await this.#window.mayClose());
    // The user answers the page's other dialogs where there is one.
    else if (!this.#options.headless) return;
    this.session.post("Page.handleJavaScriptDialog", { accept });
  }

  #handleReport(report: WindowReport): void {
    const { focused, newWindow, opener, leave, embedded = false, draggedTo, bridgeFailure } = report;
    if (draggedTo) return this.#window.dragTo(draggedTo);
    if (newWindow !== undefined) this.#delegateNavigation("newWindow", newWindow, embedded, opener);
    if (leave !== undefined) this.#delegateNavigation("leave", leave, embedded);
    if (bridgeFailure !== undefined) {
      this.emit("bridge-failed", this.#options.bridge, new Error(bridgeFailure));
    }
    if (focused !== undefined) this.#window.setFocused(focused);
    void this.#window.refresh();
  }
}

const withoutQuery = (url: string) => url.replace(/[?#].*$/s, "");
