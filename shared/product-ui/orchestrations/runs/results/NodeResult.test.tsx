import type { OrchestrationNodeRun } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { expect, test } from "vitest";
import { screen, show } from "../../../../../src/renderer/testing/page.tsx";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../../context.ts";
import { NodeOutput } from "./NodeResult.tsx";

test("what a step gave in one turn of a loop doesn't pass for all turns", async () => {
  const node: OrchestrationNodeRun = {
    nodeId: "check",
    componentKey: "native.output",
    attempt: 5,
    status: "COMPLETED",
    inputs: {},
    outputs: { out: "Fisher: can be signed" },
    loop: { nodeId: "each", iteration: 4 },
    rounds: { COMPLETED: 4, FAILED: 1 },
    startedAt: "2026-01-01T00:00:00.000Z",
  };
  await show(
    <OrchestrationsScreenContext value={{} as OrchestrationsScreen}>
      <NodeOutput runId="run" node={node} />
    </OrchestrationsScreenContext>,
  );
  await screen.findByText("Fisher: can be signed");
  expect(screen.getByText(/^Only turn 5 .* Done 4 · Failed 1$/)).toBeTruthy();
});
