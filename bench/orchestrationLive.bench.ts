/** From a step of a run to its mark on the canvas, against a bare live event and one request. */
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { build } from "rolldown";
import { graphOf, nodeId } from "../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";

const STEPS = 30;

await using app = await startSignedInApplication();
const { id: workspaceId } = app.workspace;
/**
 * Two more than the steps measured: `step0` starts the run before the measurement, and `step31` is
 * left over, so with one node a step the run isn't finished by the last one.
 */
const names = Array.from({ length: STEPS + 2 }, (_, index) => `step${index}`);
/**
 * Draws a single chain. `slice(1)` shifts the names by one, so index 0 joins `step0` to `step1`.
 * With no branches, there is one next node at each step.
 */
const graph = graphOf(
  Object.fromEntries(names.map((name, index) => [name, [index === 0 ? "start" : "mock-data"]])),
  names.slice(1).map((name, index) => [names[index] ?? "", name]),
);
const { id } = await app.invoke<OrchestrationDefinition>("orchestrations.create", workspaceId, "Chain", "");
await app.invoke("orchestrations.apply", workspaceId, id, { type: "REPLACE_GRAPH", ...graph });
/**
 * The breakpoint holds the run before `step1`, so nothing advances until the loop below asks for
 * it.
 */
const policy = {
  enabled: true,
  breakBeforeNodeIds: [nodeId("step1")],
  conditionalBreakpoints: [],
  mockOutputs: {},
  variableOverrides: {},
  allowSideEffects: true,
};
const run = await app.invoke<{ id: string }>(
  "orchestrations.startDebugRun",
  workspaceId,
  id,
  2,
  {},
  policy,
  crypto.randomUUID(),
);
await app.open(`/orchestrations/${id}?runId=${run.id}`);
// The mark of the start node shows that the canvas has drawn the run, so the later counts begin
// from a settled state.
await app.page.locator('.node-run[data-tone="done"]').first().waitFor({ state: "attached" });

const input = new URL("../src/renderer/realtime/invalidation.ts", import.meta.url).pathname;
/**
 * The page can't import the source file, so it is bundled to a plain script that puts its exports
 * in a global named `live`.
 */
const { output } = await build({ input, write: false, output: { format: "iife", name: "live" } });
/**
 * Both promises are set up before the step is sent, or a quick event could be missed. The observer
 * sees any change of the page but resolves only when the number of finished marks differs from
 * `before`. Its timing and the event's share one start. The pause of 50 ms lets the canvas finish
 * its own loading before the bare request is timed by itself.
 */
const timings = await app.page.evaluate<{ canvas: number; event: number; request: number }[]>(`(async () => {
  ${output[0].code}
  let onEvent = () => {};
  live.onScopeEvents("${workspaceId}", { type: "orchestration_run", id: "${run.id}" }, () => (onEvent(), false))(() => {});
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const marks = () => document.querySelectorAll('.node-run[data-tone="done"]').length;
  const { orchestrations } = corvaneDesktop;
  const timings = [];
  for (let index = 0; index < ${STEPS}; index += 1) {
    const before = marks();
    const start = performance.now();
    const event = new Promise((resolve) => (onEvent = () => resolve(performance.now() - start)));
    const canvas = new Promise((resolve) => {
      const observer = new MutationObserver(() => {
        if (marks() === before) return;
        observer.disconnect();
        resolve(performance.now() - start);
      });
      observer.observe(document.body, { subtree: true, childList: true, attributes: true });
    });
    await orchestrations.controlDebugRun("${workspaceId}", "${id}", "${run.id}", "step", "", "en-US");
    const timing = { event: await event, canvas: await canvas };
    await new Promise((resolve) => setTimeout(resolve, 50));
    const asked = performance.now();
    await orchestrations.loadProductRunDebugUpdate("${workspaceId}", "${run.id}", "en-US");
    timings.push({ ...timing, request: performance.now() - asked });
  }
  return timings;
})()`);
/**
 * Added up step by step before the median is taken: an event after 12 ms and a request of 8 ms
 * make 20, and the canvas may then take 40.
 */
const bare = median(timings.map(({ event, request }) => event + request));
report("from a run's step to the canvas", median(timings.map(({ canvas }) => canvas)), "ms", 2 * bare);
