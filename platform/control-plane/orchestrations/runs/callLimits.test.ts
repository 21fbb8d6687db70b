/*
 * Drives the retry loop with steps that fail once: through a jump of the clock in the first test,
 * through a model out of reach in the second. Each fakes just the timers that it has to move, so
 * the pause between attempts takes real time.
 */
import { DEFAULT_ORCHESTRATION_POLICY } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { ProviderFailure, UNREACHABLE } from "../../models/upstream/http.ts";
import { callWithinLimits } from "./callLimits.ts";
import { NodeFailure, type NodeContext } from "./component.ts";

test("a step that the computer has slept through is repeated, unless it may have acted", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const outcomeOf = (acts: boolean) => {
    let attempts = 0;
    const run = async () => {
      if ((attempts += 1) > 1) return { outputs: {}, omissions: [] };
      // The clock leaps ten hours within one attempt, which has to count as a sleep and allow
      // further attempts.
      vi.setSystemTime(Date.now() + 10 * 3_600_000);
      throw new NodeFailure("ORCHESTRATION_ADDRESS_UNREACHABLE");
    };
    // With `acts` true, the number of retries stays 0, so the first failure is thrown on.
    const component = { kind: "call", run, acts: () => acts } as const;
    const { signal } = new AbortController();
    const context = { config: {} } as unknown as NodeContext;
    return callWithinLimits(context, component, signal, DEFAULT_ORCHESTRATION_POLICY, () => {});
  };
  expect(await outcomeOf(false)).toMatchObject({ outputs: {} });
  await expect(outcomeOf(true)).rejects.toThrow("ORCHESTRATION_ADDRESS_UNREACHABLE");
});

test("a step whose model is back is at work again", async () => {
  // The pause before the second attempt is real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const [noted, second, answer] = [vi.fn(), Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let attempts = 0;
  const run = async () => {
    attempts += 1;
    if (attempts === 1) throw new ProviderFailure(UNREACHABLE);
    second.resolve();
    await answer.promise;
    return { outputs: { text: "Calm" }, omissions: [] };
  };
  // With the time and the downtime both 0, the wait for the model can't run out.
  const plane = { now: () => 0, service: () => () => 0 };
  const context = { plane, config: {} } as unknown as NodeContext;
  const { signal } = new AbortController();
  const ended = callWithinLimits(context, { kind: "call", run }, signal, DEFAULT_ORCHESTRATION_POLICY, noted);
  // The timer that reports work again is set before the second attempt runs, so it exists from
  // here on.
  await second.promise;
  expect(noted.mock.calls).toEqual([[true]]);
  // 60 seconds exceed the 20 after which an unanswered attempt counts as work.
  vi.advanceTimersByTime(60_000);
  expect(noted.mock.calls).toEqual([[true], [false]]);
  answer.resolve();
  expect(await ended).toMatchObject({ outputs: { text: "Calm" } });
});
