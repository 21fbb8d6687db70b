import { readOrchestrationRunDebugSnapshot } from "@corvane/client-sdk/orchestrations/runReadCache.ts";
import { useEffect, useState } from "react";
import { useLocale } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { RunMonitor, type RunMonitorPorts } from "./monitor.ts";

/** Follows one run at a time. A hidden page keeps what it shows of it. */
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
  useEffect(() => monitor.watch(), [monitor]);
  return monitor;
}
