/*
 * Loads the call contracts of the orchestrations that the given nodes call and returns their
 * inputs by orchestration id. The result is undefined until there is data.
 */
import {
  calledOrchestrations,
  type CalledInputs,
} from "@corvane/client-sdk/orchestrations/graphValidation.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { useMemo } from "react";
import { useQuery } from "../../../data/useQuery.ts";
import { useLocale } from "../../../i18n/useTranslate.ts";
import { ORCHESTRATIONS } from "../../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../../context.ts";

/** What the orchestrations that these steps call ask of them. Those that can't be read are left out. */
export function useCalledInputs(nodes: readonly OrchestrationNode[]): CalledInputs | undefined {
  const locale = useLocale();
  const { api, onChanges } = useOrchestrationsScreen();
  // Sorted so that reordering the nodes keeps the same query key and causes no new load.
  const ids = [...calledOrchestrations(nodes)].toSorted();
  const { data } = useQuery({
    key: [ORCHESTRATIONS, "called", ids],
    load: async () => {
      // One failed contract must not reject the whole load, so failures are settled here and
      // skipped below.
      const contracts = await Promise.allSettled(ids.map((id) => api.loadCallContract(id, locale)));
      return contracts.flatMap((each) =>
        each.status === "fulfilled" ? [[each.value.orchestrationId, each.value.inputs] as const] : [],
      );
    },
    enabled: ids.length > 0,
    invalidateOn: [onChanges(["orchestration_definition"])],
  });
  // The map keeps its identity between renders while the data is the same, so it can serve as a
  // dependency.
  return useMemo(() => data && new Map(data), [data]);
}
