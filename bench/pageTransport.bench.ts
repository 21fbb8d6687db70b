/** Requests from a page to the host and back, against a bare WebSocket between the same two. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { WebSocketServer } from "ws";
import { openDesktopShell } from "../platform/desktop-shell/index.ts";
import { report } from "./report.ts";

/**
 * An odd number, so that the sorted rounds have one in the middle: 15 >> 1 is 7, with seven rounds
 * before it and seven after.
 */
const ROUNDS = 15;
const LARGE = 100 * 1024 * 1024;
const PAUSE_LIMIT_MS = 50;

const folder = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
/**
 * Hands back the full path, which is the form in which the window's options below take the page
 * and its two scripts.
 */
const file = (name: string, text: string) => {
  writeFileSync(path.join(folder, name), text);
  return path.join(folder, name);
};
const page = file("index.html", "<!doctype html><head></head><title>Bench</title>");
const bridge = file("bridge.js", `shellPage.expose("host", { invoke: shellPage.invoke });`);
const pageScript = file("page.js", `shellPageContext.expose("host", { invoke: "promise" });`);

const shell = openDesktopShell({
  name: "corvane-bench",
  folder: path.dirname(import.meta.dirname),
  environment: { ...process.env, CORVANE_HEADLESS: "1" },
});
// Keeps the application's data below the temporary folder, so that the handler at the end removes
// it with the rest.
shell.application.setUserDataPath(path.join(folder, "data"));
await shell.application.requestSingleInstanceLock();
await shell.application.whenReady();
// Bytes are answered with their number alone, so the large upload causes no large answer. Anything
// else goes back as it came, which makes the echo.
shell.requests.handle(async (_, payload) => (payload instanceof Uint8Array ? payload.byteLength : payload));

/**
 * Port 0 lets the system pick a free one, which is read from the address below. Without
 * compression, 1,024 equal letters travel at their full length.
 */
const bare = new WebSocketServer({ host: "127.0.0.1", port: 0, perMessageDeflate: false });
// Text also arrives as a Buffer, and sent back as such it would reach the page as a binary
// message.
bare.on("connection", (socket) => socket.on("message", (data: Buffer) => socket.send(data.toString())));

const window = await shell.createWindow({
  page,
  bridge,
  pageScript,
  title: "Bench",
  width: 800,
  height: 600,
});
await new Promise<void>((resolve) => window.page.once("loaded", resolve));
/**
 * The wrapper lets a body use await and return.
 */
const inPage = (body: string) => window.page.evaluate(`(async () => { ${body} })()`);

const { port } = bare.address() as AddressInfo;
// Connects before anything is timed, and leaves the measuring function on the page's global
// object, where the later calls find it.
await inPage(`
  const text = "x".repeat(1024);
  const socket = new WebSocket("ws://127.0.0.1:${port}");
  await new Promise((resolve) => (socket.onopen = resolve));
  const request = () => host.invoke("echo", { text });
  const echo = () => new Promise((resolve) => {
    socket.onmessage = resolve;
    socket.send(text);
  });
  // In turns, so that whatever else the machine does slows both.
  globalThis.measure = async () => {
    let [requests, echoes] = [0, 0];
    for (let count = 0; count < 300; count += 1) {
      const start = performance.now();
      await request();
      const middle = performance.now();
      await echo();
      requests += middle - start;
      echoes += performance.now() - middle;
    }
    return [requests / 300, echoes / 300];
  };`);

const rounds: [request: number, echo: number][] = [];
for (let round = 0; round < ROUNDS; round += 1) rounds.push((await inPage("return measure()")) as never);
// Sorted by ratio, with each pair kept together: [6, 5] with 1.2 comes before [3, 2] with 1.5,
// though its request took longer.
rounds.sort(([request, echo], [otherRequest, otherEcho]) => request / echo - otherRequest / otherEcho);
const [request, echo] = rounds[ROUNDS >> 1] ?? [Number.NaN, Number.NaN];
// The limit comes from the same round as the request: an echo of 0.2 ms allows 0.3 ms.
report("a page's request of 1 KB and back", request, "ms", 1.5 * echo);

/** The longest time that the host did nothing else while the page sent its bytes. */
async function longestPause(): Promise<number> {
  // A timer due every millisecond can't fire while the host is busy, so the gap between two ticks
  // shows the pause: after 40 ms of blocking work the next tick finds at least 40.
  let last = performance.now();
  let longest = 0;
  const timer = setInterval(() => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }, 1);
  const received = await inPage(`return host.invoke("size", new Uint8Array(${LARGE}))`);
  clearInterval(timer);
  // A transfer that was cut short would also have a short pause, and would pass for a good result.
  if (received !== LARGE) throw new Error("Not all bytes arrived");
  return longest;
}

// Whatever else the machine does can only make a pause longer.
const pauses = [await longestPause(), await longestPause(), await longestPause()];
report("longest pause of the host during 100 MB from a page", Math.min(...pauses), "ms", PAUSE_LIMIT_MS);

// Handlers of this event can only do synchronous work. The retries are for files that are still
// held for a moment.
process.on("exit", () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
shell.application.quit();
