/*
 * Tests the engine runner and the plain tool runner with real child processes, where Node runs a
 * short program in place of the engine. Most programs are built from JSON lines to print, and the
 * tests look at the result, the progress reports, the one failure code and the diagnostic file.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { runProcess } from "./childProcess.ts";
import { runEngineProcess, type EngineProcessOptions } from "./engineProcess.ts";
import type { EngineProgress } from "../../../main/desensitization/engine.ts";

/**
 * A result that is accepted as it stands; the failing cases change it or put something beside it.
 */
const RESULT = { event: "result", ok: true, protocolVersion: 2 };

const run = (program: string, options?: EngineProcessOptions) =>
  runEngineProcess(process.execPath, ["-e", program], options);
/**
 * Encoded twice: the inner call makes the line to print, the outer one turns that line into a
 * string literal for the program's source.
 */
const printing = (...lines: readonly unknown[]) =>
  lines.map((line) => `console.log(${JSON.stringify(JSON.stringify(line))});`).join("");

vi.spyOn(console, "warn").mockImplementation(() => undefined);
// Forgets the recorded calls only; console.warn stays silenced.
afterEach(() => vi.clearAllMocks());

test("a run gives the last result and reports progress while it goes on", async () => {
  const stages: EngineProgress[] = [];
  // Three files done out of two cannot be, and pages done without a total say little, so only the
  // stage of the first report is passed on. The result is written without a line end, so it must
  // be picked up when the output closes.
  const program =
    printing({ event: "progress", stage: "extract", completedFiles: 3, totalFiles: 2, completedPages: 1 }) +
    printing({ event: "progress", stage: "recognize", completedPages: 5, totalPages: 500 }) +
    `process.stdin.on("data", (line) => process.stdout.write(JSON.stringify({ ...${JSON.stringify(RESULT)}, line: String(line) })))`;
  const result = await run(program, { input: "名\n", onProgress: (progress) => stages.push(progress) });
  expect(result).toEqual({ ...RESULT, line: "名\n" });
  expect(stages).toEqual([{ stage: "extract" }, { stage: "recognize", completedPages: 5, totalPages: 500 }]);
});

// An error that the engine reports outranks a later result and its exit status, but not the output
// limit. There, 17 << 20 is 17,825,792 bytes against a limit of 16,777,216, and the timer keeps
// the child alive until it is killed.
test.each([
  ["nothing", "", "ENGINE_RESPONSE_INVALID"],
  ["a blank line", `${printing(RESULT)}console.log();${printing(RESULT)}`, "ENGINE_RESPONSE_INVALID"],
  ["a list", printing([1], RESULT), "ENGINE_RESPONSE_INVALID"],
  ["another protocol", printing({ ...RESULT, protocolVersion: 1 }), "ENGINE_RESPONSE_INVALID"],
  ["an error before a result", printing({ event: "error", code: "PATH_TOO_LONG" }, RESULT), "PATH_TOO_LONG"],
  [
    "an error and status 1",
    `${printing({ event: "error", code: "RULE_TIMEOUT" })}process.exitCode = 1`,
    "RULE_TIMEOUT",
  ],
  ["a result and status 1", `${printing(RESULT)}process.exitCode = 1`, "PROCESS_FAILED"],
  [
    "too much",
    `${printing({ event: "error", code: "PATH_TOO_LONG" })}process.stdout.write("x".repeat(17 << 20)); setInterval(() => {}, 1000)`,
    "PROCESS_OUTPUT_LIMIT",
  ],
])("an engine that prints %s fails with one code", async (_, program, code) => {
  // An Error object compares the whole message; a string would also accept a longer one that
  // contains it.
  await expect(run(program)).rejects.toThrow(new Error(`DESENSITIZATION_${code}`));
});

test("cancelling stops the engine with what it has started, and outranks a time-out", async () => {
  const cancel = new AbortController();
  // The grandchild inherits the output and would hold it open, so the run can end only if that
  // process is stopped too.
  const program = `const { pid } = require("child_process").spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { stdio: "inherit" });
    console.log(JSON.stringify({ event: "progress", stage: "extract", pid }));`;
  const lines: string[] = [];
  const diagnostic = { process: ({ output }: { output: string }) => lines.push(output) };
  // Cancelling on the first report makes sure that the grandchild has been started by then.
  const onProgress = () => cancel.abort();
  await expect(run(program, { signal: cancel.signal, onProgress, diagnostic })).rejects.toThrow("CANCELLED");
  const { pid } = JSON.parse(lines.join("")) as { pid: number };
  // Signal 0 only asks whether the process exists. It may take a moment to vanish, hence the
  // repeated try.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"));
  await expect(run("setInterval(() => {}, 1000)", { timeoutMs: 50 })).rejects.toThrow("PROCESS_TIMEOUT");
  // Both reasons may apply here, and the caller's own cancellation is the one reported.
  await expect(run("", { signal: AbortSignal.abort(), timeoutMs: 0 })).rejects.toThrow("PROCESS_CANCELLED");
});

test("a failure leaves a summary that quotes nothing the engine said", async () => {
  const directory = await temporaryFolder();
  const diagnosticPath = path.join(directory, "diagnostics/engine.error.log");
  // The private word appears in a progress report, in a bare line and in a field of a structured
  // one. Only stages and a known error type may reach the file, so SecretError is left out as
  // well.
  const program = `${printing({ event: "progress", stage: "recognize", name: "秘密" })}
    console.error("秘密.docx");
    console.error(JSON.stringify({ stage: "runtime.imports.torch", type: "ImportError", text: "秘密" }));
    console.error(JSON.stringify({ stage: "runtime.imports.torch", type: "SecretError" }));
    process.exitCode = 3;`;
  await expect(run(program, { diagnosticPath })).rejects.toThrow("PROCESS_FAILED");
  expect(JSON.parse(await readFile(diagnosticPath, "utf8"))).toEqual({
    schemaVersion: 1,
    code: "DESENSITIZATION_PROCESS_FAILED",
    lastReportedStage: "recognize",
    exitCode: 3,
    signal: null,
    details: [{ stage: "runtime.imports.torch", type: "ImportError" }],
  });
  await writeFile(path.join(directory, "file"), "");
  // A path below an ordinary file cannot be created. Failing to write the summary must not hide
  // why the process failed.
  const unwritable = path.join(directory, "file/engine.error.log");
  await expect(run("process.exitCode = 1", { diagnosticPath: unwritable })).rejects.toThrow("PROCESS_FAILED");
});

test("a tool gives its output, or fails with a code", async () => {
  expect(await runProcess(process.execPath, ["-e", "console.log('文')"])).toBe("文\n");
  // A child ended by a signal has no exit code of 0, so it counts as failed although nothing else
  // went wrong.
  await expect(runProcess(process.execPath, ["-e", "process.kill(process.pid)"])).rejects.toThrow(
    "DESENSITIZATION_PROCESS_FAILED",
  );
  // A program that does not exist gives an error event and no process id; the run must still
  // settle.
  await expect(runProcess("/nowhere/tar", [])).rejects.toThrow("DESENSITIZATION_PROCESS_FAILED");
});
