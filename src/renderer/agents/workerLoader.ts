import type { AgentsData } from "@corvane/client-sdk/agents/pageData.ts";
import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import type { WorkerData } from "@corvane/product-ui/agents/context.ts";
import type { InvalidationSource } from "@corvane/product-ui/data/invalidation.ts";

/** Loads a worker's page. A reload that only its activity has asked for keeps the models it has. */
export function createWorkerLoader(
  kind: WorkerKind,
  read: (executionRefresh: boolean) => Promise<AgentsData>,
) {
  let previous: AgentsData | undefined;
  let wanted: "activity" | "full" | undefined;

  async function refresh({ currentRole, modelProviders }: AgentsData) {
    const data = await read(true);
    return data.currentRole === currentRole ? { ...data, modelProviders } : read(false);
  }

  return {
    async load(): Promise<WorkerData> {
      const kept = wanted === "activity" ? previous : undefined;
      wanted = undefined;
      const data = await (kept ? refresh(kept) : read(false));
      const { selectedAgent } = data;
      if (selectedAgent?.workerKind !== kind) throw new Error("ORGANIZATION_RESOURCE_UNAVAILABLE");
      previous = data;
      return { ...data, selectedAgent };
    },

    /** Marks what a source's events ask for. A full load wins over any number of others. */
    asking:
      (extent: "activity" | "full", source: InvalidationSource): InvalidationSource =>
      (invalidate) =>
        source(() => {
          if (wanted !== "full") wanted = extent;
          invalidate();
        }),
  };
}
