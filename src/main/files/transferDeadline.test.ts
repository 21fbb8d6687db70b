/*
 * Checks which code a transfer that never finishes fails with, depending on whether it was
 * committing or cancelled.
 */
import { expect, test } from "vitest";
import { withFileTransferDeadline, type FileTransferControl } from "./transferDeadline.ts";

test.each([
  [false, false, "DESENSITIZATION_TRANSFER_TIMEOUT"],
  [false, true, "DESENSITIZATION_PROCESS_CANCELLED"],
  [true, true, "DESENSITIZATION_TRANSFER_UNCONFIRMED"],
])("a stalled transfer (committing: %s, cancelled: %s) fails with %s", async (commits, cancels, code) => {
  const parent = new AbortController();
  let control!: FileTransferControl;
  const stall = (given: FileTransferControl) => new Promise(() => (control = given));
  // The operation starts synchronously, so control is set and the lines below run before the 1 ms
  // timer can fire.
  const transfer = withFileTransferDeadline(stall, parent.signal, undefined, 1);
  if (commits) control.committing();
  if (cancels) parent.abort();
  await expect(transfer).rejects.toThrow(code);
  expect(control.committing).toThrow(code);
});
