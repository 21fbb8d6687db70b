import type { DevToolsRecord, DevToolsSession } from "../browser/devtools.ts";

interface Frame {
  readonly parentId: string | undefined;
  readonly url: string;
}

export interface FramesOptions {
  /** Gets the page's session, and those of frames elsewhere before anything runs in them. */
  readonly attached: (session: DevToolsSession) => void;
  /** A frame shows the browser's error page in place of its own. */
  readonly failed: (frameId: string, url: string, session: DevToolsSession) => void;
  readonly navigated: (frameId: string, url: string, isInPage: boolean) => void;
  /** A frame below the main frame has finished loading. */
  readonly loaded: (frameId: string, url: string, session: DevToolsSession) => void;
}

/** The frames of one page, also those that the browser runs in processes of their own. */
export class PageFrames {
  readonly mainId: string;
  readonly #frames = new Map<string, Frame>();
  readonly #options: FramesOptions;

  constructor(mainId: string, page: DevToolsSession, options: FramesOptions) {
    this.mainId = mainId;
    this.#options = options;
    this.#frames.set(mainId, { parentId: undefined, url: "" });
    this.#watch(page);
  }

  has(frameId: string): boolean {
    return this.#frames.has(frameId);
  }

  /** The frame right below the page that holds the frame, or is it. */
  outermostId(frameId: string): string | undefined {
    const parentId = this.#frames.get(frameId)?.parentId;
    if (parentId === undefined) return undefined;
    return parentId === this.mainId ? frameId : this.outermostId(parentId);
  }

  outermostUrl(frameId: string): string | undefined {
    return this.#frames.get(this.outermostId(frameId) ?? "")?.url || undefined;
  }

  #watch(session: DevToolsSession): void {
    session.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
      this.#frames.set(frameId, { parentId: parentFrameId, url: "" });
    });
    session.on("Page.frameNavigated", ({ frame }) => this.#navigated(frame, session));
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) =>
      this.#options.navigated(frameId, url, true),
    );
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      const url = this.#frames.get(frameId)?.url;
      if (url && frameId !== this.mainId) this.#options.loaded(frameId, url, session);
    });
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      // Otherwise it has only moved to another process.
      if (reason === "remove") this.#frames.delete(frameId);
    });
    session.on("Target.attachedToTarget", ({ sessionId, waitingForDebugger }) => {
      const below = session.below(sessionId);
      this.#watch(below);
      if (waitingForDebugger) below.post("Runtime.runIfWaitingForDebugger");
      else void this.#readNavigated(below);
    });
    session.post("Page.enable");
    session.post("Runtime.enable");
    // Nobody reads these stacks. To number the lines of one, the browser parses each script on it anew, and
    // a library that only makes an error while it loads costs the window's start as much as its own code.
    session.post("Runtime.setMaxCallStackSizeToCapture", { size: 0 });
    this.#options.attached(session);
    session.post("Target.setAutoAttach", {
      autoAttach: true,
      // Otherwise nested frames could request their documents before they are registered here.
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "iframe" }],
    });
  }

  #navigated(
    { id, parentId, url, urlFragment = "", unreachableUrl }: DevToolsRecord,
    session: DevToolsSession,
  ): void {
    this.#frames.set(id, { parentId, url: unreachableUrl ?? url });
    if (unreachableUrl) this.#options.failed(id, unreachableUrl, session);
    else this.#options.navigated(id, url + urlFragment, false);
  }

  /** A frame that did not wait shows something already. */
  async #readNavigated(session: DevToolsSession): Promise<void> {
    const tree = await session.send("Page.getFrameTree").catch(() => undefined);
    if (tree) this.#navigated(tree.frameTree.frame, session);
  }
}
