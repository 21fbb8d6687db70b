import type { DevToolsSession } from "../browser/devtools.ts";

interface Frame {
  readonly parentId: string | undefined;
  readonly url: string;
}

/** The frames of one page, also those that the browser runs in processes of their own. */
export class PageFrames {
  readonly mainId: string;
  readonly #frames = new Map<string, Frame>();
  readonly #watchToo: (session: DevToolsSession) => void;

  /** `watchToo` gets the page's session and those of frames elsewhere, before anything runs in them. */
  constructor(mainId: string, page: DevToolsSession, watchToo: (session: DevToolsSession) => void) {
    this.mainId = mainId;
    this.#watchToo = watchToo;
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
    session.tell("Page.enable");
    session.tell("Runtime.enable");
    this.#watchToo(session);
    session.tell("Target.setAutoAttach", {
      autoAttach: true,
      // Or the frames inside it could ask for their documents before they are known here.
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "iframe" }],
    });
  }
}
