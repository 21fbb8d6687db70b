import { expect, onTestFinished, test, vi } from "vitest";
import type { DelegationPolicy } from "./delegationPolicy.ts";
import { DELEGATION_POLL_PAUSE_MS, mentionRuns } from "./mentionRuns.ts";

const binding = { provider: "CV_AGENT", model: "m", runtimeId: "r", configurationVersion: 3 };
const writer = { id: "w", name: "Writer", workerKind: "AGENT", ...binding } as const;
const succeeded = (resultSummary: string) => ({ state: "SUCCEEDED", messages: [], resultSummary });

const task = { prompt: "Add", userText: "Add", isReadByOthers: false, approvalPolicy: "always" } as const;

function setUp(policy?: DelegationPolicy) {
  const client = { approveExecutionV1: vi.fn(), denyExecutionV1: vi.fn() };
  const runs = {
    uploadWorkbenchAttachments: async () => [],
    startRun: vi.fn(async () => ({ attemptId: "a1", ...binding })),
    loadTest: vi.fn(async () => succeeded("It is 4.")),
    cancelTest: vi.fn(async () => {}),
    legacyUnboundAttemptIds: new Set<string>(),
  };
  const target = async () => ({ tenantId: "tenant", bearer: "token" });
  return { ...client, ...runs, service: mentionRuns({ client, target } as never, runs as never, policy) };
}

test("a poll that hangs for six seconds or finds no network is repeated, and its late response dropped", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { service, loadTest, cancelTest } = setUp();
  const late = Promise.withResolvers<ReturnType<typeof succeeded>>();
  loadTest.mockReturnValueOnce(late.promise).mockRejectedValueOnce(new TypeError("fetch failed"));
  const result = service.executeMention("workspace", writer, task);
  await vi.advanceTimersByTimeAsync(6000);
  expect(loadTest).toHaveBeenCalledTimes(1);
  late.resolve(succeeded("Stale."));
  await vi.advanceTimersByTimeAsync(2 * DELEGATION_POLL_PAUSE_MS);
  expect(await result).toMatchObject({ output: "It is 4." });
  expect(cancelTest).not.toHaveBeenCalled();
});

test("a poll that fails cancels the run", async () => {
  const { service, loadTest, cancelTest } = setUp();
  loadTest.mockRejectedValueOnce(new Error("DOWN"));
  await expect(service.executeMention("workspace", writer, task)).rejects.toThrow("DOWN");
  expect(cancelTest).toHaveBeenCalledExactlyOnceWith("workspace", "a1");
});

test.each([
  [{ overallTimeoutMs: 1200 }, 3, /^DESKTOP_AGENT_DELEGATION_TIMEOUT$/],
  // Counted from the second poll's message.
  [{ resultTimeoutMs: 1200, overallTimeoutMs: -1 }, 4, /已自动结束本次执行。\n\n最后进展：Half way$/],
])("with the policy %o a run is cancelled after %i polls", async (deadlines, polls, ending) => {
  let time = 0;
  const sleep = async (milliseconds: number) => void (time += milliseconds);
  const { service, loadTest, cancelTest } = setUp({ ...deadlines, now: () => time, sleep });
  const said = ["Half", " way"].map((content, index) => ({ seq: index + 1, kind: "TEXT", content }));
  loadTest.mockImplementation(
    async () => ({ ...succeeded(""), state: "RUNNING", messages: said.splice(0, 1) }) as never,
  );
  const ended = await service.executeMention("workspace", writer, task).then(
    ({ output }) => output,
    ({ message }: Error) => message,
  );
  expect(ended).toMatch(ending);
  expect(loadTest).toHaveBeenCalledTimes(polls);
  expect(cancelTest).toHaveBeenCalledOnce();
});

test("a run that falls silent before it has a runtime is reported on its delegate's", async () => {
  let time = 0;
  const policy = { resultTimeoutMs: 1, now: () => time, sleep: async () => void (time += 1) };
  const { service, startRun, loadTest, legacyUnboundAttemptIds } = setUp(policy);
  const { attemptId } = await startRun();
  legacyUnboundAttemptIds.add(attemptId);
  const messages = [{ seq: 1, kind: "TEXT", content: "Wait" }];
  loadTest.mockImplementation(async () => ({ ...succeeded(""), state: "QUEUED", messages }) as never);
  startRun.mockResolvedValue({ attemptId, ...binding, runtimeId: undefined as never });
  expect(await service.executeMention("workspace", writer, task)).toMatchObject({ runtimeId: "r" });
});

test("a denial gives the agent a reason and approves nothing", async () => {
  const { service, approveExecutionV1, denyExecutionV1 } = setUp();
  await service.decideMentionApproval("workspace", "p1", false);
  const body = { reason: expect.stringMatching(/\S/) };
  expect(denyExecutionV1).toHaveBeenCalledExactlyOnceWith("tenant", "p1", body, "token");
  expect(approveExecutionV1).not.toHaveBeenCalled();
});

test("a turn that is run again after a crash joins the run that it had started, unless that has failed", async () => {
  const kept = new Map<string, string>();
  const runJournal = {
    load: async (key: string) => kept.get(key),
    save: async (key: string, attemptId: string) => void kept.set(key, attemptId),
    clear: async (key: string) => void kept.delete(key),
  };
  const execution = {
    ...binding,
    requesterId: "me",
    workspaceId: "workspace",
    workerId: "w",
    state: "RUNNING",
  };
  const client = { getExecutionV1: vi.fn(async () => execution) };
  const target = async () => ({ tenantId: "tenant", actorId: "me", bearer: "token" });
  const start = () => {
    const { startRun, loadTest, ...runs } = setUp();
    const started = vi.fn(startRun);
    const context = { client, target, runJournal } as never;
    const service = mentionRuns(context, { ...runs, startRun: started, loadTest } as never);
    const source = { sessionId: "s1", sourceSequence: 2 };
    const run = () => service.executeMention("workspace", writer, { ...task, source });
    return { run, started, loadTest };
  };
  const crashed = start();
  crashed.loadTest.mockReturnValue(new Promise(() => {}));
  void crashed.run();
  await vi.waitFor(() => expect(crashed.loadTest).toHaveBeenCalled());

  const restarted = start();
  expect(await restarted.run()).toMatchObject({ attemptId: "a1", output: "It is 4." });
  expect(restarted.started).not.toHaveBeenCalled();
  await restarted.run();
  expect(restarted.started).toHaveBeenCalledTimes(1);
  expect(kept.size).toBe(0);
});
