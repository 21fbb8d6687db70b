/** How long edits of a graph with 500 nodes and 800 edges keep the control plane, and the host, from other work. */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { parseOrchestrationDefinition } from "@corvane/client-sdk/orchestrations/records.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { median, report } from "./report.ts";

/** More than half of them after the code has warmed up. */
const ROUNDS = 40;
const NODES = 500;
const EDGES = 800;

const plane = await startControlPlane({});
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
const { accessToken } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const scope = await client.createWorkspaceV1(names, accessToken);
const workspace = { tenantId: scope.tenantId, workspaceId: scope.id };
const api = workspaceApi(client, { ...workspace, bearer: accessToken });

/**
 * Node 0 is the start and the rest are model steps with a long prompt, so the graph has the weight
 * of real text. They lie in rows of 20: node 45 is at x 1500, y 360.
 */
const nodes = Array.from({ length: NODES }, (_, index) => ({
  id: crypto.randomUUID(),
  componentKey: index === 0 ? "native.start" : "native.llm",
  position: { x: (index % 20) * 300, y: Math.floor(index / 20) * 180 },
  config: {
    ...newNodeConfiguration(index === 0 ? "native.start" : "native.llm"),
    ...(index > 0 && { modelId: "model", system_prompt: "Answer briefly. ".repeat(60) }),
  },
  frozen: false,
  minimized: false,
}));
const edges = Array.from({ length: EDGES }, (_, index) => {
  // Targets run through 1 to 499 and begin again, so the start node never gets an incoming edge.
  // The first 499 edges form a chain from node to node.
  const target = (index % (NODES - 1)) + 1;
  // Each further pass reaches 7 nodes farther back. Edge 510 has target 12 and source 12 - 1 - 7 =
  // 4. Sources stay below their targets, which keeps the graph free of cycles, and `Math.max`
  // holds those near the beginning at the start node.
  const source = Math.max(0, target - 1 - Math.floor(index / (NODES - 1)) * 7);
  return {
    id: crypto.randomUUID(),
    sourceNodeId: nodes[source]?.id ?? "",
    sourcePort: source === 0 ? "out" : "text",
    targetNodeId: nodes[target]?.id ?? "",
    targetPort: "in",
  };
});

const { id } = (await api.createOrchestrationV1({ name: "Large", description: "" })) as { id: string };
/**
 * Has to match the version of the new orchestration, as the first batch sends it as the expected
 * one.
 */
let version = 1;

/**
 * Each batch names the version that the one before returned, so calls have to be awaited in turn;
 * two at once would send the same expected version. The random command id keeps repeated rounds
 * from looking like one command sent twice.
 */
const send = async (commands: Parameters<typeof api.applyOrchestrationGraphMutationBatch>[1]["commands"]) => {
  const batch = { expectedVersion: version, commandId: crypto.randomUUID(), commands, atomicHistory: false };
  ({ version } = await api.applyOrchestrationGraphMutationBatch(id, batch));
};
await send([{ type: "REPLACE_GRAPH", nodes, edges, viewport: { x: 0, y: 0, zoom: 1 } }]);

/**
 * Awaiting the result lets the same function time requests and the synchronous check of a
 * definition. Warm-up rounds aren't dropped; the median of 40 leaves them out as long as they are
 * fewer than half.
 */
async function time(run: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  return median(times);
}

/**
 * A random x gives the node a new place in each round, so that an edit doesn't repeat the position
 * already stored. The index wraps at the number of nodes.
 */
const move = (index: number) =>
  ({
    type: "MOVE_NODES",
    positions: { [nodes[index % NODES]?.id ?? ""]: { x: Math.random() * 1000, y: index } },
  }) as const;

report("one edit in a batch", await time(() => send([move(1)])), "ms", 50);
// The batch is built inside the timed function, so its 100 moves, one for each of nodes 0 to 99,
// have new positions each round and still make a single request.
report(
  "100 single edits in a batch",
  await time(() => send(Array.from({ length: 100 }, (_, index) => move(index)))),
  "ms",
  150,
);
report("validating the graph", await time(() => api.validateOrchestrationGraphV1(id)), "ms", 100);
report("opening the editor", await time(() => api.loadOrchestrationDetail(id)), "ms", 50);
/**
 * Fetched once and outside the timing, so what follows measures the parsing alone, without the
 * request.
 */
const answer = await api.getOrchestrationV1(id);
report(
  "the host's check of a definition",
  await time(() => parseOrchestrationDefinition(answer, workspace)),
  "ms",
  50,
);
await plane.close();
