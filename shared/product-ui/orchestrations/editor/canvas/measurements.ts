import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { layoutDigest, type EditorLayoutOptions } from "../../layout/layoutRequest.ts";

type LayoutGraph = Pick<OrchestrationDefinition, "nodes" | "edges">;

export interface EditorLayoutRequest {
  readonly definition: LayoutGraph;
  readonly options: EditorLayoutOptions;
}

const MISSING = "ORCHESTRATION_LAYOUT_MEASUREMENT_REQUIRED";

const digestOf = ({ nodes, edges }: LayoutGraph) => JSON.stringify([nodes, edges]);

/**
 * The request as soon as two frames in a row give the same one, with every node measured in the direction in which it
 * will stand. Fails when the graph changes meanwhile.
 */
export async function waitForStableLayoutMeasurements(
  buildRequest: () => EditorLayoutRequest,
  readGraph: () => LayoutGraph,
  nextFrame: () => Promise<void>,
  signal: AbortSignal,
): Promise<EditorLayoutRequest> {
  const baseline = digestOf(readGraph());
  let former: string | undefined;
  for (;;) {
    await nextFrame();
    if (signal.aborted) throw new Error(MISSING);
    if (digestOf(readGraph()) !== baseline) throw new Error("ORCHESTRATION_LAYOUT_STALE");
    let request: EditorLayoutRequest;
    try {
      request = buildRequest();
    } catch (failure) {
      if (!(failure instanceof Error) || failure.message !== MISSING) throw failure;
      former = undefined;
      continue;
    }
    const { definition, options } = request;
    const isSettled = Object.values(options.measurements).every(
      ({ direction }) => direction === options.direction,
    );
    const digest = layoutDigest(definition, options);
    if (isSettled && digest === former) return structuredClone(request);
    former = isSettled ? digest : undefined;
  }
}
