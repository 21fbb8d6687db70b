import { format } from "node:util";
import type { DevToolsConnection, DevToolsRecord, DevToolsSession } from "../browser/devtools.ts";
import { Emitter } from "../events.ts";
import {
  PageGoneError,
  type KeyInput,
  type NavigationPolicy,
  type PageEvents,
  type Rectangle,
  type ShellWebPage,
} from "../interface.ts";
import type { Menus } from "../desk/input/menus.ts";
import { PageInput } from "../desk/input/pageInput.ts";
import type { PageRoad, PageTarget } from "../road/types.ts";
import type { BrowserWindow } from "./window.ts";
import { PageFrames } from "./frames.ts";
import type { WindowSight } from "./sight.ts";

export interface PageSurroundings {
  readonly road: PageRoad;
  readonly connection: DevToolsConnection;
  readonly menus: Menus;
  readonly headless: boolean;
  /** The application's own script for the page. */
  readonly bridge: string;
}

/** Console calls by the level that they stand for; all others are information. */
const levels: Readonly<Record<string, number>> = { verbose: 0, debug: 0, warning: 2, error: 3, assert: 3 };

/** The browser's numbers for why a document did not come. */
const loadErrors: Readonly<Record<string, readonly [code: number, description: string]>> = {
  Aborted: [-3, "ERR_ABORTED"],
  TimedOut: [-7, "ERR_TIMED_OUT"],
  AccessDenied: [-10, "ERR_ACCESS_DENIED"],
  BlockedByClient: [-20, "ERR_BLOCKED_BY_CLIENT"],
  BlockedByResponse: [-27, "ERR_BLOCKED_BY_RESPONSE"],
  ConnectionClosed: [-100, "ERR_CONNECTION_CLOSED"],
  ConnectionReset: [-101, "ERR_CONNECTION_RESET"],
  ConnectionRefused: [-102, "ERR_CONNECTION_REFUSED"],
  ConnectionAborted: [-103, "ERR_CONNECTION_ABORTED"],
  ConnectionFailed: [-104, "ERR_CONNECTION_FAILED"],
  NameNotResolved: [-105, "ERR_NAME_NOT_RESOLVED"],
  InternetDisconnected: [-106, "ERR_INTERNET_DISCONNECTED"],
  AddressUnreachable: [-109, "ERR_ADDRESS_UNREACHABLE"],
};
const otherLoadError = [-2, "ERR_FAILED"] as const;

/** How a process can end, where the browser has another word for it. */
const endReasons: Readonly<Record<string, string>> = {
  normal: "clean-exit",
  abnormal: "abnormal-exit",
  "failed to launch": "launch-failed",
  "integrity failure": "integrity-failure",
};

/** How much larger everything is one zoom level up. */
const ZOOM_STEP = 1.2;

/** How often a page is asked for a sign of life, and how long it may take. */
const PULSE_MS = 5000;

