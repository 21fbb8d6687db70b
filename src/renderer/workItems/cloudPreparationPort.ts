/*
 * Binds the workbench and one workspace into a port that takes just an item's id; preparing and
 * the heartbeat share one bridge call, told apart by its last argument.
 */
import type { CloudPreparationPort } from "@corvane/product-ui/workItems/cloudPreparation.ts";
import type { useBridge } from "../data/pageContext.ts";

export const cloudPreparationPort = (
  workbench: ReturnType<typeof useBridge>["workbench"],
  workspaceId: string,
): CloudPreparationPort => ({
  prepare: (id) => workbench.prepareTaskEnvironment(workspaceId, id, "prepare"),
  heartbeat: (id) => workbench.prepareTaskEnvironment(workspaceId, id, "heartbeat"),
  release: (id) => workbench.releaseTaskEnvironment(workspaceId, id),
});
