/*
 * Tests redaction from the gateway functions down, each test with its own `testRedaction`
 * environment, whose engine, policies, network and clock it can change. Most tests send a file
 * through `inRequest` or a file batch, then look at what came out, what the engine was asked,
 * which stages the jobs reached and whether working copies were left. Policy changes name the
 * version they expect, so their order within a test matters. A call that waits for a person's
 * consent settles only after `answer`, which is why such calls are started first and awaited
 * later.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import {
  prepareDesensitizationFile,
  prepareDesensitizationFiles,
  runDesensitizationFileTransfer,
} from "./gateway.ts";
import { runWithWorkbenchAccess } from "../identity/ownerAccess.ts";
import { testRedaction, textFile, textOf } from "./testing/redaction.ts";

vi.spyOn(console, "info").mockReturnValue();
vi.spyOn(console, "warn").mockReturnValue();

/**
 * Holds one phone number, which gives one match and comes back as `***`.
 */
const secret = () => textFile("call 13812348888 today");

// The default context has redaction on, `session:b` has it off. Where `toBe` is used on a file,
// the very same object must come back, not an equal one.
test("only where redaction is on, a redacted copy leaves; a copy stays redacted when it is sent elsewhere", async () => {
  const { service, inRequest, workspaceId, workingCopies, engine, switchContext } = await testRedaction();
  const input = secret();
  const copy = await inRequest(() => prepareDesensitizationFile(workspaceId, input));
  expect(textOf(copy)).toBe("call *** today");
  expect(copy.fileName).toContain("notes");
  expect(copy.desensitization).toMatchObject({ matchedCount: 1, engineVersion: engine.version });
  expect(await workingCopies()).toEqual([]);

  expect(await inRequest(() => prepareDesensitizationFile(workspaceId, input), "session:b")).toBe(input);
  expect(await inRequest(() => prepareDesensitizationFile(workspaceId, copy), "session:b")).toBe(copy);
  // With the third argument set, a context without redaction is an error instead of letting the
  // original through.
  await expect(
    inRequest(() => prepareDesensitizationFile(workspaceId, input, true), "session:b"),
  ).rejects.toThrow("DESENSITIZATION_TENANT_DISABLED");

  // The same policy elsewhere: the copy goes on as it is.
  await switchContext("draft:1");
  expect(await inRequest(() => prepareDesensitizationFile(workspaceId, copy), "draft:1")).toBe(copy);
  expect(textOf(await inRequest(() => prepareDesensitizationFile(workspaceId, input)))).toBe(textOf(copy));
  // One run serves all the calls above: the copy is passed on, and the same input gets its earlier
  // result.
  expect(engine.requests).toHaveLength(1);

  // In the order of the six calls above: redacted, two passed through in `session:b`, one refused
  // there, then the copy and the input again.
  const jobs = await service.fileJobs(workspaceId);
  expect(jobs.map(({ stage }) => stage)).toEqual([
    "completed",
    "skipped",
    "skipped",
    "failed",
    "completed",
    "completed",
  ]);
  const [first] = jobs;
  const query = { section: "replacements", fileId: "1" } as const;
  // `original` names the kind of finding, so the list doesn't show the phone number itself.
  expect(await service.fileResults(workspaceId, first!.id, query)).toMatchObject({
    total: 1,
    replacements: [{ original: "phone", replacement: "***", count: 1 }],
  });
  expect(await service.resultPreview(workspaceId, first!.id, "1")).toMatchObject({ kind: "TEXT" });
});

test("a redacted copy that comes back from disk is recognised, and asks nothing", async () => {
  const { inRequest, workspaceId, engine, govern } = await testRedaction();
  const { fileName, mediaType, bytes } = await inRequest(() =>
    prepareDesensitizationFile(workspaceId, secret()),
  );
  // A new object with its own bytes, as if read from disk, so recognition can't rest on the
  // object's identity.
  const read = () => ({ fileName, mediaType, bytes: new Uint8Array(bytes) });
  const again = await inRequest(() => prepareDesensitizationFile(workspaceId, read()));
  expect(textOf(again)).toBe("call *** today");
  expect(again.desensitization).toMatchObject({ matchedCount: 1 });
  expect(engine.requests).toHaveLength(1);

  // Under another policy, only the engine can tell.
  await govern("common", { expectedVersion: 0, strategy: "hash" });
  // The engine now fails on every run, so this error proves that it was asked and the earlier
  // result wasn't used.
  engine.onRun = () => Promise.reject(new Error("DESENSITIZATION_PROCESS_FAILED"));
  await expect(inRequest(() => prepareDesensitizationFile(workspaceId, read()))).rejects.toThrow(
    "DESENSITIZATION_PROCESS_FAILED",
  );
});

