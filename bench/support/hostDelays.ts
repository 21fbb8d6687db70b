import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";

/** How long the host's event loop is blocked, sampled by a probe in the host itself. */
export function hostDelays() {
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
  const read = () => readFileSync(samples, "utf8").trim().split("\n").map(Number);
  return {
    environment: { NODE_OPTIONS: `--import=${pathToFileURL(probe).href}` },
    /** Begins to measure. The function returned tells the longest block since then. */
    start() {
      const before = read().length + 1;
      return () => Math.max(...read().slice(before));
    },
  };
}
