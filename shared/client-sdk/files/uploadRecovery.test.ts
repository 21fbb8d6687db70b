/*
 * Runs `uploadFilesWithRecovery` with the lifecycle that `desensitizationFileBatchLifecycle`
 * builds over a stubbed transport, so both are tested together. The batch id given to `batchOf`
 * decides whether redaction is on. The tests then compare the outcome and, where files fail, how
 * the batch was closed.
 */
import { expect, test, vi } from "vitest";
import { desensitizationFileBatchLifecycle } from "../desensitization/fileBatch.ts";
import { uploadFilesWithRecovery } from "./uploadRecovery.ts";

const file = (name: string) => ({ name, size: 1 });

function batchOf(id: string | undefined) {
  const finishFileBatch = vi.fn(async () => {});
  return {
    finishFileBatch,
    batch: desensitizationFileBatchLifecycle(
      { beginFileBatch: async () => id, finishFileBatch },
      "w1",
      "upload",
    ),
  };
}

test("a failure stops the upload, closes the batch and says how to resume", async () => {
  const { batch, finishFileBatch } = batchOf("b1");
  const files = ["a.txt", "b.txt", "c.txt"].map(file);
  // The batch id goes into the result, so `b1/a.txt` also proves that the id from `begin` reaches
  // the upload.
  const upload = async ({ name }: { name: string }, batchId?: string) =>
    name === "b.txt" ? Promise.reject(new Error("OFFLINE")) : `${batchId}/${name}`;
  expect(await uploadFilesWithRecovery(files, upload, batch)).toMatchObject({
    completed: false,
    uploaded: ["b1/a.txt"],
    remainingFiles: files.slice(1),
    failures: [{ file: files[1] }],
    retryBatchId: "b1",
  });
  expect(finishFileBatch).toHaveBeenCalledExactlyOnceWith("w1", "b1", false);
});

test("a file that can't be redacted stays behind, and the others are sent", async () => {
  const { batch, finishFileBatch } = batchOf("b1");
  const files = ["a.txt", "b.txt", "c.txt"].map(file);
  // `canContinue` has to accept this code despite the job mark after it; otherwise the loop would
  // stop at a.txt and send nothing.
  const refused = new Error("DESENSITIZATION_TEXT_ENCODING_UNSUPPORTED [desensitization-job:1]");
  const upload = async ({ name }: { name: string }) => (name === "a.txt" ? Promise.reject(refused) : name);
  expect(await uploadFilesWithRecovery(files, upload, batch)).toMatchObject({
    completed: false,
    uploaded: ["b.txt", "c.txt"],
    remainingFiles: files.slice(0, 1),
    error: refused,
  });
  expect(finishFileBatch).toHaveBeenCalledExactlyOnceWith("w1", "b1", false);
});

test("redaction's limits apply only while redaction is on", async () => {
  const send = (id?: string) =>
    uploadFilesWithRecovery([file("film.mov")], async () => "sent", batchOf(id).batch);
  expect(await send()).toMatchObject({ completed: true, uploaded: ["sent"] });
  // With a batch, `validate` throws before the loop, so the film is refused without an upload.
  expect(await send("b1")).toMatchObject({
    uploaded: [],
    error: new Error("DESENSITIZATION_FORMAT_UNSUPPORTED"),
  });
});
