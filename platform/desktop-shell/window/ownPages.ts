import type { DevToolsConnection, DevToolsRecord, DevToolsSession } from "../browser/devtools.ts";
import type { Rectangle } from "../interface.ts";

/** A page that is there already, and whose window another one may open over. */
export interface Opener {
  readonly targetId: string;
  readonly session: DevToolsSession;
}

interface Expected {
  readonly urls: readonly string[];
  readonly opener: Opener | undefined;
  readonly resolve: (page: OwnPage) => void;
}

/** Without this a blank page is white until it has content, even in dark mode. */
const SCHEME = `<meta name="color-scheme" content="light dark">`;

/** A page that has not begun to open a window by then must not do so later, when the browser has. */
const OPENER_TIMEOUT_MS = 500;
/** After this time without a word, the page is dead or busy, and the browser opens the window. */
const OPENER_SILENCE_MS = 1000;
/** How long a window that the page has opened may take to appear. */
const APPEARANCE_TIMEOUT_MS = 5000;

/** A page of the shell's own: blank, none of the application's, and drawn through DevTools. */
export class OwnPage {
  readonly targetId: string;
  readonly session: DevToolsSession;
  readonly closed: Promise<void>;
  readonly #browser: DevToolsSession;

  constructor(browser: DevToolsSession, targetId: string, session: DevToolsSession) {
    this.#browser = browser;
    this.targetId = targetId;
    this.session = session;
    this.closed = new Promise((resolve) => session.on("detached", () => resolve()));
  }

  /** Evaluates an expression with a user gesture. */
  async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.session.send("Runtime.evaluate", {
      expression,
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Changes the window's height by a delta; only the system knows the size of its frame. */
  async grow(by: number): Promise<void> {
    const { bounds } = await this.#window();
    await this.place({ height: bounds.height + by });
  }

  async place({ x: left, y: top, width, height }: Partial<Rectangle>): Promise<void> {
    const { windowId } = await this.#window();
    const bounds = { left, top, width, height };
    await this.#browser.send("Browser.setWindowBounds", { windowId, bounds });
  }

  #window(): Promise<DevToolsRecord> {
    return this.#browser.send("Browser.getWindowForTarget", { targetId: this.targetId });
  }

  focus(): void {
    this.#browser.post("Target.activateTarget", { targetId: this.targetId });
  }

  close(): void {
    this.#browser.post("Target.closeTarget", { targetId: this.targetId });
  }
}

/** Opens the pages that the shell itself needs in one run of the browser. */
export class OwnPages {
  readonly #connection: DevToolsConnection;
  readonly #startWindow: (url: string) => void;
  readonly #expected = new Set<Expected>();
  readonly #hidden = new Set<string>();
  #count = 0;

  /** `startWindow` has the browser open an application window at an address, which takes its time. */
  constructor(connection: DevToolsConnection, startWindow: (url: string) => void) {
    this.#connection = connection;
    this.#startWindow = startWindow;
  }

  /** A hidden, blank page, at the given URL if there is one. */
  async openHidden(url?: string): Promise<OwnPage> {
    const { browser } = this.#connection;
    const { targetId } = await browser.send("Target.createTarget", { url: "about:blank", hidden: true });
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
    const page = new OwnPage(browser, targetId, this.#connection.session(sessionId));
    if (url !== undefined) await this.#settle(page, url);
    return page;
  }

  async #settle({ targetId, session, closed }: OwnPage, url: string): Promise<void> {
    this.#hidden.add(targetId);
    void closed.then(() => this.#hidden.delete(targetId));
    session.on("Fetch.requestPaused", ({ requestId }) => {
      const html = { name: "content-type", value: "text/html" };
      session.post("Fetch.fulfillRequest", { requestId, responseCode: 200, responseHeaders: [html] });
    });
    await session.send("Fetch.enable", { patterns: [{ urlPattern: url }] });
    await session.send("Page.navigate", { url });
    await session.send("Fetch.disable");
  }

  /** A window with nothing in it. The opener's page opens it at once, unless it is dead or busy. */
  async openWindow(bounds: Rectangle, opener: Opener | undefined): Promise<OwnPage> {
    const number = ++this.#count;
    const url = `about:blank#${number}`;
    // The browser itself starts no window at the first address, and pages may not open the second.
    const startUrl = `data:text/html,${encodeURIComponent(SCHEME)}#${number}`;
    const opened = Promise.withResolvers<OwnPage>();
    const expected = { urls: [url, startUrl], opener, resolve: opened.resolve };
    this.#expected.add(expected);
    let isStarted = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const startIn = (delayMs: number) => {
      clearTimeout(timer);
      if (isStarted || !this.#expected.has(expected)) return;
      timer = setTimeout(() => {
        isStarted = true;
        this.#startWindow(startUrl);
      }, delayMs);
    };
    startIn(opener ? OPENER_SILENCE_MS : 0);
    if (opener)
      openFrom(opener, url, bounds).then(
        (isOpening) => startIn(isOpening ? APPEARANCE_TIMEOUT_MS : 0),
        () => startIn(0),
      );
    const page = await opened.promise;
    clearTimeout(timer);
    if (isStarted) await page.place(bounds);
    return page;
  }

  /** Whether a new page is one of these; anything else must not stay. */
  take({ sessionId, targetInfo }: DevToolsRecord): boolean {
    const { targetId, url, openerId, canAccessOpener } = targetInfo;
    const expected = [...this.#expected].find((each) =>
      url === "" ? !canAccessOpener && openerId === each.opener?.targetId : each.urls.includes(url),
    );
    if (!expected) return false;
    this.#expected.delete(expected);
    const session = this.#connection.session(sessionId);
    session.post("Runtime.runIfWaitingForDebugger");
    session.post("Runtime.evaluate", { expression: `document.head.innerHTML = ${JSON.stringify(SCHEME)}` });
    expected.resolve(new OwnPage(this.#connection.browser, targetId, session));
    return true;
  }

  /** Whether the frame is a hidden page that the shell is navigating. */
  has(frameId: string): boolean {
    return this.#hidden.has(frameId);
  }
}

/** Whether the page was in time to open the window. */
async function openFrom({ session, targetId }: Opener, url: string, bounds: Rectangle): Promise<boolean> {
  const deadline = Date.now() + OPENER_TIMEOUT_MS;
  // A world of its own, where the page's scripts have changed nothing.
  const { executionContextId } = await session.send("Page.createIsolatedWorld", { frameId: targetId });
  const { x, y, width, height } = bounds;
  const features = `popup,noopener,left=${x},top=${y},width=${width},height=${height}`;
  const { result } = await session.send("Runtime.evaluate", {
    contextId: executionContextId,
    expression: `Date.now() < ${deadline} && (open(${JSON.stringify(url)}, "_blank", ${JSON.stringify(features)}), true)`,
    userGesture: true,
  });
  return result.value === true;
}
