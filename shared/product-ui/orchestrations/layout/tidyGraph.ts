import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { createLayoutRequest, layoutCommands, type EditorLayoutOptions } from "./layoutRequest.ts";
import type {
  OrchestrationLayoutFailureCode,
  OrchestrationLayoutRequest,
  OrchestrationLayoutResult,
} from "./records.ts";

type RunLayout = (
  request: OrchestrationLayoutRequest,
  signal: AbortSignal,
) => Promise<OrchestrationLayoutResult>;

/** Its code has a sentence under "orchestration.layout". */
export class OrchestrationLayoutError extends Error {
  readonly code: OrchestrationLayoutFailureCode;
  /** The nodes in the way. */
  readonly nodeIds: readonly string[];

  constructor(code: OrchestrationLayoutFailureCode, nodeIds: readonly string[]) {
    super(`ORCHESTRATION_LAYOUT_${code}`);
    this.name = "OrchestrationLayoutError";
    this.code = code;
    this.nodeIds = nodeIds;
  }
}

/** The page stays usable meanwhile, and a layout that nobody wants any more ends at once. */
export const layoutInWorker: RunLayout = (request, signal) => {
  const { promise, resolve, reject } = Promise.withResolvers<OrchestrationLayoutResult>();
  signal.throwIfAborted();
  const worker = new Worker(new URL("./orchestration-layout.worker.ts", import.meta.url), { type: "module" });
  const onAbort = () => reject(signal.reason as Error);
  signal.addEventListener("abort", onAbort);
  worker.addEventListener("message", ({ data }: MessageEvent<OrchestrationLayoutResult>) => resolve(data));
  worker.addEventListener("error", ({ message }) =>
    reject(new Error(message || "ORCHESTRATION_LAYOUT_FAILED")),
  );
  worker.postMessage(request);
  return promise.finally(() => {
    signal.removeEventListener("abort", onAbort);
    worker.terminate();
  });
};

/**
 * The edits that tidy a graph, for the editor to make as one step; none when all is in place. Drop them when the
 * graph has changed meanwhile. Fails with an `OrchestrationLayoutError`, or with
 * "ORCHESTRATION_LAYOUT_MEASUREMENT_REQUIRED" while a node hasn't been measured.
 */
export async function tidyGraph(
  graph: Pick<OrchestrationDefinition, "nodes" | "edges">,
  options: EditorLayoutOptions,
  signal: AbortSignal,
  runLayout: RunLayout = layoutInWorker,
): Promise<OrchestrationGraphCommand[]> {
  const result = await runLayout(createLayoutRequest(graph, options), signal);
  if (!result.ok) throw new OrchestrationLayoutError(result.code, result.nodeIds);
  return layoutCommands(graph, result, options.direction);
}
