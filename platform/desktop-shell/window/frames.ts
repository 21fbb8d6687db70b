import type { DevToolsSession } from "../browser/devtools.ts";

interface Frame {
  readonly parentId: string | undefined;
  readonly url: string;
}

const WORLD = "shell";
const BINDING = "openWindow";

/**
 * Keeps links in embedded frames from opening a window of the browser, in a world that the frame's own
 * scripts cannot reach. What those scripts open, the browser shows for a moment before it is closed.
 */
const linkScript = `if (window !== top) for (const type of ["click", "auxclick"]) addEventListener(type, (event) => {
  const link = event.composedPath().find((element) => element.href && element.matches?.("a, area"));
  const { button, ctrlKey, metaKey, shiftKey } = event;
  const opens = button === 1 || ctrlKey || metaKey || shiftKey || link?.target === "_blank";
  if (!link || !opens || !event.isTrusted || event.defaultPrevented) return;
  event.preventDefault();
  ${BINDING}(String(link.href));
});`;

/** The frames of one page, also those that the browser runs in processes of their own. */
export class PageFrames {
  readonly mainId: string;
  readonly #frames = new Map<string, Frame>();
  readonly #newWindow: (url: string) => void;

  /** `newWindow` hears of the windows that the user asked a frame for. */
  constructor(mainId: string, page: DevToolsSession, newWindow: (url: string) => void) {
    this.mainId = mainId;
    this.#newWindow = newWindow;
    this.#frames.set(mainId, { parentId: undefined, url: "" });
    this.#watch(page);
  }

  has(frameId: string): boolean {
    return this.#frames.has(frameId);
  }

  /** The address of the frame right below the page that holds the frame, or is it. */
  outermostUrl(frameId: string): string | undefined {
    let frame = this.#frames.get(frameId);
    while (frame?.parentId !== undefined && frame.parentId !== this.mainId) {
      frame = this.#frames.get(frame.parentId);
    }
    return frame?.url || undefined;
  }

  #watch(session: DevToolsSession): void {
    session.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
      this.#frames.set(frameId, { parentId: parentFrameId, url: "" });
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      this.#frames.set(frame.id, { parentId: frame.parentId, url: frame.unreachableUrl ?? frame.url });
    });
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      // Otherwise it has only moved to another process.
      if (reason === "remove") this.#frames.delete(frameId);
    });
    session.on("Target.attachedToTarget", ({ sessionId }) => {
      const frame = session.below(sessionId);
      this.#watch(frame);
      frame.tell("Runtime.runIfWaitingForDebugger");
    });
    session.on("Page.windowOpen", ({ url, userGesture }) => {
      if (userGesture && !url.startsWith("about:")) this.#newWindow(url);
    });
    session.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === BINDING) this.#newWindow(payload);
    });
    session.tell("Page.enable");
    session.tell("Runtime.enable");
    session.tell("Runtime.addBinding", { name: BINDING, executionContextName: WORLD });
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source: linkScript, worldName: WORLD });
    session.tell("Target.setAutoAttach", {
      autoAttach: true,
      // Or the frames inside it could ask for their documents before they are known here.
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "iframe" }],
    });
  }
}
