/*
 * Loads an already fetched page into a separate invisible browser, lets its scripts run, and
 * returns the resulting markup, the address it ended at and a warning if the rendering is partial.
 * The browser's requests are answered by one PageRequests object per rendering. A tab is prepared
 * while still blank, then navigated, and its markup is read again for as long as requests are
 * running. One signal joins the caller's abort, the time limit and the end of the work; when it
 * fires, the browser closes, and that ends whatever is still waiting.
 */
import type {
  DesktopShell,
  DevToolsTarget,
  SeparateBrowser,
} from "../../../../../platform/desktop-shell/index.ts";
import type { RenderedPage, RenderOptions } from "../capture.ts";
import { captureFailure } from "../failure.ts";
import { captureUrl } from "../network/addresses.ts";
import { MAX_PAGE_BYTES, type FetchedPage } from "../network/fetchPage.ts";
import { userAgent } from "../network/safeGet.ts";
import { PageRequests } from "./pageRequests.ts";
import { snapshotOf } from "./snapshot.ts";

/** These reach the network without a request that could be answered. */
const UNANSWERED = ["RTCPeerConnection", "webkitRTCPeerConnection", "WebTransport"];

/**
 * Runs in each new document before the page's own scripts. The properties can be neither written
 * nor redefined, so a page can't bring them back.
 */
const WITHOUT_UNANSWERED = `for (const name of ${JSON.stringify(UNANSWERED)})
  Object.defineProperty(globalThis, name, { value: undefined, writable: false, configurable: false });`;

/**
 * All settings are made while the tab shows about:blank, because the script added last only
 * affects documents created after it. Service workers are bypassed so that they can't answer in
 * place of `respond`.
 */
async function openPage({ devTools }: SeparateBrowser): Promise<DevToolsTarget> {
  const { targetId } = await devTools.send("Target.createTarget", { url: "about:blank" });
  const { sessionId } = await devTools.send("Target.attachToTarget", { targetId, flatten: true });
  const page = devTools.below(sessionId);
  await page.send("Page.enable");
  await page.send("Network.enable");
  await page.send("Network.setBypassServiceWorker", { bypass: true });
  await page.send("Network.setUserAgentOverride", { userAgent });
  await page.send("Page.addScriptToEvaluateOnNewDocument", { source: WITHOUT_UNANSWERED });
  return page;
}

/** Waits until the page has loaded, or stopped loading because it wanted to go elsewhere. */
async function load(page: DevToolsTarget, url: string): Promise<string> {
  // The listeners are set before navigating, since the events may arrive before the reply to
  // Page.navigate.
  const stopped = Promise.withResolvers<void>();
  let shown: string | undefined;
  page.on("Page.frameNavigated", ({ frame }) => {
    // Only the top frame has no parent. Leaving out about:blank keeps the end of the blank page's
    // loading from passing for the page's own.
    if (frame.parentId === undefined && frame.url !== "about:blank") shown = frame.id;
  });
  page.on("Page.frameStoppedLoading", (frame) => frame.frameId === shown && stopped.resolve());
  const { frameId, errorText } = await page.send("Page.navigate", { url });
  if (errorText) throw captureFailure("sourceUnavailable");
  // This wait has no limit of its own; the race in renderPage ends it when the browser closes.
  await stopped.promise;
  return frameId;
}

async function snapshot(page: DevToolsTarget, frameId: string, fragment: string): Promise<string> {
  // A world of its own, in which the page can't have replaced anything.
  const { executionContextId } = await page.send("Page.createIsolatedWorld", { frameId });
  // With awaitPromise the call lasts until the content has settled, and returnByValue brings the
  // string itself instead of a handle to it.
  const { result, exceptionDetails } = await page.send("Runtime.evaluate", {
    expression: snapshotOf(fragment, MAX_PAGE_BYTES),
    contextId: executionContextId,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw captureFailure("sourceUnavailable");
  // The expression gives null for markup with too many characters. The bytes are counted again
  // here because one character can take several: "é" has length 1 but two bytes in UTF-8.
  if (typeof result.value !== "string" || Buffer.byteLength(result.value) > MAX_PAGE_BYTES)
    throw captureFailure("sourceTooLarge");
  return result.value;
}

/** Has a hidden browser without a network of its own run the page's scripts, and gives what they made of it. */
export async function renderPage(
  shell: Pick<DesktopShell, "openBrowser">,
  page: FetchedPage,
  { signal, get, timeoutMs }: RenderOptions,
): Promise<RenderedPage> {
  const work = new AbortController();
  const limit = AbortSignal.any([signal, work.signal, AbortSignal.timeout(timeoutMs)]);
  const requests = new PageRequests(page, get, limit);
  let browser: SeparateBrowser | undefined;
  const close = () => void browser?.close();
  limit.addEventListener("abort", close);
  try {
    limit.throwIfAborted();
    browser = await shell.openBrowser({ visible: false, respond: (request) => requests.respond(request) });
    // An abort while the browser was opening found none to close, so it is checked again here; the
    // finally block then closes the browser.
    limit.throwIfAborted();
    const tab = await openPage(browser);
    // Never resolves, and only rejects when the tab crashes or the browser closes. After a
    // successful rendering the closing rejects it too, which Promise.race has already taken care
    // of.
    const ended = new Promise<never>((_resolve, reject) => {
      const fail = () => reject(captureFailure("sourceUnavailable"));
      tab.on("Inspector.targetCrashed", fail);
      void browser?.closed.then(fail);
    });
    const rendering = async () => {
      const frameId = await load(tab, page.url);
      const fragment = new URL(page.url).hash.slice(1);
      let html = await snapshot(tab, frameId, fragment);
      // An answer that arrives after a snapshot may still change the page, so the markup is taken
      // anew until no request is running.
      while (requests.areRunning) {
        await requests.settled();
        html = await snapshot(tab, frameId, fragment);
      }
      // Read after the snapshots, as scripts may have changed the address. The protocol gives the
      // fragment apart, with its "#": ".../shown" and "#top" are joined again.
      const { frameTree } = await tab.send("Page.getFrameTree");
      const { url, urlFragment = "" } = frameTree.frame;
      return { url: captureUrl(url + urlFragment).href, html };
    };
    const rendered = await Promise.race([rendering(), ended]);
    return { ...rendered, warnings: requests.isPartial ? ["webCapturePartialRendering"] : [] };
  } catch (failure) {
    // Once the limit has fired, any failure counts as its consequence, whatever its own message.
    // An abort by the caller gives the same code.
    if (limit.aborted) throw captureFailure("sourceTimeout");
    const isCode = failure instanceof Error && /^source[A-Za-z]+$/.test(failure.message);
    throw isCode ? failure : captureFailure("sourceUnavailable");
  } finally {
    // Removed before `work` is aborted, so that the abort stops only the remaining requests, and
    // the browser is closed by the awaited call below.
    limit.removeEventListener("abort", close);
    work.abort();
    await browser?.close();
  }
}
