import { createHash } from "node:crypto";
import { PNG } from "pngjs";
import { expect, test, vi } from "vitest";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { capture, type CaptureOptions } from "./capture.ts";
import { getFrom, pages } from "./testing/sites.ts";

const prose = "A sentence that is long enough to count as the prose of an article. ".repeat(5);
const png = (width: number, height: number) => PNG.sync.write(new PNG({ width, height }));

async function captureSite(answers: Parameters<typeof pages>[0], options: CaptureOptions = {}) {
  const handler = vi.fn(pages(answers));
  const stages: string[] = [];
  const get = await getFrom({ handler });
  const progress = (stage: string) => stages.push(stage);
  const captured = await capture("https://example.com/#part", { get, progress, ...options });
  return { ...captured, stages, requests: handler.mock.calls.map(([{ url }]) => url) };
}

test("a page becomes a Word document with the images that it can hold", async () => {
  const images = [
    "/cat.png",
    "/cat.gif",
    "/moved.png",
    "http://example.com/insecure.png",
    "https://10.0.0.1/a.png",
  ];
  const { filename, bytes, metadata, result, stages, requests } = await captureSite({
    "/": `<article><h1>Cats: a/b</h1><p>${prose}</p>${images.map((url) => `<img src="${url}" alt="${url}">`).join("")}`,
    "/cat.png": png(4, 2),
    "/cat.gif": Buffer.from("GIF89a"),
    "/moved.png": (_request, response) => response.writeHead(302, { Location: "/cat.png" }).end(),
  });
  expect(filename).toBe("Cats_ a_b.docx");
  expect(metadata).toMatchObject({
    title: "Cats: a/b",
    contentDigest: createHash("sha256").update(bytes).digest("hex"),
  });
  expect(result).toEqual({
    title: "Cats: a/b",
    finalUrl: "https://example.com/#part",
    renderMode: "HTTP",
    quality: "REVIEW_REQUIRED",
    warnings: ["webCaptureMissingImages"],
  });
  expect(stages).toEqual(["ROBOTS", "FETCHING", "EXTRACTING", "RESOLVING_ASSETS", "GENERATING_DOCUMENT"]);
  expect(requests).toEqual(["/robots.txt", "/", "/cat.png", "/cat.gif", "/moved.png"]);
  expect(openZip(bytes).map(({ name }) => name)).toContain("word/media/image-1.png");
});

test("a page that needs scripts is rendered, and fails where nothing can render it", async () => {
  const answers = { "/": '<div id="root"></div>' };
  await expect(captureSite(answers)).rejects.toThrow("sourceContentEmpty");
  const { result, stages } = await captureSite(answers, {
    render: async (page) => ({
      url: page.url,
      html: `<main><h1>Rendered</h1><p>${prose}</p></main>`,
      warnings: ["webCapturePartialRendering"],
    }),
  });
  expect(result).toMatchObject({
    title: "Rendered",
    renderMode: "BROWSER",
    warnings: ["webCapturePartialRendering"],
  });
  expect(stages.slice(2, 5)).toEqual(["EXTRACTING", "RENDERING", "EXTRACTING"]);
});

test.each([
  ["elements nested without end", `<main>${"<div>a".repeat(100_000)}`],
  [
    "a table that grows without end",
    `<main><p>${prose}<table><tr>${"<td rowspan=65534>".repeat(1000)}${"<tr>".repeat(65_000)}`,
  ],
])("%s end the thread, not the host", async (_case, page) => {
  await expect(captureSite({ "/": page })).rejects.toThrow("sourceTooLarge");
});

test.each([
  ["EXTRACTING", "sourceTimeout"],
  ["RESOLVING_ASSETS", "stop"],
])("a capture that is cancelled while %s ends with %s", async (stage, message) => {
  const controller = new AbortController();
  const page = `<main><p>${prose}</p><img src="/a.png">`;
  const capturing = captureSite(
    { "/": page, "/a.png": png(1, 1) },
    {
      signal: controller.signal,
      progress: (reached) => reached === stage && controller.abort(new Error("stop")),
    },
  );
  await expect(capturing).rejects.toThrow(message);
});
