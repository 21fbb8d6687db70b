import { DEFAULT_ORCHESTRATION_POLICY } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { ProviderFailure, UNREACHABLE } from "../../models/upstream/http.ts";
import { callWithinLimits } from "./callLimits.ts";
import type { NodeContext } from "./component.ts";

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
  const context = { plane: { now: () => 0 }, config: {} } as unknown as NodeContext;
  const { signal } = new AbortController();
  const ended = callWithinLimits(context, { kind: "call", run }, signal, DEFAULT_ORCHESTRATION_POLICY, noted);
  await second.promise;
  expect(noted.mock.calls).toEqual([[true]]);
  vi.advanceTimersByTime(60_000);
  expect(noted.mock.calls).toEqual([[true], [false]]);
  answer.resolve();
  expect(await ended).toMatchObject({ outputs: { text: "Calm" } });
});
