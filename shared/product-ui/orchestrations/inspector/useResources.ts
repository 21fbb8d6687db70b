/*
 * Loads the resources an orchestration's page works with, keeps them in the query cache and
 * derives the names by id from them. Panels load through the same function and write their result
 * to the same cache entry, so the canvas learns new names without a request of its own.
 */
import type { OrchestrationDetailData } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { createWorkbenchInitializationResource } from "@corvane/client-sdk/workbench/initializationResource.ts";
import { useCallback, useMemo, useState } from "react";
import { useInvalidate } from "../../data/invalidation.ts";
import { useCacheWrite, useQuery } from "../../data/useQuery.ts";
import { useLocale } from "../../i18n/useTranslate.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { resourceNames, useInspectorCatalogue } from "./useInspectorCatalogue.tsx";

/** Of the whole workspace: chosen from in panels, and named on the canvas. */
export function useResources(orchestrationId: string, catalogueScope: string) {
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  const invalidate = useInvalidate();
  // Created once per mounted component; a new one on each render would have no running request to
  // share.
  const [shared] = useState(() => createWorkbenchInitializationResource<OrchestrationDetailData>());
  // Fields that open together share a request.
  const load = useCallback(
    () => shared.load(() => api.loadProductDetail(orchestrationId, locale), true),
    [shared, api, orchestrationId, locale],
  );
  // loadResources writes under this very key. If the two differed, names would stay as they were
  // after a panel's load.
  const { data } = useQuery({ key: [ORCHESTRATIONS, "resources", orchestrationId, locale], load });
  const write = useCacheWrite();
  const names = useMemo(() => resourceNames(data), [data]);
  const loadResources = useCallback(async () => {
    const latest = await load();
    // The canvas names what is chosen.
    write([ORCHESTRATIONS, "resources", orchestrationId, locale], latest);
    return latest;
  }, [load, write, orchestrationId, locale]);
  // The key stops before the language, unlike the one that is read and written above.
  const reloadResources = useCallback(
    () => invalidate([ORCHESTRATIONS, "resources", orchestrationId]),
    [invalidate, orchestrationId],
  );
  // Both callbacks are memoized because the catalogue is rebuilt whenever either changes.
  const inspector = useInspectorCatalogue(catalogueScope, loadResources, reloadResources);
  return { data, names, inspector };
}
