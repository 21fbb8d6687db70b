import type {
  BrowserRequest,
  BrowserResponse,
  DesktopShell,
  PrintJob,
  SeparateBrowser,
} from "../interface.ts";

const A4_INCHES = { paperWidth: 210 / 25.4, paperHeight: 297 / 25.4 };
const READ_BYTES = 1024 * 1024;
/** Nobody can scroll on paper: what a screen would show a part of grows to its content, and long lines of code wrap. */
const UNFOLD_SCROLLED = `{
  const scrolled = Array.from(document.querySelectorAll("body *"), (element) => [element, getComputedStyle(element)])
    .filter(([, { overflowX, overflowY }]) => /auto|scroll/.test(overflowX + overflowY))
    .map(([element, { display, whiteSpace }]) => [element, display === "block", whiteSpace === "pre"]);
  for (const [{ style }, isBlock, isCode] of scrolled) {
    const set = (name, value) => style.setProperty(name, value, "important");
    set("overflow", "visible");
    set("max-height", "none");
    set("min-height", "min-content");
    // Still holds its floats and margins.
    if (isBlock) set("display", "flow-root");
    if (isCode) set("white-space", "pre-wrap");
    if (isCode) set("overflow-wrap", "anywhere");
  }
}`;

/** Serves the document's own URL once. Every other request, and so every navigation, is refused. */
function serveOnce({ url, html, contentSecurityPolicy }: PrintJob) {
  let isServed = false;
  return async (request: BrowserRequest): Promise<BrowserResponse | undefined> => {
    if (isServed || request.url !== url) return undefined;
    isServed = true;
    return {
      status: 200,
      headers: [
        ["Content-Type", "text/html; charset=utf-8"],
        ["Content-Security-Policy", contentSecurityPolicy],
        // No new windows, and no refresh to an address that needs no request.
        ["Content-Security-Policy", "sandbox allow-same-origin"],
      ],
      body: html,
    };
  };
}

async function print(browser: SeparateBrowser, job: PrintJob): Promise<Uint8Array> {
  const { devTools, closed } = browser;
  const { targetId } = await devTools.send("Target.createTarget", {
    url: "about:blank",
    newWindow: true,
    ...job.size,
  });
  const { sessionId } = await devTools.send("Target.attachToTarget", { targetId, flatten: true });
  const page = devTools.below(sessionId);
  const loaded = Promise.withResolvers<void>();
  page.on("Inspector.targetCrashed", () => void browser.close());
  page.on(
    "Page.frameNavigated",
    ({ frame }) => frame.url === job.url && page.on("Page.loadEventFired", loaded.resolve),
  );
  await Promise.all([page.send("Page.enable"), page.send("Inspector.enable")]);
  const { errorText } = await page.send("Page.navigate", { url: job.url });
  if (errorText) throw new Error(errorText);
  await Promise.race([loaded.promise, closed]);
  await page.send("Runtime.evaluate", { expression: "document.fonts.ready", awaitPromise: true });
  await page.send("Runtime.evaluate", { expression: UNFOLD_SCROLLED });
  const { stream: handle } = await page.send("Page.printToPDF", {
    ...A4_INCHES,
    printBackground: true,
    preferCSSPageSize: true,
    transferMode: "ReturnAsStream",
  });
  const chunks: Buffer[] = [];
  for (let length = 0; ;) {
    const { data, base64Encoded, eof } = await page.send("IO.read", { handle, size: READ_BYTES });
    const chunk = Buffer.from(data, base64Encoded ? "base64" : "utf8");
    chunks.push(chunk);
    length += chunk.length;
    if (eof || length > job.maxBytes) return Buffer.concat(chunks);
  }
}

/** Prints in a browser of its own that has no window and no network. */
export async function printToPdf(
  openBrowser: DesktopShell["openBrowser"],
  job: PrintJob,
): Promise<Uint8Array> {
  job.signal.throwIfAborted();
  const browser = await openBrowser({ visible: false, respond: serveOnce(job) });
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(job.signal.reason);
  job.signal.addEventListener("abort", abort);
  if (job.signal.aborted) abort();
  try {
    return await Promise.race([print(browser, job), aborted.promise]);
  } finally {
    job.signal.removeEventListener("abort", abort);
    await browser.close();
  }
}
