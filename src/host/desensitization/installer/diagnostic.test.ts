/*
 * Checks that a diagnostic record keeps private text out while still naming the first failure,
 * that old records are removed, and that failures are mapped to the right error codes. The record
 * tests work on real files in temporary folders.
 */
import { appendFile, readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { DesensitizationDiagnostic } from "./diagnostic.ts";
import { installationErrorCode } from "./errorCodes.ts";

const metadata = { clientVersion: "1.0.0", channel: "production" };

test("records what failed first without a message, a path or content", async () => {
  const root = await temporaryFolder();
  const record = await DesensitizationDiagnostic.start(root, metadata, "install");
  // The message and the cause both hold a path with a name in it. Of the two, only the type, the
  // source positions and the code "EACCES" may reach the record.
  const failure = new Error("can't read /home/王伟/合同.docx", {
    cause: { code: "EACCES", path: "/home/王伟" },
  });
  // Both phases see the same failure. The outer one must pass it on as the same object, which toBe
  // checks.
  const selftest = record.phase("install", () => record.phase("selftest", () => Promise.reject(failure)));
  await expect(selftest).rejects.toBe(failure);
  // The first entry becomes a JSON string, which parses but is no record. The summary takes the
  // first failed engine stage, so expecting "engine.models" also proves that the stage with a path
  // in its name was dropped.
  const events = [
    "not JSON",
    { kind: "stage", name: "load /home/王伟", outcome: "failed", durationMs: 1 },
    { kind: "stage", name: "engine.models", outcome: "failed", durationMs: 1 },
    { kind: "runtime", name: "jieba", expected: "0.42.1", actual: "missing" },
  ];
  const lines = events.map((event) => `${JSON.stringify(event)}\n`);
  await appendFile(path.join(record.directory, "engine.jsonl"), lines.join(""));
  await record.finish(failure, "DESENSITIZATION_PATH_UNAVAILABLE");

  const names = await readdir(record.directory);
  // The engine's own log is left out because the test itself wrote the name into it.
  const files = await Promise.all(
    names
      .filter((name) => name !== "engine.jsonl")
      .map((name) => readFile(path.join(record.directory, name), "utf8")),
  );
  expect(files.join("")).not.toMatch(/王伟|home/);
  expect(JSON.parse(await readFile(path.join(record.directory, "summary.json"), "utf8"))).toMatchObject({
    outcome: "failed",
    errorCode: "DESENSITIZATION_PATH_UNAVAILABLE",
    stage: "engine.models",
    runtimeChecks: [{ name: "jieba", actual: "missing" }],
    failures: [
      { type: "Error", stack: expect.arrayContaining([expect.stringMatching(/^diagnostic\.test\.ts:\d+$/)]) },
      { code: "EACCES" },
    ],
    localStatus: "saved",
  });
});

test("keeps the records of the last twenty operations", async () => {
  const root = await temporaryFolder();
  // Each start prunes, so 22 starts and one more leave 20 records, and the newest must be among
  // them.
  for (let index = 0; index < 22; index++) await DesensitizationDiagnostic.start(root, metadata, "install");
  const last = await DesensitizationDiagnostic.start(root, metadata, "install");
  const names = await readdir(root);
  expect(names).toHaveLength(20);
  expect(names).toContain(last.summary.operationId);
});

const caused = (cause: unknown, message = "failed") => new Error(message, { cause });
const withCode = (code: string) => Object.assign(new Error("system"), { code });

// A code of our own in the message wins over the cause, and a system code is found through nested
// causes. "ENOSPC" alone in an aggregate is found, but behind nine plain errors it is expected to
// be out of reach.
test.each<[unknown, string]>([
  [caused(withCode("ETIMEDOUT"), "DESENSITIZATION_CHECKSUM_INVALID"), "CHECKSUM_INVALID"],
  [caused(caused(withCode("ECONNRESET"))), "DOWNLOAD_CONNECTION_FAILED"],
  [caused(withCode("CERT_HAS_EXPIRED")), "DOWNLOAD_TLS_FAILED"],
  [new AggregateError([withCode("ENOSPC")]), "DISK_SPACE_REQUIRED"],
  [
    new AggregateError([...Array.from({ length: 9 }, () => new Error()), withCode("ENOSPC")]),
    "INSTALL_FAILED",
  ],
  [new DOMException("late", "TimeoutError"), "DOWNLOAD_TIMEOUT"],
  [new SyntaxError("JSON"), "MANIFEST_INVALID"],
])("%s is told as %s", (failure, code) => {
  // This signal is never aborted, so the result depends on the failure alone.
  expect(installationErrorCode(failure, new AbortController().signal)).toBe(`DESENSITIZATION_${code}`);
});
