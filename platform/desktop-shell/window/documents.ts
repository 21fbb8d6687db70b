import type { DevToolsSession } from "../browser/devtools.ts";
import type { WebPage } from "./webPage.ts";

/**
 * Has every document that a frame of the browser is about to load decided by the frame's page, before
 * anything is sent. Frames that belong to none of the application's pages load nothing.
 */
export function guardDocuments(
  browser: DevToolsSession,
  pageOf: (frameId: string) => WebPage | undefined,
): void {
  browser.on(
    "Fetch.requestPaused",
    ({ requestId, frameId, request, responseErrorReason, responseStatusCode }) => {
      const page = pageOf(frameId);
      const asked = responseErrorReason === undefined && responseStatusCode === undefined;
      if (asked && !page?.mayLoad(frameId, request.url)) {
        // An aborted load leaves the frame as it is; any other failure would show an error page.
        browser.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
        return;
      }
      if (responseErrorReason !== undefined) page?.loadFailed(frameId, request.url, responseErrorReason);
      // The answer matters only where there may be none.
      browser.tell("Fetch.continueRequest", { requestId, ...(asked && { interceptResponse: true }) });
    },
  );
  browser.tell("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] });
}
