/*
 * Checks in a real window that the application's own schemes behave like ordinary addresses for
 * pictures, media, frames and `fetch`, and that chosen files can be traced to their paths. All
 * tests share one window, which `beforeAll` opens with `serveFile` behind `cvn-file` and an echo
 * behind `cvn-network`. Each address that reaches `serveFile` is added to `asked`, which is never
 * emptied, so every test has to look for addresses of its own.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { get, type IncomingMessage } from "node:http";
import path from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { SchemeAddresses, type SchemeNames } from "../platform/desktop-shell/transport/schemeAddresses.ts";
import { openTestWindow, type TestWindow } from "./support/shellWindow.ts";

const SECONDS = 600;
const RATE = 8000;

/** A silent recording, long enough that the browser fetches it in parts. */
function recording(): Buffer {
  // One byte for each sample after a header of 44 bytes gives 44 + 600 × 8000 = 4,800,044 bytes.
  // In unsigned 8-bit sound silence is 128, not 0.
  const sound = Buffer.alloc(44 + SECONDS * RATE, 128);
  sound.write("RIFF", 0);
  // The size in the RIFF header leaves out its own first 8 bytes, which gives 4,800,036 here.
  sound.writeUInt32LE(sound.length - 8, 4);
  sound.write("WAVEfmt ", 8);
  sound.writeUInt32LE(16, 16);
  sound.writeUInt16LE(1, 20);
  sound.writeUInt16LE(1, 22);
  sound.writeUInt32LE(RATE, 24);
  // Bytes per second equal the sample rate, since there is one channel with one byte a sample.
  sound.writeUInt32LE(RATE, 28);
  sound.writeUInt16LE(1, 32);
  sound.writeUInt16LE(8, 34);
  sound.write("data", 36);
  sound.writeUInt32LE(sound.length - 44, 40);
  return sound;
}

