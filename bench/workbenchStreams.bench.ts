/** The host's event loop while conversations stream through gateway, agent runtime, engine, store and bridge. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "../tests/support/workbench.ts";
import { report } from "./report.ts";

const CONVERSATIONS = 8;
const CHUNKS = 800;
const CHUNK_INTERVAL_MS = 5;
const MAX_BLOCK_MS = 50;

const folder = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
const [probe, samples] = [path.join(folder, "probe.mjs"), path.join(folder, "samples")];
// Loaded into the host: appends the longest delay of every tenth of a second.
writeFileSync(
  probe,
  `import { appendFile } from "node:fs/promises";
  import { monitorEventLoopDelay } from "node:perf_hooks";
  import { isMainThread } from "node:worker_threads";
  if (isMainThread) {
    delete process.env.NODE_OPTIONS;
    const delays = monitorEventLoopDelay({ resolution: 1 });
    delays.enable();
    setInterval(() => {
      appendFile(${JSON.stringify(samples)}, delays.max / 1e6 + "\\n");
      delays.reset();
    }, 100).unref();
  }`,
);

const allOpen = Promise.withResolvers<void>();
using provider = await startScriptedProvider(() => async (response) => {
  await allOpen.promise;
  response.writeHead(200, streamHeaders);
  for (let count = 0; count < CHUNKS; count += 1) {
    response.write(words(`Sentence number ${count} of a long answer. `));
    await delay(CHUNK_INTERVAL_MS);
  }
  response.end(END_OF_ANSWER);
});
await using app = await startSignedInApplication({
  environment: { NODE_OPTIONS: `--import=${pathToFileURL(probe).href}` },
});
await connectProvider(app, provider);
const { run, untilState } = await openWorkbenchFolder(app);
await app.page.evaluate("corvaneDesktop.workbench.onHistoryDelta(() => undefined), 0");
const sessions = await Promise.all(Array.from({ length: CONVERSATIONS }, (_, index) => run(`Task ${index}`)));
await until("all conversations are open", () => provider.requests.length === CONVERSATIONS);

const readSamples = () => readFileSync(samples, "utf8").trim().split("\n").map(Number);
const before = readSamples().length + 1;
allOpen.resolve();
for (const { id } of sessions) await untilState(id, "completed");
const longest = Math.max(...readSamples().slice(before));
report(
  `longest block of the host with ${CONVERSATIONS} conversations streaming`,
  longest,
  "ms",
  MAX_BLOCK_MS,
);
