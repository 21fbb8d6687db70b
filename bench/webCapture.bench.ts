/**
 * The capture of a page without scripts against its bare requests, one after another, and one bare extraction
 * in a thread that has just loaded it.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { Worker } from "node:worker_threads";
import { webRequest } from "@corvane/web/http.ts";
import { PNG } from "pngjs";
import type * as Capturing from "../src/host/knowledge/capture/captureWithShell.ts";
import { safeGet, type SafeGet } from "../src/host/knowledge/capture/network/safeGet.ts";
import { median, report } from "./report.ts";

const ROUNDS = 9;
const IMAGES = 5;

const paragraph = (index: number) =>
  `<p>Paragraph ${index} has <b>bold</b> words and <a href="/${index}">a link</a>, and goes on as prose does.</p>`;
const section = (index: number) =>
  `<h2>Section ${index}</h2>${Array.from({ length: 10 }, (_, each) => paragraph(each)).join("")}
   <table><tr><th>Name</th><th>Value</th></tr><tr><td>${index}</td><td>1</td></tr></table>`;
/**
 * 200 navigation links around 600 paragraphs, 60 tables and five images, so the extraction has
 * both something to drop and much to keep.
 */
const page = `<!doctype html><html><head><title>A long article</title></head><body><nav>${'<a href="/">Home</a>'.repeat(200)}</nav>
  <main><h1>A long article</h1>${Array.from({ length: 60 }, (_, index) => section(index)).join("")}
  ${Array.from({ length: IMAGES }, (_, index) => `<img src="/${index}.png">`).join("")}</main></body></html>`;
const image = PNG.sync.write(new PNG({ width: 400, height: 300 }));

const server = createServer(({ url }, response) => {
  // A missing robots.txt excludes nothing by convention. The request for it still counts on both
  // sides.
  if (url === "/robots.txt") response.writeHead(404).end();
  else response.writeHead(200, { "Content-Type": "text/html" }).end(url === "/" ? page : image);
});
await once(server.listen(0, "127.0.0.1"), "listening");
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

/**
 * Nothing aborts this signal; the capture merely requires one.
 */
const { signal } = new AbortController();
/**
 * Runs the real safeGet but replaces its name lookup and connection. Both come after the given
 * options and so win over them.
 */
const get: SafeGet = (value, maximum, given, options) =>
  safeGet(value, maximum, given, {
    ...options,
    // A fixed public address, so example.com needs no lookup and the benchmark no network.
    resolve: async () => ["8.8.8.8"],
    connect: ({ url, ...request }, _address, either) =>
      webRequest({ ...request, url: new URL(url.pathname, origin) }, either),
  });

async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function bareRequests(): Promise<void> {
  // Seven requests: robots.txt, the page and its five images. They run in sequence, and their
  // bodies are read to the end, or the transfer would be missing from the time.
  const paths = ["/robots.txt", "/", ...Array.from({ length: IMAGES }, (_, index) => `/${index}.png`)];
  for (const path of paths) await (await fetch(origin + path)).bytes();
}

/** In the thread's own time, without its start. */
async function bareExtraction(): Promise<number> {
  // The clock starts after the import has finished, so loading the module isn't counted. The code
  // is evaluated as CommonJS, hence require beside a dynamic import.
  const code = `
    const { parentPort, workerData } = require("node:worker_threads");
    import(workerData.module).then(({ extract }) => {
      const start = performance.now();
      extract(workerData.page, "https://example.com/");
      parentPort.postMessage(performance.now() - start);
    });`;
  // An absolute address, because evaluated code has no place of its own from which a relative path
  // would lead here.
  const module = new URL("../src/host/knowledge/capture/extraction/extract.ts", import.meta.url).href;
  const worker = new Worker(code, { eval: true, workerData: { module, page } });
  // If the import or the extraction fails, the worker emits an error, and once rejects instead of
  // waiting for a message.
  const [duration] = (await once(worker, "message")) as [number];
  return duration;
}

// As it is built: from the sources, the thread would load hundreds of files.
const built = new URL("../dist/host/captureWithShell.js", import.meta.url).href;
/**
 * The build must exist before this runs. The type comes from the source, since a computed path
 * tells TypeScript nothing.
 */
const { captureWithShell } = (await import(built)) as typeof Capturing;
/**
 * A capture that asks for a browser gets an error, since this page should need none.
 */
const capture = captureWithShell({ openBrowser: () => Promise.reject(new Error("Not needed")) }, get);

const captures: number[] = [];
const bare: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  captures.push(await timed(() => capture("https://example.com/", signal, () => undefined)));
  // Requests and extraction are timed separately and added, so the yardstick contains no overlap
  // between them.
  bare.push((await timed(bareRequests)) + (await bareExtraction()));
}
report("capture of a page without scripts", median(captures), "ms", 2 * median(bare));
// An open server would keep the process from ending.
server.close();