const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="5" height="5"/>`;
/**
 * The same picture is asked for by a relative and an absolute address. Its width of 5 is reported
 * to the parent once both have loaded or failed.
 */
const framed = `<img src="relative.svg"><img src="cvn-file://content/absolute.svg">
  <script>onload = () => parent.postMessage([...document.images].map(({ width }) => width), "*")</script>`;

let page: TestWindow;
let sound: Buffer;
const asked: string[] = [];
const ended = Promise.withResolvers<boolean>();

async function serveFile(request: Request): Promise<Response> {
  const { host, pathname } = new URL(request.url);
  asked.push(request.url);
  // This check has to come before the one for the host: `relative.svg` is asked of `web-preview`
  // as well and would otherwise get the HTML document.
  if (pathname.endsWith(".svg"))
    return new Response(picture, { headers: { "content-type": "image/svg+xml" } });
  if (host === "web-preview") return new Response(framed, { headers: { "content-type": "text/html" } });
  if (pathname === "/endless") {
    return new Response(
      new ReadableStream({
        // Runs whenever the reader wants more and never closes the stream, so this response ends
        // only by being cancelled. `ended` then tells whether the request's signal was aborted
        // too.
        pull: (controller) => controller.enqueue(new Uint8Array(65_536)),
        cancel: () => ended.resolve(request.signal.aborted),
      }),
    );
  }
  // Relies on a range header, from which only the start is read. Second 500 begins at byte
  // 4,000,044; asking from there gives a length of 800,000 and the range
  // `4000044-4800043/4800044`.
  const start = Number(/bytes=(\d+)-/.exec(request.headers.get("range") ?? "")?.[1]);
  return new Response(new Uint8Array(sound.subarray(start)), {
    status: 206,
    headers: {
      "content-type": "audio/wav",
      "content-length": String(sound.length - start),
      "content-range": `bytes ${start}-${sound.length - 1}/${sound.length}`,
    },
  });
}

beforeAll(async () => {
  sound = recording();
  page = await openTestWindow({
    // Sources of the page's policy name the application's schemes, never what stands for them.
    html: `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src cvn-file:;
      media-src cvn-file:; frame-src cvn-file:; connect-src 'self' cvn-file: cvn-network:">
      <input type="file" multiple>`,
    prepare({ requests, schemes }) {
      requests.handle(async () => undefined);
      schemes.handle("cvn-file", serveFile);
      // Sends back what arrived, so the page can compare it with what it sent.
      schemes.handle("cvn-network", async (request) =>
        Response.json([request.method, request.url, request.headers.get("origin"), await request.text()]),
      );
    },
  });
});
afterAll(() => page.close());

test("pictures and media load, and media can be sought in", async () => {
  const shown = await page.run(`
    const image = new Image();
    image.src = "cvn-file://content/one%2Ftwo.svg?inline=1";
    await image.decode();
    const audio = new Audio("cvn-file://meeting-audio/sound.wav");
    await new Promise((resolve) => (audio.onloadedmetadata = resolve));
    audio.currentTime = 500;
    await new Promise((resolve) => (audio.onseeked = resolve));
    return [image.width, audio.duration, audio.currentTime];`);
  // The duration comes from the header and the position from a seek, which has to land at second
  // 500 exactly.
  expect(shown).toEqual([5, SECONDS, 500]);
  // The encoded slash and the query have to arrive as they were written; decoded, `one%2Ftwo.svg`
  // would become two path segments.
  expect(asked).toContain("cvn-file://content/one%2Ftwo.svg?inline=1");
});

test("a frame shows a document with its relative and absolute addresses", async () => {
  const frames: string[] = [];
  page.window.page.setNavigationPolicy({
    newWindow: () => undefined,
    leave: () => undefined,
    // `push` returns the new length, which is above 0, so this notes the address and permits the
    // frame in one go.
    frame: (url) => frames.push(url) > 0,
  });
  const shown = await page.run(`
    const frame = document.createElement("iframe");
    const message = new Promise((resolve) => (onmessage = ({ data }) => resolve(data)));
    frame.src = "cvn-file://web-preview/page?name=a";
    document.body.append(frame);
    return [await message, frame.src];`);
  // Reading `src` back has to give the application's address too, not the one that stands in for
  // it during transport.
  expect(shown).toEqual([[5, 5], "cvn-file://web-preview/page?name=a"]);
  expect(frames).toEqual(["cvn-file://web-preview/page?name=a"]);
  expect(asked).toContain("cvn-file://web-preview/relative.svg");
});

test("fetch sends method, headers and body, and ends the response that it gives up", async () => {
  const shown = await page.run(`
    const response = await fetch("cvn-network://id/host:8080/path?a=%5B", {
      method: "POST", headers: { "x-corvane-diagnostic": "copy" }, body: "text", redirect: "error" });
    const abort = new AbortController();
    const endless = await fetch("cvn-file://content/endless", { signal: abort.signal });
    await endless.body.getReader().read();
    abort.abort();
    return response.json();`);
  // The origin is the text "null", which means that the header was sent; a missing header would
  // have come back as a plain null.
  expect(shown).toEqual(["POST", "cvn-network://id/host:8080/path?a=%5B", "null", "text"]);
  // One chunk was read before the abort, so the response was already under way when the page gave
  // it up.
  expect(await ended.promise).toBe(true);
});

test("a file has its native path inside the page's own change handler", async () => {
  const file = path.join(page.folder, "文件.txt");
  writeFileSync(file, "text");
  const { session } = page.target;
  // The listener is in place before anything can open a chooser, as an event that fires earlier
  // would be missed.
  const opened = new Promise<{ backendNodeId: number }>((resolve) => {
    session.on("Page.fileChooserOpened", resolve);
  });
  await session.send("Page.setInterceptFileChooserDialog", { enabled: true });
  // A file made by a script has no place on the disk, so its path is empty.
  expect(await page.run(`return host.resolveFilePath(new File(["x"], "made.txt"))`)).toBe("");
  // The browser opens a chooser only for a user, and soon forgets that there was one.
  const choose = `new Promise((resolve) => {
    const input = document.querySelector("input");
    input.onchange = () => resolve(host.filePath(input.files[0]));
    input.click();
  })`;
  // Not awaited yet: this promise settles only when the input changes, which happens after the
  // file is set below.
  const chosen = page.window.page.evaluate(choose, { userGesture: true });
  const { backendNodeId } = await opened;
  // No user is as quick as a test: the host hears of the click, then the page that the host is ready.
  await page.run(`return host.invoke("first")`);
  await page.run(`return host.invoke("second")`);
  await session.send("DOM.setFileInputFiles", { backendNodeId, files: [file] });
  // `filePath` is called without waiting inside the change handler, so the path has to be known by
  // the time the page hears of the file.
  expect(await chosen).toBe(file);
});

test("an input for contents only has its file's path looked up on request alone, without a pause", async () => {
  const file = path.join(page.folder, "import.xlsx");
  writeFileSync(file, "text");
  const { session } = page.target;
  let pauses = 0;
  session.on("Debugger.paused", () => (pauses += 1));
  // Only the event is dispatched, so no chooser opens. Inside the handler `filePath` gives an
  // empty text for such an input, and the path comes from the later `resolveFilePath`.
  const chosen = page.run(`
    const input = document.body.appendChild(document.createElement("input"));
    Object.assign(input, { id: "contents", type: "file" }).toggleAttribute("data-contents-only");
    input.dispatchEvent(new Event("click"));
    const atOnce = await new Promise((resolve) => {
      input.onchange = () => resolve(host.filePath(input.files[0]));
    });
    return [atOnce, await host.resolveFilePath(input.files[0])];`);
  await page.run(`return host.invoke("first")`);
  await page.run(`return host.invoke("second")`);
  const { result } = await session.send("Runtime.evaluate", {
    expression: `document.querySelector("#contents")`,
  });
  await session.send("DOM.setFileInputFiles", { objectId: result.objectId, files: [file] });
  expect(await chosen).toEqual(["", file]);
  expect(pauses).toBe(0);
});

test("another program that reads the page's document can do nothing with what stands in it", async () => {
  const port = /127\.0\.0\.1:(\d+)/.exec(page.transport.hostRules)?.[1];
  // Asks the loopback port directly, with the host and the header that a browser would send. The
  // error handler is needed because the second request is destroyed before it is answered.
  const send = (url: string) => {
    const { host, pathname } = new URL(url);
    const headers = { host, "sec-fetch-dest": "document" };
    return get({ port, path: pathname, headers }).on("error", () => undefined);
  };
  const [response] = (await once(send(page.target.entry), "response")) as [IncomingMessage];
  // The document contains the scheme names as JSON. With them the test can build the same loopback
  // addresses as the page does.
  const names = /shellSchemes = (.+);/.exec(await text(response))?.[1] ?? "";
  const addresses = new SchemeAddresses(JSON.parse(names) as SchemeNames);
  const intruder = send(addresses.toLoopback("cvn-file://content/intruder.svg"));
  // "finish" means that the request was sent, not answered. The page's own fetch comes after it,
  // so once that one is served, the earlier request has had its chance to reach the handler.
  await once(intruder, "finish");
  await page.run(`return fetch("cvn-file://content/own.svg").then((response) => response.text())`);
  intruder.destroy();
  // Shows that the handler was reachable at that time, without which the next line would prove
  // nothing.
  expect(asked).toContain("cvn-file://content/own.svg");
  expect(asked).not.toContain("cvn-file://content/intruder.svg");
});

test("the host hears of a loaded frame and runs a script in exactly that frame", async () => {
  const url = "cvn-file://web-preview/scripted.html";
  // Registered before the frame is added, so its load can't be missed. Other frames are passed
  // over by their address.
  page.window.page.on("frame-loaded", (frame) => {
    if (frame.url === url) void frame.run(`parent.postMessage("from " + location.pathname, "*")`);
  });
  // The framed document itself posts a list of widths, so only a text counts as the script's
  // message. The path in it shows that the script ran in the frame and not in the page around it.
  const heard = page.run(`
    document.body.append(Object.assign(document.createElement("iframe"), { src: "${url}" }));
    return new Promise((resolve) => addEventListener("message", ({ data }) => typeof data === "string" && resolve(data)));`);
  expect(await heard).toBe("from /scripted.html");
});
