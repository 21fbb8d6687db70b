import type { OrchestrationNodeRun } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { expect, test } from "vitest";
import { screen, show } from "../../../../../src/renderer/testing/page.tsx";
import { LiteralTextsContext } from "../../../components/text/textKinds.ts";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../../context.ts";
import { NodeOutput } from "./NodeResult.tsx";

const step: OrchestrationNodeRun = {
  nodeId: "check",
  componentKey: "native.output",
  attempt: 5,
  status: "COMPLETED",
  inputs: {},
  outputs: { out: "Fisher: can be signed" },
  startedAt: "2026-01-01T00:00:00.000Z",
};

test("what a step gave in one turn of a loop doesn't pass for all turns", async () => {
  const node = {
    ...step,
    loop: { nodeId: "each", iteration: 4 },
    rounds: { COMPLETED: 4, FAILED: 1 },
  };
  await show(
    <OrchestrationsScreenContext value={{} as OrchestrationsScreen}>
      <NodeOutput runId="run" node={node} />
    </OrchestrationsScreenContext>,
  );
  await screen.findByText("Fisher: can be signed");
  expect(screen.getByText(/^Only turn 5 .* Done 4 · Failed 1$/)).toBeTruthy();
});

const [table, note] = ["\tMay\tJune\nLee\t\t*5*", "*new* _x_"];

test.each([
  ["native.user-input", { out: "", fields: { Sales: table } }],
  ["native.orchestration", { out: { text: table, files: [], body: "" } }],
  ["native.join", { out: [note, table] }],
  ["native.output", { out: `Sales:\n${table}\n\n${note}` }],
])("what people have typed keeps its signs and cells in the panel of %s", async (componentKey, outputs) => {
  await show(
    <OrchestrationsScreenContext value={{} as OrchestrationsScreen}>
      <LiteralTextsContext value={[table, note]}>
        <NodeOutput runId="run" node={{ ...step, componentKey, outputs }} />
      </LiteralTextsContext>
    </OrchestrationsScreenContext>,
  );
  const cell = await screen.findByText("*5*");
  expect(cell.parentElement?.textContent.replace(/\s/g, "")).toMatch(/Lee\*5\*$/);
});
