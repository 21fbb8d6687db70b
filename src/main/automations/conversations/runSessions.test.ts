import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, test } from "vitest";
import { INTERRUPTED, TURN_START } from "../../workbench/records/history.ts";
import { endOf, workedMs } from "./runSessions.ts";

const turn = (messageId: string) => [
  { kind: "status", message: TURN_START.resident },
  { kind: "user-message", messageId },
];
const step = { kind: "tool", toolCall: { name: "write_file" } };
const done = { kind: "status", message: "CLI 已完成" };
const cutOff = { kind: "error", message: INTERRUPTED.message };

test.each([
  ["goes on", "running", [step], undefined],
  ["is done", "completed", [step, done], { omissions: [], mayRetry: false }],
  [
    "was stopped by its user",
    "cancelled",
    [done, { kind: "user-stopped" }],
    { code: "AUTOMATION_RUN_CANCELLED" },
  ],
  [
    "made way",
    "cancelled",
    [{ kind: "status", message: "AUTOMATION_RUN_REPLACED" }],
    { code: "AUTOMATION_RUN_CANCELLED" },
  ],
  [
    "took too long",
    "failed",
    [step, { kind: "error", message: "EXECUTION_TIMEOUT" }],
    { code: "EXECUTION_TIMEOUT" },
  ],
  ["lacked its model", "waiting_external", [done], { code: "CONVERSATION_NETWORK" }],
  [
    "couldn't be done",
    "completed",
    [{ kind: "agent-message", text: "No login.", isBlocked: true }, done],
    { code: "TASK_BLOCKED", message: "No login." },
  ],
  ["was cut off", "failed", [cutOff], { code: "CONVERSATION_INTERRUPTED" }],
  [
    "was cut off, and its user goes on",
    "completed",
    [cutOff, ...turn("own"), done],
    { code: "AUTOMATION_RUN_CANCELLED" },
  ],
  [
    "was cut off before the next run",
    "completed",
    [cutOff, ...turn("automation-run:2"), done],
    { code: "CONVERSATION_INTERRUPTED" },
  ],
] as const)("a run's conversation tells that it %s", (_how, state, entries, end) => {
  const history = [...turn("automation-run:1"), ...entries];
  const session = { state, history } as unknown as StoredWorkbenchSession;
  const expected = end && ("code" in end ? { failure: end } : end);
  const told = endOf(session, { id: "1", attempt: 1 });
  if (expected) expect(told).toMatchObject(expected);
  else expect(told).toBeUndefined();
});

test("while the application is closed or the computer sleeps, a run's time limit stands still", () => {
  const at = (minutes: number, entries: readonly object[]) =>
    entries.map((entry) => ({ ...entry, at: minutes * 60_000 }));
  const [first, next] = [turn("automation-run:1"), turn("automation-run:1:1")];
  const history = [
    ...at(0, first),
    ...at(5, [step]),
    ...at(60, [cutOff]),
    ...at(61, next),
    ...at(63, [step]),
    ...at(663, [step]),
    ...at(670, [cutOff]),
  ];
  const session = { state: "failed", history } as unknown as StoredWorkbenchSession;
  expect(workedMs(session, { id: "1", attempt: 1 })).toBe(17 * 60_000);
});
