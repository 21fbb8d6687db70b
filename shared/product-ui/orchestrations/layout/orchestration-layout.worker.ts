/** The thread that lays graphs out, one for each layout: whoever no longer wants the result ends it. */
import { layoutOrchestrationGraph } from "./layoutGraph.ts";
import type { OrchestrationLayoutRequest } from "./records.ts";

addEventListener("message", ({ data }: MessageEvent<OrchestrationLayoutRequest>) => {
  postMessage(layoutOrchestrationGraph(data));
});
