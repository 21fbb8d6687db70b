import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { PrintJob } from "../interface.ts";
import { Browser, type BrowserOptions } from "./browser.ts";
import type { DevToolsConnection, DevToolsSession } from "./devtools.ts";

const A4_INCHES = { paperWidth: 210 / 25.4, paperHeight: 297 / 25.4 };
const READ_BYTES = 1024 * 1024;

/** Serves the document's own URL once. Every other request, and so every navigation, is cancelled. */
function serveOnly(page: DevToolsSession, { url, html, contentSecurityPolicy }: PrintJob): Promise<unknown> {
  let isServed = false;
  page.on("Fetch.requestPaused", ({ requestId, request }) => {
    if (isServed || request.url !== url)
      return page.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    isServed = true;
    page.post("Fetch.fulfillRequest", {
      requestId,
      responseCode: 200,
      responseHeaders: [
        { name: "Content-Type", value: "text/html; charset=utf-8" },
        { name: "Content-Security-Policy", value: contentSecurityPolicy },
        // No new windows, and no refresh to an address that needs no request.
        { name: "Content-Security-Policy", value: "sandbox allow-same-origin" },
      ],
      body: Buffer.from(html.buffer, html.byteOffset, html.length).toString("base64"),
    });
  });
  return page.send("Fetch.enable");
}

async function print(connection: DevToolsConnection, job: PrintJob): Promise<Uint8Array> {
  const { browser } = connection;
  const { browserContextId } = await browser.send("Target.createBrowserContext");
  const { targetId } = await browser.send("Target.createTarget", {
    url: "about:blank",
    browserContextId,
    newWindow: true,
    ...job.size,
  });
  const page = connection.session(
    (await browser.send("Target.attachToTarget", { targetId, flatten: true })).sessionId,
  );
  const loaded = Promise.withResolvers<void>();
  page.on("Inspector.targetCrashed", () => browser.post("Browser.close"));
  page.on(
    "Page.frameNavigated",
    ({ frame }) => frame.url === job.url && page.on("Page.loadEventFired", loaded.resolve),
  );
  await Promise.all([serveOnly(page, job), page.send("Page.enable"), page.send("Inspector.enable")]);
  const { errorText } = await page.send("Page.navigate", { url: job.url });
  if (errorText) throw new Error(errorText);
  await Promise.race([loaded.promise, connection.closed]);
  await page.send("Runtime.evaluate", { expression: "document.fonts.ready", awaitPromise: true });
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

/**
 * Prints in a browser of its own that has no window and no network, so that a hostile or endless document
 * never touches the application's pages and ends with its job.
 */
export async function printToPdf(
  options: Omit<BrowserOptions, "profile" | "headless" | "hostRules">,
  job: PrintJob,
): Promise<Uint8Array> {
  const profile = await mkdtemp(path.join(tmpdir(), `${job.partition}-`));
  const browser = new Browser(
    // Its own temporary files go with the profile.
    {
      ...options,
      environment: { ...options.environment, TMPDIR: profile },
      profile,
      headless: true,
      hardwareAcceleration: false,
      hostRules: "MAP * ~NOTFOUND",
    },
    "data:,",
  );
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(job.signal.reason);
  job.signal.addEventListener("abort", abort);
  if (job.signal.aborted) abort();
  try {
    return await Promise.race([print(browser.connection, job), aborted.promise]);
  } finally {
    job.signal.removeEventListener("abort", abort);
    await browser.killAll();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