/** The page of one window, as the browser's DevTools and the shell's own script in it tell of it. */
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
  readonly #surroundings: PageSurroundings;
  #policy: NavigationPolicy | undefined;
  /** Whether the page is about to load something in its place. */
  #navigating = false;
  /** Whether the page's process has died and not been started again. */
  #crashed = false;
  /** Whether the page has not answered for too long. */
  #silent = false;
  /** Whether one of the page's own dialogs holds it up. */
  #dialog = false;
  readonly #pulse: NodeJS.Timeout;

  constructor(window: BrowserWindow, target: PageTarget, surroundings: PageSurroundings) {
    super();
    this.#window = window;
    this.#target = target;
    this.#surroundings = surroundings;
    const { session } = target;
    const { road } = surroundings;
    this.session = session;
    // First of all: a frame that goes on below must find the application's schemes.
    road.admit(target).catch(() => undefined);
    this.input = this.#takeInput();
    this.frames = new PageFrames(window.targetId, session, (process) => this.input.watch(process));
    this.#listen(session);
    this.#pulse = this.#watchPulse(session);
    road.onShellScript(target, "window", (sight: WindowSight) => this.#see(sight));
  }

  get developerToolsOpen(): boolean {
    return this.developerTools !== undefined;
  }

  send(channel: string, payload?: unknown): void {
    this.#surroundings.road.send(this.#target, channel, payload);
  }

  reload({ ignoreCache = false }: { readonly ignoreCache?: boolean } = {}): void {
    const { session } = this.#target;
    // A busy script would keep the old page for as long as it runs.
    if (this.#silent) session.tell("Runtime.terminateExecution");
    session.tell("Page.reload", { ignoreCache });
  }

  setZoomLevel(level: number): void {
    this.zoomLevel = level;
    const zoom = ZOOM_STEP ** level;
    this.input.zoom = zoom;
    this.#magnify(zoom).catch(() => undefined);
  }

  toggleDeveloperTools(): void {
    const { browser } = this.#surroundings.connection;
    const { developerTools: targetId } = this;
    if (targetId !== undefined) browser.tell("Target.closeTarget", { targetId });
    else browser.tell("Target.openDevTools", { targetId: this.#window.targetId });
  }

  async evaluate(expression: string, { userGesture = false } = {}): Promise<unknown> {
    // The browser would answer when there is a page again.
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

  /** The part of the display below the given bounds that windows may cover. */
  async workArea(bounds: Rectangle): Promise<Rectangle> {
    const { area } = await this.#screen(bounds);
    return area;
  }

  /** Whether a frame of this page may load a document from the address. */
  mayLoad(frameId: string, url: string): boolean {
    if (frameId !== this.frames.mainId) {
      return this.#policy?.frame(this.#surroundings.road.applicationAddress(url)) ?? true;
    }
    if (withoutQuery(url) === this.#target.entry) return true;
    // Who asked is not known here: a frame can send its whole page away.
    this.#policy?.leave(url, true);
    return false;
  }

  /** A document of a frame did not come. */
  loadFailed(frameId: string, url: string, reason: string): void {
    const [code, description] = loadErrors[reason] ?? otherLoadError;
    const mainFrame = frameId === this.frames.mainId;
    const outermost = mainFrame ? undefined : this.frames.outermostUrl(frameId);
    const { road } = this.#surroundings;
    this.emit("load-failed", {
      code,
      description,
      url: road.applicationAddress(url),
      mainFrame,
      outermostFrameUrl: outermost && road.applicationAddress(outermost),
    });
  }

  processGone(reason: string, exitCode: number): void {
    this.#crashed = true;
    this.emit("process-gone", { reason: endReasons[reason] ?? reason, exitCode });
  }

  end(): void {
    this.destroyed = true;
    clearInterval(this.#pulse);
    this.emit("destroyed");
  }

  async #screen(bounds: Rectangle): Promise<Screen> {
    const { screenInfos } = await this.session.send("Emulation.getScreenInfos");
    const screens: Screen[] = screenInfos.map((screen: DevToolsRecord) => ({
      area: {
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      },
      pixelRatio: screen.devicePixelRatio,
    }));
    const [first, ...others] = screens;
    if (!first) throw new Error("There is no display");
    const covered = ({ area }: Screen) => overlap(area, bounds);
    return others.reduce((best, screen) => (covered(screen) > covered(best) ? screen : best), first);
  }

  /** As if the window were smaller and its display finer: the page's own measures stay true. */
  async #magnify(zoom: number): Promise<void> {
    if (zoom === 1) {
      await this.session.send("Emulation.clearDeviceMetricsOverride");
      return;
    }
    const { pixelRatio } = await this.#screen(this.#window.bounds);
    await this.session.send("Emulation.setDeviceMetricsOverride", {
      width: 0,
      height: 0,
      deviceScaleFactor: pixelRatio * zoom,
      scale: zoom,
      mobile: false,
    });
  }

  #takeInput(): PageInput {
    const { road, menus } = this.#surroundings;
    const input = new PageInput(this.session, this.#window.targetId, {
      key: (pressed) => this.emit("key", pressed),
      accelerator: (combination) => menus.accelerate(this.#window, combination),
      contextMenu: (request) => {
        this.emit("context-menu", { ...request, linkUrl: road.applicationAddress(request.linkUrl) });
      },
      newWindow: (url) => this.#policy?.newWindow(url, true),
    });
    menus.follow(this.#window, input);
    return input;
  }

  #listen(session: DevToolsSession): void {
    session.on("Page.frameStartedNavigating", ({ frameId }) => {
      if (frameId === this.frames.mainId) this.#navigating = true;
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === this.frames.mainId) this.#navigating = false;
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== this.frames.mainId) return;
      this.url = frame.url + (frame.urlFragment ?? "");
      this.#crashed = false;
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === this.frames.mainId) this.url = url;
    });
    session.on("Page.loadEventFired", () => {
      // The browser lets only pages that the user has touched object to being closed.
      session.tell("Runtime.evaluate", { expression: "0", userGesture: true });
      this.emit("loaded");
    });
    session.on("Page.frameResized", () => void this.#window.refresh());
    session.on("Page.javascriptDialogOpening", ({ type }) => void this.#answerDialog(type));
    session.on("Page.javascriptDialogClosed", () => (this.#dialog = false));
    session.on("Runtime.consoleAPICalled", ({ type, args }) => {
      this.emit("console", levels[type] ?? 1, consoleText(args));
      // The browser keeps for us whatever a page logs.
      session.tell("Runtime.releaseObjectGroup", { objectGroup: "console" });
    });
    session.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception } }) => {
      this.emit("console", 3, exception?.description ? `${text} ${exception.description}` : text);
    });
    session.on("Log.entryAdded", ({ entry }) => this.emit("console", levels[entry.level] ?? 1, entry.text));
    session.tell("Log.enable");
  }

  #watchPulse(session: DevToolsSession): NodeJS.Timeout {
    let asked = false;
    const ask = async () => {
      asked = true;
      await session.send("Runtime.evaluate", { expression: "0" }).catch(() => undefined);
      asked = false;
      if (this.#silent && !this.#crashed) this.#window.emit("responsive");
      this.#silent = false;
    };
    return setInterval(() => {
      // A page may stand still in a debugger, and the browser may let one rest that nobody sees.
      if (this.#crashed || this.#dialog || this.developerToolsOpen || this.#window.minimized) return;
      if (!asked) void ask();
      else if (!this.#silent) {
        this.#silent = true;
        this.#window.emit("unresponsive");
      }
    }, PULSE_MS).unref();
  }

  async #answerDialog(type: string): Promise<void> {
    this.#dialog = true;
    let accept = false;
    // Where a page that stays open goes is decided when it asks for the document.
    if (type === "beforeunload") accept = this.#navigating || (await this.#window.mayClose());
    // The user answers the page's other dialogs where there is one.
    else if (!this.#surroundings.headless) return;
    this.session.tell("Page.handleJavaScriptDialog", { accept });
  }

  #see({ focused, newWindow, leave, embedded = false, bridgeFailure }: WindowSight): void {
    if (newWindow !== undefined) this.#policy?.newWindow(newWindow, embedded);
    if (leave !== undefined) this.#policy?.leave(leave, embedded);
    if (bridgeFailure !== undefined) {
      this.emit("bridge-failed", this.#surroundings.bridge, new Error(bridgeFailure));
    }
    if (focused !== undefined) this.#window.setFocused(focused);
    void this.#window.refresh();
  }
}

interface Screen {
  /** What windows may cover. */
  readonly area: Rectangle;
  readonly pixelRatio: number;
}

const withoutQuery = (url: string) => url.replace(/[?#].*$/s, "");

function overlap(one: Rectangle, other: Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return Math.max(0, width) * Math.max(0, height);
}

/** What the console shows for a call's arguments. */
function consoleText(values: readonly DevToolsRecord[]): string {
  return format(
    ...values.map(({ type, value, description }) =>
      type === "string" ? value : (description ?? String(value)),
    ),
  );
}
