/** Requests from a page to the host and back, against a bare WebSocket between the same two. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { WebSocketServer } from "ws";
import { openDesktopShell } from "../platform/desktop-shell/index.ts";
import { report } from "./report.ts";

const ROUNDS = 12;
const LARGE = 100 * 1024 * 1024;
const PAUSE_LIMIT_MS = 50;

const folder = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
const file = (name: string, text: string) => {
  writeFileSync(path.join(folder, name), text);
  return path.join(folder, name);
};
const page = file("index.html", "<!doctype html><head></head><title>Bench</title>");
/**
 * The page script reaches the host through this `host.invoke`; without the bridge the requests
 * below would have nothing to call.
 */
const bridge = file("bridge.js", `shellPage.expose("host", { invoke: shellPage.invoke });`);

const shell = openDesktopShell({
  name: "corvane-bench",
  folder: path.dirname(import.meta.dirname),
  environment: { ...process.env, CORVANE_HEADLESS: "1" },
});
// Set before the lock is requested and the application gets ready, so that the run works on its
// own data inside the temporary folder, which goes away with it.
shell.application.setUserDataPath(path.join(folder, "data"));
await shell.application.requestSingleInstanceLock();
await shell.application.whenReady();
// Ignores the request's name: bytes are answered with their count, anything else with itself.
// "echo" and "size" below therefore differ only in what they send.
shell.requests.handle(async (_, payload) => (payload instanceof Uint8Array ? payload.byteLength : payload));

/**
 * Port 0 lets the system choose a free one, which is read back from `address()` below. Without
 * compression the socket does nothing but carry the text.
 */
const bare = new WebSocketServer({ host: "127.0.0.1", port: 0, perMessageDeflate: false });
bare.on("connection", (socket) => socket.on("message", (data: Buffer) => socket.send(data.toString())));

const window = await shell.createWindow({ page, bridge, title: "Bench", width: 800, height: 600 });
await new Promise<void>((resolve) => window.page.once("loaded", resolve));
/**
 * The wrapper lets a body use `await` and `return`. The result becomes a number, so a body can
 * hand back only a figure; the one that sets up the page has its result ignored.
 */
const inPage = async (body: string) => Number(await window.page.evaluate(`(async () => { ${body} })()`));

const text = "x".repeat(1024);
const { port } = bare.address() as AddressInfo;
// Each body runs in a function of its own, so the socket and `average` go on `globalThis` for the
// later ones to find.
await inPage(`
  globalThis.socket = new WebSocket("ws://127.0.0.1:${port}");
  await new Promise((resolve) => (socket.onopen = resolve));
  // The page's clock is coarse: only many together give a figure.
  globalThis.average = async (ask) => {
    const start = performance.now();
    for (let count = 0; count < 300; count += 1) await ask();
    return (performance.now() - start) / 300;
  };`);

const requests: number[] = [];
const echoes: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  requests.push(await inPage(`return average(() => host.invoke("echo", { text: "${text}" }))`));
  // The handler is replaced before each send and the next send waits for the answer, so every
  // message settles its own promise.
  echoes.push(
    await inPage(`return average(() => new Promise((resolve) => {
      socket.onmessage = resolve;
      socket.send("${text}");
    }))`),
  );
}
// Whatever else the machine does can only make a round longer, and a pause too.
report("a page's request of 1 KB and back", Math.min(...requests), "ms", 1.5 * Math.min(...echoes));

/** The longest time that the host did nothing else while the page sent its bytes. */
async function longestPause(): Promise<number> {
  let last = performance.now();
  let longest = 0;
  // The timer is due every millisecond, so a larger gap between two ticks is time in which the
  // host could not run it. Ticks at 10, 11 and 40 ms give a longest pause of 29.
  const timer = setInterval(() => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }, 1);
  const received = await inPage(`return host.invoke("size", new Uint8Array(${LARGE}))`);
  clearInterval(timer);
  if (received !== LARGE) throw new Error(`Only ${received} bytes arrived`);
  return longest;
}

/**
 * The three transfers run one after another, since each is awaited before the next begins.
 */
const pauses = [await longestPause(), await longestPause(), await longestPause()];
report("longest pause of the host during 100 MB from a page", Math.min(...pauses), "ms", PAUSE_LIMIT_MS);

// An exit handler can do only synchronous work, hence `rmSync`. The retries are for files that are
// still held for a moment while the application goes down.
process.on("exit", () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
shell.application.quit();
