import { expect, onTestFinished, test, vi } from "vitest";
import { DELEGATION_POLL_PAUSE_MS, mentionRuns } from "./mentionRuns.ts";

const binding = { provider: "CV_AGENT", model: "m", runtimeId: "r", configurationVersion: 3 };
const writer = { id: "w", name: "Writer", workerKind: "AGENT", ...binding } as const;
const succeeded = (resultSummary: string) => ({ state: "SUCCEEDED", messages: [], resultSummary });

function setUp() {
  const client = { approveExecutionV1: vi.fn(), denyExecutionV1: vi.fn() };
  const runs = {
    uploadWorkbenchAttachments: async () => [],
    startRun: async () => ({ attemptId: "a1", ...binding }),
    loadTest: vi.fn(async () => succeeded("It is 4.")),
    cancelTest: vi.fn(async () => {}),
  };
  const target = async () => ({ tenantId: "tenant", bearer: "token" });
  return { ...client, ...runs, service: mentionRuns({ client, target } as never, runs as never) };
}

test("a poll that hangs for six seconds is repeated, and its late response dropped", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { service, loadTest, cancelTest } = setUp();
  const late = Promise.withResolvers<ReturnType<typeof succeeded>>();
  loadTest.mockReturnValueOnce(late.promise);
  const result = service.executeMention("workspace", writer, "Add");
  await vi.advanceTimersByTimeAsync(6000);
  expect(loadTest).toHaveBeenCalledTimes(1);
  late.resolve(succeeded("Stale."));
  await vi.advanceTimersByTimeAsync(DELEGATION_POLL_PAUSE_MS);
  expect(await result).toMatchObject({ output: "It is 4." });
  expect(cancelTest).not.toHaveBeenCalled();
});

test("a poll that fails cancels the run", async () => {
  const { service, loadTest, cancelTest } = setUp();
  loadTest.mockRejectedValueOnce(new Error("DOWN"));
  await expect(service.executeMention("workspace", writer, "Add")).rejects.toThrow("DOWN");
  expect(cancelTest).toHaveBeenCalledExactlyOnceWith("workspace", "a1");
});

test("a denial gives the agent a reason and approves nothing", async () => {
  const { service, approveExecutionV1, denyExecutionV1 } = setUp();
  await service.decideMentionApproval("workspace", "p1", false);
  const body = { reason: expect.stringMatching(/\S/) };
  expect(denyExecutionV1).toHaveBeenCalledExactlyOnceWith("tenant", "p1", body, "token");
  expect(approveExecutionV1).not.toHaveBeenCalled();
});
