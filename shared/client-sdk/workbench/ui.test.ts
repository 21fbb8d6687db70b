/*
 * Exercises the command parser and the broker that pairs a screen command with its response. A
 * request leaves the broker through a valid result, an abort or the timeout, and after that it
 * can't be answered again.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { parseWorkbenchUiCommand, WORKBENCH_UI_TIMEOUT_MS, WorkbenchUiRequestBroker } from "./ui.ts";

const command = { action: "open", target: "outputs" } as const;
const result = { status: "applied", components: [{ target: "outputs", open: true }] };

test.each([{ action: "toggle" }, { target: "login" }, { url: "x" }])(
  "rejects a command with %j",
  (invalid) => {
    expect(() => parseWorkbenchUiCommand({ ...command, ...invalid })).toThrow("WORKBENCH_UI_INPUT_INVALID");
  },
);

test("a request is resolved once, and only with a valid result", async () => {
  const broker = new WorkbenchUiRequestBroker();
  const { id, response } = broker.register(command, new AbortController().signal);
  // The result is parsed before the entry is released, so this throw leaves the timer running and
  // the request pending.
  expect(() => broker.resolve(id, { status: "done" })).toThrow("WORKBENCH_UI_RESULT_INVALID");
  expect(broker.pending()).toEqual([{ id, command, expiresAt: expect.any(Number) }]);
  broker.resolve(id, result);
  expect(await response).toEqual(result);
  expect(() => broker.resolve(id, result)).toThrow("WORKBENCH_UI_REQUEST_EXPIRED");
});

test.each(["an earlier abort", "an abort", "the timeout"])("%s ends a request", async (cause) => {
  // The fake clock must be in place before `register`, which starts the timer.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const broker = new WorkbenchUiRequestBroker();
  const controller = new AbortController();
  if (cause === "an earlier abort") controller.abort();
  const { response } = broker.register(command, controller.signal);
  if (cause === "the timeout") vi.advanceTimersByTime(WORKBENCH_UI_TIMEOUT_MS);
  else controller.abort();
  // After an earlier abort the request was never stored, and the second `abort()` changes nothing.
  await expect(response).rejects.toThrow("WORKBENCH_UI_REQUEST_EXPIRED");
  expect(broker.pending()).toEqual([]);
});
