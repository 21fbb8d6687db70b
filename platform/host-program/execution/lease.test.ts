import type { StatusReport } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { expect, test, vi } from "vitest";
import type { Runner } from "../worker/runner.ts";
import { Lease } from "./lease.ts";

test("an answer of any length that comes at once is reported in messages that the control plane takes", async () => {
  const reports: StatusReport[] = [];
  const client = {
    keepExecutionLeaseAliveV2: () => new Promise(() => {}),
    reportExecutionStatusV2: vi.fn(async (...call: unknown[]) => void reports.push(call[5] as StatusReport)),
  };
  const runner = { client, identity: ["t", "r", "g", "c"] } as unknown as Runner;
  const lease = new Lease(runner, { attemptId: "a", leaseId: "l", fencingToken: 1 } as never);
  const answer = `${"x".repeat(99_999)}${"😀".repeat(300_000)}`;
  lease.append({ kind: "TEXT", content: answer });
  await lease.conclude({ type: "SUCCEEDED", response: "Done" });
  const contents = reports.flatMap(({ messages }) => messages.map(({ content }) => content));
  expect(contents.join("") === answer && contents.every((content) => content.isWellFormed())).toBe(true);
  expect(Math.max(...contents.map(({ length }) => length))).toBeLessThan(512_000);
});
