/*
 * Tests the gateway with no port, with partial ports and with a port whose batch result changes
 * between calls. The gateway keeps its port and its record of scanned packages in module
 * variables, so each test imports a fresh copy through one helper and nothing leaks from one test
 * to the next.
 */
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { expect, test, vi } from "vitest";
import type { DesensitizationPreparationPort } from "./port.ts";
import { testSummary } from "./testing/summary.ts";

/**
 * The text becomes both name and content, so different texts give different digests.
 */
const file = (text: string): DesensitizationFile => ({
  fileName: `${text}.txt`,
  mediaType: "text/plain",
  bytes: new TextEncoder().encode(text),
});

async function gatewayWith(port?: Partial<DesensitizationPreparationPort>) {
  // Without the reset, the import would return the cached module along with an earlier test's
  // port.
  vi.resetModules();
  const gateway = await import("./gateway.ts");
  if (port) gateway.configureDesensitizationPreparation({ prepare: async (_id, input) => input, ...port });
  return gateway;
}

test("without a service files pass unchanged, unless the caller requires redaction", async () => {
  const gateway = await gatewayWith();
  const input = file("a");
  expect(await gateway.prepareDesensitizationFile("w", input)).toBe(input);
  // An empty list returns before the demand is considered, so even `true` doesn't fail.
  expect(await gateway.prepareDesensitizationFiles("w", [], true)).toEqual([]);
  await expect(gateway.prepareDesensitizationFile("w", input, true)).rejects.toThrow("NATIVE_REQUIRED");
  await expect(gateway.prepareDesensitizationFiles("w", [input], true)).rejects.toThrow("NATIVE_REQUIRED");
  expect(await gateway.canStreamUnmodifiedAttachment("w")).toBe(true);
  // A port that doesn't implement `requiresOriginals` answers `undefined`, which is not `false`,
  // so streaming is refused.
  expect(await (await gatewayWith({})).canStreamUnmodifiedAttachment("w")).toBe(false);
});

test("concurrent requests keep their own context, and only file requests get a purpose", async () => {
  const purposes: string[] = [];
  const gateway = await gatewayWith({
    runFileOperation: (purpose, operation) => (purposes.push(purpose), operation()),
    runInFileBatch: (_workspaceId, _batchId, purpose, operation) => (purposes.push(purpose), operation()),
  });
  // Waiting a turn makes the three calls overlap before any reads its context; a plain shared
  // variable would give all of them the last value.
  const readLater = () => new Promise(setImmediate).then(gateway.currentDesensitizationContext);
  const invoke = (channel: string, desensitizationContextId?: string) =>
    gateway.invokeDesensitizationOperation(channel, readLater, { desensitizationContextId });
  const seen = [invoke("workbench:run", "session:a"), invoke("inbox:list", "task:b"), invoke("inbox:list")];
  expect(await Promise.all(seen)).toEqual(["session:a", "task:b", undefined]);

  const inBatch = (channel: string) => gateway.invokeDesensitizationFileBatch("w", "b", channel, readLater);
  await inBatch("workItems:stage-entry-preview-attachment");
  await expect(inBatch("workbench:run")).rejects.toThrow("IPC_CAPABILITY_UNAVAILABLE");
  // "submit" comes from `workbench:run` and "prepare" from the batch; `inbox:list` has no purpose
  // and adds nothing.
  expect(purposes).toEqual(["submit", "prepare"]);
});

// Each row replaces what follows the package in the second scan: nothing (1 output for 2 inputs),
// changed bytes, a skipped item, or a warning that matches "unverified".
test.each<[string, DesensitizationFile[]]>([
  ["DESENSITIZATION_BATCH_INCOMPLETE", []],
  ["WORK_DEVELOPMENT_SOURCE_REDACTION_REQUIRED", [file("masked")]],
  [
    "WORK_DEVELOPMENT_SOURCE_SCAN_INCOMPLETE",
    [{ ...file("code"), desensitization: testSummary({ skippedCount: 1 }) }],
  ],
  [
    "WORK_DEVELOPMENT_SOURCE_SCAN_INCOMPLETE",
    [{ ...file("code"), desensitization: testSummary({ warnings: ["ocr-coverage-unverified"] }) }],
  ],
])("a source package is scanned again when it is sent: %s", async (code, laterContents) => {
  const sources = [file("package"), file("code")];
  // The port reads this variable at call time, so assigning it later changes the next scan's
  // result.
  let outputs = sources;
  const gateway = await gatewayWith({ prepareBatch: async () => outputs });
  const scanned = await gateway.prepareDevelopmentSourceFiles("w", "task:1", sources);
  expect(scanned).toBe(sources[0]);

  outputs = [scanned, ...laterContents];
  await expect(gateway.prepareDesensitizationFile("w", scanned, undefined, "task:1")).rejects.toThrow(code);
  // The gateway remembers the package by object identity, so a copy with equal content counts as
  // an ordinary file and isn't scanned as a package.
  await expect(gateway.prepareDesensitizationFile("w", { ...scanned })).resolves.toEqual(scanned);
});
