/** What downloading and checking an installer costs, beside the bare steps. Reads Linux's process table. */
import { fork } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { mkdtemp, open, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { Readable } from "node:stream";
import { sha256 } from "../src/host/files/digests.ts";
import { downloadUpdateInstaller } from "../src/host/updates/download.ts";
import { report } from "./report.ts";

/**
 * A multiple of the piece's length: 300 pieces of 1 MiB give exactly the announced Content-Length.
 */
const SIZE = 300 * 1024 * 1024;
const RUNS = 5;
const SAMPLE_MS = 5;

/**
 * One buffer is sent again and again, so serving takes no further memory and the expected digest
 * can be computed without a download.
 */
const piece = Buffer.alloc(1024 * 1024, "corvane update ");

/** In a process of its own, so that its work and memory don't count. */
async function serveInstaller(): Promise<void> {
  function* pieces() {
    for (let sent = 0; sent < SIZE; sent += piece.length) yield piece;
  }
  const server = createServer((_request, response) => {
    response.writeHead(200, { "Content-Length": SIZE });
    Readable.from(pieces()).pipe(response);
  });
  // Port 0 lets the system choose a free one. It is sent to the parent only once the server
  // listens, so no request can come too early.
  await once(server.listen(0, "127.0.0.1"), "listening");
  process.send?.((server.address() as AddressInfo).port);
}

/**
 * The kernel gives this value in kB. If the line were missing, the result would be NaN.
 */
const residentMegabytes = () =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync("/proc/self/status", "utf8"))?.[1]) / 1000;

async function measure(run: () => Promise<unknown>) {
  const before = residentMegabytes();
  let peak = before;
  // Peaks between two samples go unseen, and a sample can be taken only when the event loop is
  // free.
  const sampler = setInterval(() => (peak = Math.max(peak, residentMegabytes())), SAMPLE_MS);
  const start = performance.now();
  // The timer is stopped after a failure too, or it would keep the process alive.
  await run().finally(() => clearInterval(sampler));
  return { milliseconds: performance.now() - start, megabytes: peak - before };
}

async function compare(url: string, folder: string): Promise<void> {
  const digest = createHash("sha256");
  // Hashes the same pieces in the same number as the server sends, so the digest is that of the
  // whole file.
  for (let hashed = 0; hashed < SIZE; hashed += piece.length) digest.update(piece);
  const expected = digest.digest("hex");

  async function bareSteps(): Promise<void> {
    const file = path.join(folder, "bare");
    const { body } = await fetch(url);
    // The handle closes when the function ends, after the file has been removed, which Linux
    // allows.
    await using handle = await open(file, "w");
    for await (const chunk of body ?? []) await handle.write(chunk);
    // Flushing belongs to the yardstick, and reading the file back for its digest does too.
    await handle.sync();
    if ((await sha256(file)) !== expected) throw new Error("The bare steps got another file");
    await rm(file);
  }

  const manifest = {
    version: "2.0.0",
    channel: "stable",
    assetUrl: url,
    sha256: expected,
    size: SIZE,
  } as const;
  async function download(): Promise<void> {
    const { file } = await downloadUpdateInstaller(manifest, path.join(folder, "installer"), {
      onProgress: () => undefined,
    });
    // Removed so that the next run has to download again. The bare steps remove their file within
    // the measured time as well.
    await rm(file);
  }

  const [bare, own]: [number[], Awaited<ReturnType<typeof measure>>[]] = [[], []];
  // An unmeasured first download, so that loading code and filling buffers isn't charged to the
  // first run.
  await download();
  for (let run = 0; run < RUNS; run += 1) {
    own.push(await measure(download));
    bare.push((await measure(bareSteps)).milliseconds);
  }
  // The best of each: flushing waits for whatever else is written to the disk.
  const yardstick = Math.min(...bare);
  const duration = Math.min(...own.map(({ milliseconds }) => milliseconds));
  report("downloading and checking 300 MB", duration, "ms", 1.5 * yardstick);
  // For memory the worst run counts, unlike for time: a single high peak is enough to miss the
  // limit.
  report("host memory meanwhile", Math.max(...own.map(({ megabytes }) => megabytes)), "MB", 20);
}

// The file plays both roles. Only a process started by fork has a send method, so the child serves
// and the parent, which forks this same file, measures.
if (process.send) {
  await serveInstaller();
} else if (existsSync("/proc/self/status")) {
  const server = fork(import.meta.filename);
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-bench-"));
  try {
    const [port] = await once(server, "message");
    await compare(`http://127.0.0.1:${String(port)}/app.dmg`, folder);
  } finally {
    server.kill();
    await rm(folder, { recursive: true, force: true });
  }
} else {
  console.log("skipped: needs /proc");
}
