/*
 * Tests DesensitizationWorker against real child processes, with a small Node script in the
 * engine's place that prints the events a request asks for. Each answer carries the process id,
 * which shows whether a process was kept or replaced. startWorker is used with await using, so the
 * worker is closed at the end of a test even when an expectation fails.
 */
import { expect, test } from "vitest";
import { DesensitizationWorker, type WorkerRunOptions } from "./worker.ts";

/** Answers `reply` of each request, with the process's id; stays silent without one, and leaves on "exit". */
const ENGINE = `require("readline").createInterface(process.stdin).on("line", (line) => {
  const { requestId, request } = JSON.parse(line);
  if (request.exit) process.exit();
  for (const event of request.reply ?? [])
    console.log(JSON.stringify({ requestId, pid: process.pid, ...event }));
}).on("close", () => process.exit())`;

/**
 * A failedCount of 0 is valid without a list of files, so this is the shortest answer that the
 * worker accepts.
 */
const RESULT = { event: "result", ok: true, protocolVersion: 2, failedCount: 0 };
/**
 * One failed entry beside one that succeeded matches the count of 1; a test can then change the
 * code or the count alone.
 */
const failedFile = (code: string) => ({
  ...RESULT,
  failedCount: 1,
  files: [{ ok: false, code }, { ok: true }],
});

function startWorker(idleMs?: number) {
  const worker = new DesensitizationWorker(idleMs);
  // JSON.stringify leaves out an undefined reply, so the script prints nothing and the request
  // stays pending until something stops it.
  const run = (reply?: readonly object[], options: Partial<WorkerRunOptions> = {}, request: object = {}) =>
    worker.run(process.execPath, ["-e", ENGINE], { reply, ...request }, { key: "one", env: {}, ...options });
  return { worker, run, [Symbol.asyncDispose]: () => worker.close() };
}

test("requests with one key share a process, one after the other; another key gets a new one", async () => {
  await using engine = startWorker();
  const { run, worker } = engine;
  const stages: string[] = [];
  const onProgress = ({ stage }: { stage: string }) => stages.push(stage);
  // Both requests are made at once. "second" after "extract" shows that beforeStart waits for the
  // request's turn and not just for the call.
  const [first, second] = await Promise.all([
    run([{ event: "progress", stage: "extract" }, RESULT], { onProgress }),
    run([RESULT], { beforeStart: () => Promise.resolve(void stages.push("second")) }),
  ]);
  expect(stages).toEqual(["extract", "second"]);
  expect(second["pid"]).toBe(first["pid"]);
  await expect(run([RESULT], { beforeStart: () => Promise.reject(new Error("HOOK")) })).rejects.toThrow(
    "HOOK",
  );
  const other = await run([RESULT], { key: "two" });
  expect(other["pid"]).not.toBe(first["pid"]);
  // Polled because the count falls in a later step of the queue than the one that settles the
  // answer.
  await expect.poll(() => worker.idle).toBe(true);
});

// The script spreads a reply's event after its own requestId, so the "other" in the second case
// replaces the right id. An undefined failedCount is lost in JSON and arrives as a missing field.
test.each([
  ["an error event", [{ event: "error", code: "RULE_TIMEOUT" }], "RULE_TIMEOUT"],
  ["another request's result", [{ ...RESULT, requestId: "other" }], "ENGINE_RESPONSE_INVALID"],
  ["an unknown event", [{ event: "ready" }], "ENGINE_RESPONSE_INVALID"],
  [
    "a wrong count of failures",
    [{ ...failedFile("FILE_INVALID"), failedCount: 2 }],
    "ENGINE_RESPONSE_INVALID",
  ],
  ["too many failures", [{ ...RESULT, failedCount: 1_001 }], "ENGINE_RESPONSE_INVALID"],
  ["no count of failures", [{ ...RESULT, failedCount: undefined }], "ENGINE_RESPONSE_INVALID"],
])("%s fails the request, and the next one gets a new process", async (_, reply, code) => {
  await using engine = startWorker();
  const { pid } = await engine.run([RESULT]);
  await expect(engine.run(reply)).rejects.toThrow(`DESENSITIZATION_${code}`);
  expect((await engine.run([RESULT]))["pid"]).not.toBe(pid);
});

test("a file's known failure keeps the process, an unknown one ends it", async () => {
  await using engine = startWorker();
  const { pid } = await engine.run([failedFile("FORMAT_UNSUPPORTED")]);
  // The caller still gets this result from the old process, although the worker is already ending
  // it.
  expect((await engine.run([failedFile("PROCESSING_FAILED")]))["pid"]).toBe(pid);
  expect((await engine.run([RESULT]))["pid"]).not.toBe(pid);
});

test("cancelling ends only the cancelled request; a process that left by itself is replaced", async () => {
  await using engine = startWorker();
  const { run, worker } = engine;
  const cancel = new AbortController();
  // Never answered, so it holds the queue and whatever follows stays queued.
  const running = run(undefined);
  const queued = run([RESULT], { signal: cancel.signal });
  cancel.abort();
  await expect(queued).rejects.toThrow("DESENSITIZATION_PROCESS_CANCELLED");
  await expect(run([RESULT], { queueTimeoutMs: 20 })).rejects.toThrow("DESENSITIZATION_QUEUE_TIMEOUT");
  // The silent request is still running, and cancelled requests count too until their turn has
  // passed.
  expect(worker.idle).toBe(false);
  // Queued before the close, so it is cancelled when its turn comes instead of starting a new
  // process.
  const afterClose = run([RESULT]);
  const closed = worker.close();
  await expect(running).rejects.toThrow("DESENSITIZATION_PROCESS_CANCELLED");
  await expect(afterClose).rejects.toThrow("DESENSITIZATION_PROCESS_CANCELLED");
  await closed;
  // The worker can be used again after a close; this starts a new process.
  await expect(run(undefined, { timeoutMs: 300 })).rejects.toThrow("DESENSITIZATION_PROCESS_TIMEOUT");
  // The script leaves with exit code 0, yet the request fails because it was still unanswered.
  await expect(run([], {}, { exit: true })).rejects.toThrow("DESENSITIZATION_PROCESS_FAILED");
  expect(await run([RESULT])).toMatchObject(RESULT);
});

test("an idle process ends", async () => {
  await using engine = startWorker(20);
  const { pid } = await engine.run([RESULT]);
  await expect.poll(() => isRunning(Number(pid))).toBe(false);
  expect((await engine.run([RESULT]))["pid"]).not.toBe(pid);
});

function isRunning(pid: number): boolean {
  try {
    // Signal 0 sends nothing and only tests whether the process exists; kill throws when it
    // doesn't.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
