import { readOrchestrationRunDebugSnapshot } from "@corvane/client-sdk/orchestrations/runReadCache.ts";
import { useState } from "react";
import { useLocale } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { RunMonitor, type RunMonitorPorts } from "./monitor.ts";

/** Follows one run at a time, for as long as the component is there. */
export function useRunMonitor(configure: RunMonitorPorts["configure"]): RunMonitor {
  const locale = useLocale();
  const { api, workspaceId, subscribeRuns } = useOrchestrationsScreen();
  const [monitor] = useState(
    () =>
      new RunMonitor({
        load: (runId, isFirst) =>
          readOrchestrationRunDebugSnapshot(
            `${workspaceId}:${runId}`,
            runId,
            (knownRevision) => api.loadProductRunDebugUpdate(runId, locale, knownRevision),
            // A later read answers a change, which one that is under way may have missed.
            { sharePending: isFirst },
          ),
        subscribe: subscribeRuns,
        loadEvents: (runId, afterSequence) =>
          api.loadRunEvents(runId, afterSequence, undefined, undefined, locale),
        configure,
      }),
  );
  return monitor;
}
