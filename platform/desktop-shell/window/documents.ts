import type { DevToolsSession } from "../browser/devtools.ts";

/**
 * Has every document that a frame of the browser is about to load decided, before anything is sent.
 * A page under the application's control knows its frames; any other frame loads nothing.
 */
export function guardDocuments(
  browser: DevToolsSession,
  mayLoad: (frameId: string, url: string) => boolean,
): void {
  browser.on("Fetch.requestPaused", ({ requestId, frameId, request }) => {
    if (mayLoad(frameId, request.url)) browser.tell("Fetch.continueRequest", { requestId });
    // An aborted load leaves the frame as it is; any other failure would show an error page.
    else browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  });
  browser.tell("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] });
}