test("a batch's own context decides, though its requests name none", async () => {
  const { service, workspaceId, enter, identity } = await testRedaction();
  const { actorId, loginSessionId, workspaces } = await identity.loadWorkbenchIdentity();
  const owner = { tenantId: workspaces[0]!.tenantId, workspaceId, actorId };
  // The context is given here, once, for the whole batch. The calls inside don't go through
  // `inRequest` and so name none.
  const id = (await service.beginFileBatch(workspaceId, "prepare", 1, undefined, undefined, "session:a"))!;
  const stage = async () => {
    expect(await service.requiresOriginals(workspaceId)).toBe(true);
    await enter("second");
    // No workspace is passed either; it comes from the owner the work runs under, which is the
    // workspace just left. As `session:a` has redaction on, the file is refused.
    const sent = runWithWorkbenchAccess({ owner, loginSessionId }, () =>
      prepareDesensitizationFile(undefined, secret()),
    );
    await expect(sent).rejects.toThrow("DESENSITIZATION_SCOPE_DENIED");
  };
  await service.runInFileBatch(workspaceId, id, "prepare", stage);
});

test("originals without findings leave only after a yes, and unchanged", async () => {
  const { service, inRequest, workspaceId, answer } = await testRedaction();
  // The engine doesn't see what an older document loads from elsewhere.
  const page = '<p>nor here<img src="/a.png">';
  // One text without findings, one with a phone number, and one page whose image the engine
  // doesn't see.
  const files = [textFile("nothing here", "a.txt"), secret(), textFile(page, "b.doc")];
  const send = () => inRequest(() => prepareDesensitizationFiles(workspaceId, files));

  const agreed = send();
  // Two files need consent: `a.txt` and `b.doc`. The third is redacted and needs none.
  expect(await answer(true)).toBe(2);
  expect((await agreed).map(textOf)).toEqual(["nothing here", "call *** today", page]);

  // A no holds back the whole call, including the file that could have been redacted.
  const declined = send();
  await answer(false);
  await expect(declined).rejects.toThrow("DESENSITIZATION_PROCESS_CANCELLED");

  const changed = send();
  // Attached before the answer is given, so the rejection already has a handler when it comes.
  const refused = expect(changed).rejects.toThrow("DESENSITIZATION_INPUT_INVALID");
  // Changes the first byte of `b.doc`, so that the bytes are no longer those the question was
  // about.
  await answer(true, () => void (files[2]!.bytes[0]! += 1));
  await refused;
  expect((await service.fileJobs(workspaceId)).map(({ stage }) => stage)).toEqual([
    "completed",
    "cancelled",
    "failed",
  ]);
});

test("one answer can do for all files of a batch without findings, and for no other batch", async () => {
  const { service, workspaceId, answer } = await testRedaction();
  // Each call opens a separate batch for three files in the same context.
  const begin = () => service.beginFileBatch(workspaceId, "prepare", 3, undefined, undefined, "session:a");
  const send = (id: string | undefined, text: string) =>
    service.runInFileBatch(workspaceId, id!, "prepare", () =>
      prepareDesensitizationFile(workspaceId, textFile(text)),
    );
  const id = await begin();
  const first = send(id, "one");
  // A plain yes covers this file only: the second one below is asked about again.
  await answer(true);
  await first;
  const second = send(id, "two");
  // The third argument extends the yes to the rest of the batch, so the third file goes through
  // with no further answer.
  await answer(true, undefined, true);
  await second;
  expect(textOf(await send(id, "three"))).toBe("three");

  const other = send(await begin(), "four");
  // The new batch asks again, about its one file; the earlier yes doesn't carry over.
  expect(await answer(true)).toBe(1);
  await other;
});

