import type { DevToolsSession } from "../browser/devtools.ts";

/** Decides about the documents of its frames. */
export interface DocumentOwner {
  mayLoad(frameId: string, url: string): boolean;
  loadFailed?(frameId: string, url: string, reason: string): void;
}

/**
 * Has every document that a frame of the browser is about to load decided by the frame's owner, before
 * anything is sent. A frame without an owner loads nothing.
 */
export function guardDocuments(
  browser: DevToolsSession,
  ownerOf: (frameId: string) => DocumentOwner | undefined,
): void {
  browser.on(
    "Fetch.requestPaused",
    ({ requestId, frameId, request, responseErrorReason, responseStatusCode }) => {
      const owner = ownerOf(frameId);
      const asked = responseErrorReason === undefined && responseStatusCode === undefined;
      if (asked && !owner?.mayLoad(frameId, request.url)) {
        // An aborted load leaves the frame as it is; any other failure would show an error page.
        browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
        return;
      }
      if (responseErrorReason !== undefined) owner?.loadFailed?.(frameId, request.url, responseErrorReason);
      // The answer matters only where there may be none.
      browser.tell("Fetch.continueRequest", { requestId, ...(asked && { interceptResponse: true }) });
    },
  );
  browser.tell("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] });
}
