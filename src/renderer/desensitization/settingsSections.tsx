/*
 * Supplies the two settings pages for redaction with data from the port in context. The member's
 * page keeps one status query, invalidated by the port's change event, and adds a second, polled
 * query while an installation runs, so that progress moves between events. The admin page passes
 * on the port's API and the configuration without state of its own.
 */
import { runningInstallation } from "@corvane/client-sdk/desensitization/status.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import {
  DesensitizationPortContext,
  useRedactionConfiguration,
} from "@corvane/product-ui/desensitization/port.ts";
import { ProductDesensitizationAdmin } from "@corvane/product-ui/desensitization/settings/ProductDesensitizationAdmin.tsx";
import { ProductDesensitizationSettings } from "@corvane/product-ui/desensitization/settings/ProductDesensitizationSettings.tsx";
import { use } from "react";
import { required } from "../data/pageContext.ts";

const PROGRESS_MS = 1000;

const usePort = () => required(use(DesensitizationPortContext), "PAGE_REDACTION_MISSING");

export function DesensitizationSection() {
  const { api, onStatusChanged } = usePort();
  const status = useQuery({
    key: ["desensitization", "status"],
    load: () => api.status(),
    invalidateOn: [onStatusChanged],
  });
  // The host announces only the beginning and the end of an installation.
  const isRunning = status.data !== undefined && runningInstallation(status.data) !== undefined;
  const progress = useQuery({
    key: ["desensitization", "progress"],
    load: () => api.localStatus(),
    enabled: isRunning,
    pollMs: isRunning && PROGRESS_MS,
  });
  // Polled progress counts only while the status query reports a running installation. Until the
  // first poll answers, and again once the run ends, the status itself is shown.
  const data = isRunning ? (progress.data ?? status.data) : status.data;
  return <ProductDesensitizationSettings api={api} status={{ ...status, data }} />;
}

export function DesensitizationAdminSection() {
  return <ProductDesensitizationAdmin api={usePort().api} configuration={useRedactionConfiguration()} />;
}
