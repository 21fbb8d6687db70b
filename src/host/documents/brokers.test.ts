import { once } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PrintJob } from "../../../platform/desktop-shell/index.ts";
import { openLoopbackServer } from "../network/loopbackServer.ts";
import { startDocumentConvertBroker } from "./documentConvertBroker.ts";
import { startDocumentPageBroker } from "./documentPageBroker.ts";
import { startDocumentPrintBroker } from "./documentPrintBroker.ts";

const MEBIBYTE = 1024 * 1024;

async function connect(start: (environment: NodeJS.ProcessEnv) => Promise<() => Promise<void>>) {
  const environment = {};
  const stop = await start(environment);
  onTestFinished(async () => {
    vi.useRealTimers();
    await stop();
    expect(environment).toEqual({});
  });
  const [endpoint = "", token] = Object.values<string>(environment);
  return async (body: string, { query = "", headers = {}, signal = null as AbortSignal | null } = {}) => {
    const response = await fetch(endpoint + query, {
      method: "POST",
      body,
      signal,
      // On a busy machine the server may just be closing a connection that the next request would use again.
      headers: { Authorization: `Bearer ${token}`, Connection: "close", ...headers },
    });
    return `${response.status} ${await response.text()}`;
  };
}

test("the page broker returns a range of the viewer's pages, and a code for everything else", async () => {
  const viewer = await openLoopbackServer(({ url = "" }, response) => {
    if (!url.startsWith("/onlinePreview"))
      return void response.setHeader("Content-Type", "image/png").end(url);
    response.end(
      ["/1", "/2", "http://elsewhere.test/3"]
        .map((source) => `<img class="my-photo" data-src="${source}">`)
        .join(""),
    );
  }, "BIND_FAILED");
  onTestFinished(() => viewer.close());
  const preview = async (_: string, { name }: { name: string }) => {
    if (name !== "a.DOCX") throw new Error(name.replace(".docx", ""));
    return `${viewer.baseUrl}/onlinePreview?url=YQ`;
  };
  const post = await connect((environment) => startDocumentPageBroker({ preview }, environment));
  const request = (change = {}) =>
    JSON.stringify({
      workspaceId: crypto.randomUUID(),
      name: "a.DOCX",
      contentBase64: "YQ==",
      startPage: 2,
      maxPages: 1,
      ...change,
    });

  const page = { page: 2, mediaType: "image/png", contentBase64: btoa("/2") };
  expect(await post(request())).toBe(
    `200 ${JSON.stringify({ pageCount: 3, hasMorePages: true, nextPage: 3, pages: [page] })}`,
  );
  for (const options of [
    { query: "?a" },
    { headers: { Origin: "null" } },
    { headers: { Authorization: "Bearer a" } },
  ]) {
    expect(await post(request(), options)).toBe("403 ");
  }
  for (const [body, code] of [
    [request({ maxPages: 51 }), "REQUEST_INVALID"],
    [request({ name: "a/b.docx" }), "REQUEST_INVALID"],
    ["[]", "REQUEST_INVALID"],
    ["null", "PREVIEW_FAILED"],
    [request({ name: "a.doc" }), "SOURCE_INVALID"],
    [request({ contentBase64: "YR==" }), "SOURCE_INVALID"],
    [request({ contentBase64: "A".repeat(34 * MEBIBYTE) }), "SOURCE_INVALID"],
    [" ".repeat(36 * MEBIBYTE + 1), "REQUEST_TOO_LARGE"],
    [request({ startPage: 3 }), "KK_PAGE_IMAGE_INVALID"],
    [request({ startPage: 4 }), "KK_PAGE_RANGE_INVALID"],
    [request({ name: "DESKTOP_DOCUMENT_PAGE_PREVIEW_TIMEOUT.docx" }), "PREVIEW_TIMEOUT"],
    [request({ name: "a secret.docx" }), "PREVIEW_FAILED"],
  ] as const) {
    expect(await post(body)).toBe(`422 DOCUMENT_PAGE_${code}`);
  }
});

test("the print broker takes one job at a time, and is free again however that ends", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  let hanging = Promise.withResolvers<AbortSignal>();
  async function printToPdf({ html, signal }: PrintJob) {
    if (String(html) === "fail") throw new Error("Cannot load data:secret");
    if (String(html) !== "hang") return html;
    hanging.resolve(signal);
    await once(signal, "abort");
    throw signal.reason;
  }
  const post = await connect((environment) => startDocumentPrintBroker({ printToPdf }, environment));

  expect(await post("no PDF")).toBe("500 DOCUMENT_PRINT_FAILED");
  expect(await post("fail")).toBe("500 DOCUMENT_PRINT_FAILED");
  expect(warn).toHaveBeenLastCalledWith("[document-print]", "Cannot load ");
  expect(await post(" ".repeat(32 * MEBIBYTE + 1))).toBe("413 ");

  const client = new AbortController();
  post("hang", { signal: client.signal }).catch(() => undefined);
  const job = await hanging.promise;
  expect(await post("%PDF-")).toBe("429 ");
  client.abort();
  await once(job, "abort");

  hanging = Promise.withResolvers();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  const timedOut = post("hang");
  await hanging.promise;
  vi.advanceTimersByTime(90_000);
  expect(await timedOut).toBe("504 ");
  expect(await post("%PDF-")).toBe("200 %PDF-");
});

test("the conversion broker has the workspace's server convert, and tells nothing of why it can't", async () => {
  const pptx = "application/vnd.openxmlformats-officedocument.presentationml.presentation";
  const post = await connect((environment) =>
    startDocumentConvertBroker(async (workspaceId, { source, targetMediaType }) => {
      if (workspaceId !== "w1" || targetMediaType !== pptx) throw new Error("secret");
      return Buffer.from(`converted ${Buffer.from(source).toString()}`);
    }, environment),
  );
  const request = { workspaceId: "w1", extension: "ppt", contentBase64: btoa("slides") };
  expect(await post(JSON.stringify(request))).toBe("200 converted slides");
  expect(await post(JSON.stringify({ ...request, workspaceId: "w2" }))).toBe("422 ");
  expect(await post(JSON.stringify({ ...request, extension: "exe" }))).toBe("422 ");
});
