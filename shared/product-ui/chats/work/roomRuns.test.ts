/*
 * Checks, with fake timers and a stubbed `execute`, how `RoomRuns` spaces its reads while an agent
 * writes, and which entries `stepsOf` leaves out.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { MessageExecutionView } from "../../../../src/shared/groupChats/executions.ts";
import { RoomRuns, stepsOf } from "./roomRuns.ts";

test("what an agent of the room writes is read at once, but not with every word", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const run = { sourceMessageId: "m", actorId: "ann", revision: 1, state: "running", session: { id: "s" } };
  const execute = vi.fn(async () => ({ executions: [run] }));
  const runs = new RoomRuns({ viewerId: "ann", execute, onCompleted: () => {} });
  onTestFinished(runs.start());
  // Past the 200 ms pause after the first read but short of the 400 ms between regular ones, so
  // the next read must come from `noteWork`.
  await vi.advanceTimersByTimeAsync(300);

  runs.noteWork("another");
  await vi.advanceTimersByTimeAsync(1);
  expect(execute).toHaveBeenCalledOnce();
  // The first word is read at once. The second sets a timer for 200 ms after that read, and the
  // other eight find it set.
  for (let word = 0; word < 10; word += 1) {
    runs.noteWork("s");
    await vi.advanceTimersByTimeAsync(10);
    expect(execute).toHaveBeenCalledTimes(2);
  }
  await vi.advanceTimersByTimeAsync(200);
  expect(execute).toHaveBeenCalledTimes(3);
});

test("nobody reads among the steps that an agent has nothing to say, also while it writes that", () => {
  // "NO" could still grow into the marker; "Not yet." already differs in its second letter, by
  // case.
  const steps = ["NO", "Not yet.", "NO_ANSWER_NEEDED"].map((text, sequence) => ({
    kind: "agent-message" as const,
    sequence,
    at: 1,
    text,
    messagePhase: "candidate" as const,
  }));
  const view = { observerExecution: { entries: steps } } as unknown as MessageExecutionView;
  expect(stepsOf(view)).toEqual([steps[1]]);
});
