import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type {
  DebugRunPolicy,
  OrchestrationRunDebugView,
} from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { subscribeToEvents } from "../../../events/eventLog.ts";
import type { ControlPlane } from "../../../module.ts";

type Step = readonly [component: string, config?: ValueRecord, loop?: string];
/** "a", or "a.error" for another port than the first. */
type Link = readonly [from: string, to: string];

const ids = new Map<string, string>();
/** The node that a test calls by this name. */
export function nodeId(name: string): string {
  const id = ids.get(name) ?? crypto.randomUUID();
  ids.set(name, id);
  return id;
}

const ports: Readonly<Record<string, string>> = { llm: "text", join: "data" };

export function graphOf(steps: Readonly<Record<string, Step>>, links: readonly Link[]) {
  const nodes = Object.entries(steps).map(([name, [component, config = {}, loop]]) => ({
    id: nodeId(name),
    componentKey: `native.${component}`,
    position: { x: 0, y: 0 },
    config: { ...newNodeConfiguration(`native.${component}`), ...config },
    ...(loop && { groupId: nodeId(loop) }),
    frozen: false,
    minimized: false,
  }));
  const edges = links.map(([from, to]) => {
    const [name = "", port] = from.split(".");
    return {
      id: crypto.randomUUID(),
      sourceNodeId: nodeId(name),
      sourcePort: port ?? ports[steps[name]?.[0] ?? ""] ?? "out",
      targetNodeId: nodeId(to),
      targetPort: "in",
    };
  });
  return { nodes, edges, viewport: { x: 0, y: 0, zoom: 1 } };
}

interface Scope {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly accessToken: string;
}

/** Draws, starts and follows orchestrations as a desktop does. */
export function createFlows(client: ControlPlaneClient, scope: Scope) {
  const { tenantId, workspaceId, accessToken } = scope;
  const own = [tenantId, workspaceId] as const;

  async function draw(graph: ReturnType<typeof graphOf>): Promise<string> {
    const created = await client.createOrchestrationV1(
      ...own,
      { name: "Flow", description: "" },
      accessToken,
    );
    const { id } = created as { id: string };
    const command = { type: "REPLACE_GRAPH", ...graph } as const;
    const batch = {
      expectedVersion: 1,
      commandId: crypto.randomUUID(),
      commands: [command],
      atomicHistory: true,
    };
    await client.applyOrchestrationGraphMutationBatch(...own, id, batch, accessToken);
    return id;
  }

  return {
    own,
    draw,
    start: (id: string, values: ValueRecord = {}, requestId: string = crypto.randomUUID()) =>
      client.startOrchestrationRunV1(...own, id, { inputs: { values }, requestId }, accessToken),
    debug: (id: string, policy: Partial<DebugRunPolicy>, values: ValueRecord = {}) =>
      client.startOrchestrationDebugRunV1(
        ...own,
        id,
        {
          inputs: { values },
          requestId: crypto.randomUUID(),
          expectedDefinitionVersion: 2,
          debugPolicy: {
            enabled: true,
            breakBeforeNodeIds: [],
            conditionalBreakpoints: [],
            mockOutputs: {},
            variableOverrides: {},
            allowSideEffects: true,
            ...policy,
          },
        },
        accessToken,
      ),
    view: async (runId: string): Promise<OrchestrationRunDebugView> => {
      const update = await client.loadOrchestrationRunDebugUpdate(...own, runId, {}, accessToken);
      if (update.kind !== "SNAPSHOT") throw new Error("No snapshot.");
      return update.debug;
    },
  };
}

export const outputsOf = ({ nodes }: OrchestrationRunDebugView, name: string) =>
  nodes.find((node) => node.nodeId === nodeId(name))?.outputs;

/** Looks now and after each event of the run, until there is something to see. */
function watch<Seen>(plane: ControlPlane, runId: string, look: () => Seen | undefined): Promise<Seen> {
  return new Promise((resolve) => {
    const check = () => {
      const seen = look();
      if (seen === undefined) return;
      unsubscribe();
      resolve(seen);
    };
    const unsubscribe = subscribeToEvents(plane, ({ envelope }) => envelope.aggregateId === runId && check());
    check();
  });
}

/** Resolves with the run's status once that is final or one of those given. */
export const settled = (
  plane: ControlPlane,
  runId: string,
  ...statuses: readonly string[]
): Promise<string> =>
  watch(plane, runId, () => {
    const status = String(
      plane.sql.get`SELECT status FROM orchestration_runs WHERE id = ${runId}`?.["status"],
    );
    return isFinishedRunStatus(status) || statuses.includes(status) ? status : undefined;
  });

/** Resolves once the node has the status. */
export const reached = (plane: ControlPlane, runId: string, name: string, status: string): Promise<unknown> =>
  watch(
    plane,
    runId,
    () => plane.sql.get`SELECT 1 FROM orchestration_node_runs
      WHERE run_id = ${runId} AND node_id = ${nodeId(name)} AND record ->> 'status' = ${status}`,
  );
