import type { DevToolsSession } from "../browser/devtools.ts";
import type { PageFrames } from "./frames.ts";

/**
 * A guest view is a frame of the application's page that may show any web page. The page marks it:
 *
 *     <iframe data-partition="name" credentialless sandbox="allow-scripts allow-same-origin …">
 *
 * `credentialless` gives it storage that is apart from everything else and ends with the page. The mark is
 * read from the element, which nothing inside a frame can change. The element receives "did-navigate" and
 * "did-navigate-in-page" events, with the URL as their `detail`.
 */
export class GuestViews {
  readonly #session: DevToolsSession;
  readonly #frames: PageFrames;

  constructor(session: DevToolsSession, frames: PageFrames) {
    this.#session = session;
    this.#frames = frames;
  }

  /** Whether the frame is a guest view or is inside one. */
  async holds(frameId: string): Promise<boolean> {
    return (await this.#guestElement(this.#frames.outermostId(frameId))) !== undefined;
  }

  async reportNavigation(
    frameId: string,
    type: "did-navigate" | "did-navigate-in-page",
    url: string,
  ): Promise<void> {
    if (!/^https?:/.test(url) || this.#frames.outermostId(frameId) !== frameId) return;
    const backendNodeId = await this.#guestElement(frameId);
    if (backendNodeId === undefined) return;
    const { objectId } = (await this.#session.send("DOM.resolveNode", { backendNodeId })).object;
    await this.#session.send("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration:
        "function (type, detail) { this.dispatchEvent(new CustomEvent(type, { detail })); }",
      arguments: [{ value: type }, { value: url }],
    });
    this.#session.post("Runtime.releaseObject", { objectId });
  }

  async #guestElement(frameId: string | undefined): Promise<number | undefined> {
    if (frameId === undefined) return undefined;
    try {
      const { backendNodeId } = await this.#session.send("DOM.getFrameOwner", { frameId });
      const { node } = await this.#session.send("DOM.describeNode", { backendNodeId });
      const names = (node.attributes as string[]).filter((_, index) => index % 2 === 0);
      return ["data-partition", "credentialless", "sandbox"].every((name) => names.includes(name))
        ? backendNodeId
        : undefined;
    } catch {
      // The frame is gone already.
      return undefined;
    }
  }
}