test("of files that leave together, one failure keeps all back", async () => {
  const { service, inRequest, workspaceId, workingCopies } = await testRedaction();
  // The first file alone would succeed. The second has a text for which the engine reports a
  // failure.
  const files = [secret(), textFile("unreadable")];
  const sent = inRequest(() => prepareDesensitizationFiles(workspaceId, files));
  // The message names the job and the failed file. Files are counted from 1, so the second one is
  // 2.
  await expect(sent).rejects.toThrow(
    /^DESENSITIZATION_BATCH_INCOMPLETE \[desensitization-job:.*\] \[desensitization-file:2:/,
  );
  expect((await service.fileJobs(workspaceId))[0]).toMatchObject({
    stage: "failed",
    failures: [{ fileIndex: 2, errorCode: "DESENSITIZATION_TEXT_ENCODING_UNSUPPORTED" }],
  });
  expect(await workingCopies()).toEqual([]);
});

// Each row changes one field of a receipt that would otherwise be accepted, so each check has to
// catch its case alone. The file name contains U+202E, which reverses the display of what follows
// it.
test.each([
  { sha256: "0".repeat(64) },
  { size: 1 },
  { verified: false },
  { version: "1.2.4" },
  { fileName: "notes\u202etxt.txt" },
  { outputFormat: ".pdf" },
  { mode: "pixel-redacted" },
  { matchedCount: -1 },
  { outcome: "no-match" },
])("a forged receipt lets nothing leave: %o", async (forged) => {
  const { engine, inRequest, workspaceId } = await testRedaction();
  // The forged field is spread last and so replaces the real one.
  engine.change = (receipt) => ({ ...receipt, ...forged });
  await expect(inRequest(() => prepareDesensitizationFile(workspaceId, secret()))).rejects.toThrow(
    "DESENSITIZATION_OUTPUT_INVALID",
  );
});

test("whatever changes while the engine works keeps the files back", async () => {
  const { engine, inRequest, workspaceId, govern, service, enter, workingCopies } = await testRedaction();
  // The change happens inside the engine's run, after the work has begun and before its result is
  // accepted.
  const send = (change: () => Promise<unknown>) => {
    engine.onRun = async () => {
      await change();
    };
    // The random number makes each text new. A result kept from an earlier call would skip the
    // engine, and the change would never happen.
    return inRequest(() => prepareDesensitizationFile(workspaceId, textFile(`${Math.random()} 13812348888`)));
  };
  const rule = {
    name: "x",
    kind: "keyword",
    pattern: "x",
    type: "custom",
    strategy: "inherit",
    enabled: true,
  };
  const addRule = () =>
    service.mutateRule(workspaceId, { action: "create", expectedVersion: 1, rule: { ...rule, id: "x" } });
  await expect(send(addRule)).rejects.toThrow("DESENSITIZATION_RULES_CHANGED");
  // Switching off raises the tenant policy from version 1 to 2, which is why switching it on again
  // below expects 2.
  const switchOff = () => govern("tenant", { expectedVersion: 1, enabled: false });
  await expect(send(switchOff)).rejects.toThrow("DESENSITIZATION_TENANT_DISABLED");
  await govern("tenant", { expectedVersion: 2, enabled: true });
  // Only the start of the code is checked: the switch must fail the call, whichever check notices
  // it first.
  await expect(send(() => enter("second"))).rejects.toThrow("DESENSITIZATION_");
  expect(await workingCopies()).toEqual([]);
});

test("expired rules are not used: without the control plane nothing leaves", async () => {
  const { network, inRequest, workspaceId, wait } = await testRedaction();
  const send = () => inRequest(() => prepareDesensitizationFile(workspaceId, secret()));
  // 25 hours, or 90,000,000 ms, which is past the end of the rules' lease.
  wait(25 * 60 * 60_000);
  // Fetched anew, as long as that is possible.
  expect(textOf(await send())).toContain("***");
  // The rules fetched just now run out as well, and this time they can't be replaced.
  wait(25 * 60 * 60_000);
  network.isDown = true;
  await expect(send()).rejects.toThrow("SERVICE_UNAVAILABLE");
});

test("a failed upload goes on under the same policy, with one mapping for all of its files", async () => {
  const { engine, service, workspaceId, govern } = await testRedaction();
  await govern("common", { expectedVersion: 0, strategy: "consistent" });
  const begin = (totalFiles: number, retryBatchId?: string) =>
    service.beginFileBatch(workspaceId, "upload", totalFiles, retryBatchId, true, "session:a");
  // A lost upload fails inside the transfer, after its file has already been redacted.
  const upload = (batchId: string, isLost = false) =>
    service.runInFileBatch(workspaceId, batchId, "upload", async () => {
      const file = await prepareDesensitizationFile(workspaceId, secret());
      return runDesensitizationFileTransfer(async () => {
        if (isLost) throw new Error("fetch failed");
        return textOf(file);
      });
    });
  const id = (await begin(2))!;
  expect(await upload(id)).toBe("call *** today");
  await expect(upload(id, true)).rejects.toThrow("fetch failed");
  await service.finishFileBatch(workspaceId, id, false);
  // One of the two files arrived, and the job still counts as failed.
  expect((await service.fileJobs(workspaceId))[0]).toMatchObject({ stage: "failed", completedFiles: 1 });

  // Names the failed batch and announces one file, the one that was lost.
  const next = (await begin(1, id))!;
  expect(await upload(next)).toBe("call *** today");
  await service.finishFileBatch(workspaceId, next, true);
  // Requests from both batches are looked at together, so a retry with a key of its own would make
  // two.
  const keys = engine.requests.map((request) => request.consistencyKey);
  expect(new Set(keys).size).toBe(1);
  // After the retry has succeeded, the first batch can't be taken up again.
  await expect(begin(1, id)).rejects.toThrow("DESENSITIZATION_RETRY_EXPIRED");
});

test("a cancelled job ends the engine's work; what a killed host left is removed at the next start", async () => {
  const { engine, service, inRequest, workspaceId, home, start, workingCopies } = await testRedaction();
  // Cancels from within the run, so the job is certainly under way. The signal has to be aborted
  // by the time the cancellation returns.
  engine.onRun = async (_request, { signal }) => {
    const [job] = await service.fileJobs(workspaceId);
    await service.cancelFileJob(workspaceId, job!.id);
    expect(signal?.aborted).toBe(true);
  };
  await expect(inRequest(() => prepareDesensitizationFile(workspaceId, secret()))).rejects.toThrow(
    "DESENSITIZATION_PROCESS_CANCELLED",
  );
  expect((await service.fileJobs(workspaceId))[0]).toMatchObject({ stage: "cancelled" });

  // Stands for a job whose host ended before it could clean up, with an original still in its
  // folder.
  const left = path.join(home, "jobs", "job-killed");
  await mkdir(left, { recursive: true });
  await writeFile(path.join(left, "input-0.txt"), "13812348888");
  await start();
  // Polled, because `start` may return before the removal is done.
  await vi.waitFor(async () => expect(await workingCopies()).toEqual([]));
});

test("thousands of files pass as one batch", async () => {
  const { inRequest, workspaceId, answer, engine } = await testRedaction();
  // Each file has its own text and name, so none can stand in for another.
  const files = Array.from({ length: 3000 }, (_, index) => textFile(`line ${index}`, `src/file-${index}.ts`));
  const sent = inRequest(() => prepareDesensitizationFiles(workspaceId, files));
  // A single question covers all 3000 files, and below a single engine request does too.
  expect(await answer(true)).toBe(files.length);
  expect(await sent).toHaveLength(files.length);
  expect(engine.requests).toHaveLength(1);
});

test("a damaged profile is rebuilt by a synchronization, and kept", async () => {
  const { service, workspaceId, home, start } = await testRedaction();
  const key = await service.contextKey();
  // The profile's file is named after the context key, so this overwrites the one the service will
  // read.
  await writeFile(path.join(home, "profiles", `${key}.bin`), "damaged");
  const next = await start();
  // Reading the status reports the damage but doesn't repair it.
  expect(await next.status(workspaceId)).toMatchObject({
    rulesErrorCode: "DESENSITIZATION_LOCAL_STORAGE_UNAVAILABLE",
  });
  // Takes the path in which an unreadable profile is replaced by a newly fetched snapshot.
  await next.synchronize(workspaceId);
  const status = await next.localStatus(workspaceId);
  expect(status.rulesErrorCode).toBeUndefined();
  expect(status).toMatchObject({ stage: "ready", tenantVersion: 1 });
});

test("work that goes on in a workspace that was left sends files only where redaction is off", async () => {
  const { workspaceId, identity, enter, inRequest } = await testRedaction();
  const { actorId, loginSessionId, workspaces } = await identity.loadWorkbenchIdentity();
  const { tenantId } = workspaces[0]!;
  const owner = { tenantId, workspaceId, actorId };
  // Runs as work of the first workspace, whichever one is current at the time of the call.
  const send = (contextId?: string) =>
    runWithWorkbenchAccess({ owner, loginSessionId }, () =>
      inRequest(() => prepareDesensitizationFile(undefined, secret()), contextId),
    );
  // Still in its own workspace, so the file is redacted as usual.
  expect(textOf(await send())).toContain("***");
  await enter("second");
  // The workspace has been left and redaction is on in the default context, so the file can't
  // leave.
  await expect(send()).rejects.toThrow("DESENSITIZATION_SCOPE_DENIED");
  // `session:b` has redaction off, so the original goes out, recognisable by the start of the
  // number.
  expect(textOf(await send("session:b"))).toContain("138");
});

test("an upload goes on without a file that can't be redacted", async () => {
  const { service, workspaceId } = await testRedaction();
  const id = (await service.beginFileBatch(workspaceId, "upload", 3, undefined, true, "session:a"))!;
  // One batch run per file, so that a failure ends only that file's run.
  const upload = (text: string) =>
    service.runInFileBatch(workspaceId, id, "upload", async () => {
      const file = await prepareDesensitizationFile(workspaceId, textFile(text));
      return runDesensitizationFileTransfer(async () => textOf(file));
    });
  await upload("13812348888");
  await expect(upload("unreadable")).rejects.toThrow("DESENSITIZATION_TEXT_ENCODING_UNSUPPORTED");
  // The text is nothing but the number, so only the replacement is left.
  expect(await upload("13812348888")).toBe("***");
  await service.finishFileBatch(workspaceId, id, false);
  // Two files done and one failed make up the three announced. One failure is enough for the stage
  // `failed`, though the other two were uploaded.
  expect(await service.fileJobs(workspaceId)).toMatchObject([
    { stage: "failed", completedFiles: 2, uploadedFiles: 2, failedFiles: 1, failures: [{ fileIndex: 2 }] },
  ]);
});

test("an engine that fails for its damaged files isn't ready, and pages hear of it", async () => {
  const { service, workspaceId, inRequest, engine, installer } = await testRedaction();
  engine.onRun = () => Promise.reject(new Error("DESENSITIZATION_PROCESS_FAILED"));
  const prepare = () => inRequest(() => prepareDesensitizationFile(workspaceId, secret()));
  // At first no damage is found, so the engine's own error comes through.
  await expect(prepare()).rejects.toThrow("DESENSITIZATION_PROCESS_FAILED");
  // From here the same failure finds damaged files and is reported as an engine that isn't ready.
  installer.findDamage = () => Promise.resolve(true);
  // Registered only after the first failure, so a call must come from the second.
  const onChanged = vi.fn<() => void>();
  service.onStatusChanged(onChanged);
  await expect(prepare()).rejects.toThrow("DESENSITIZATION_NOT_READY");
  expect(onChanged).toHaveBeenCalled();
});

test("an installation stops once the workspace has switched redaction off, even if it is on again", async () => {
  const { service, workspaceId, govern, installer } = await testRedaction();
  const cancelled = Promise.withResolvers<void>();
  // Cancelling is what lets the installation below finish.
  vi.spyOn(installer, "cancel").mockImplementation(async () => {
    cancelled.resolve();
    return undefined;
  });
  // Switches redaction off and on again during the installation, then waits to be cancelled. If
  // the short switch went unnoticed, the promise would never resolve and the test would time out.
  vi.spyOn(installer, "install").mockImplementation(async () => {
    await govern("tenant", { expectedVersion: 1, enabled: false });
    await govern("tenant", { expectedVersion: 2, enabled: true });
    await cancelled.promise;
    return { outcome: "updated" };
  });
  // The installer reports success and redaction is on again, yet the switch in between still
  // decides.
  await expect(service.install(workspaceId)).rejects.toThrow("DESENSITIZATION_TENANT_DISABLED");
  // Nothing stays locked.
  expect(await service.clearDownloads(workspaceId)).toEqual({ outcome: "empty" });
});
