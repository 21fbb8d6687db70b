import type { DevToolsRecord, DevToolsSession } from "../browser/devtools.ts";

/**
 * "guest" loads the document even when its site forbids frames: to the user, a guest view is a browser.
 * "embedded" ignores only `X-Frame-Options`.
 */
export type DocumentVerdict = boolean | "guest" | "embedded";

interface Header {
  readonly name: string;
  readonly value: string;
}

function withoutFramingRule({ name, value }: Header, isGuest: boolean): Header[] {
  if (name.toLowerCase() === "x-frame-options") return [];
  if (!isGuest || name.toLowerCase() !== "content-security-policy") return [{ name, value }];
  return [{ name, value: value.replace(/(?<=^|[;,])\s*frame-ancestors\b[^;,]*/gi, "") }];
}

async function allowFraming(
  browser: DevToolsSession,
  { requestId, responseStatusCode, responseHeaders = [] }: DevToolsRecord,
  isGuest: boolean,
): Promise<void> {
  const headers = (responseHeaders as Header[]).flatMap((header) => withoutFramingRule(header, isGuest));
  const isRedirect = responseStatusCode >= 300 && responseStatusCode < 400;
  if (isRedirect || JSON.stringify(headers) === JSON.stringify(responseHeaders))
    return browser.post("Fetch.continueRequest", { requestId });
  // The browser has parsed the original headers by now, so only a whole new response replaces them.
  const { body, base64Encoded } = await browser.send("Fetch.getResponseBody", { requestId });
  browser.post("Fetch.fulfillRequest", {
    requestId,
    responseCode: responseStatusCode,
    responseHeaders: headers.filter(({ name }) => !/^content-(?:encoding|length)$/i.test(name)),
    body: base64Encoded ? body : Buffer.from(body).toString("base64"),
  });
}

/**
 * Checks every document that a frame is about to load, before any request is sent. Pages under the
 * application's control decide for their frames; any other frame loads nothing.
 */
export function guardDocuments(
  browser: DevToolsSession,
  mayLoad: (frameId: string, url: string) => DocumentVerdict | Promise<DocumentVerdict>,
): void {
  // An aborted load leaves the frame as it is; any other failure would show an error page.
  const abort = (requestId: string) =>
    browser.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });

  /** Requests whose response is awaited. */
  const embedded = new Set<string>();

  async function decide(paused: DevToolsRecord): Promise<void> {
    const { requestId, frameId, request, responseStatusCode, responseErrorReason } = paused;
    if (responseStatusCode !== undefined || responseErrorReason !== undefined)
      return allowFraming(browser, paused, !embedded.delete(requestId));
    const verdict = await mayLoad(frameId, request.url);
    if (verdict === "embedded") embedded.add(requestId);
    if (verdict)
      browser.post("Fetch.continueRequest", {
        requestId,
        ...(verdict !== true && { interceptResponse: true }),
      });
    else abort(requestId);
  }

  browser.on("Fetch.requestPaused", (paused) => void decide(paused).catch(() => abort(paused.requestId)));
  browser.post("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] });
}
