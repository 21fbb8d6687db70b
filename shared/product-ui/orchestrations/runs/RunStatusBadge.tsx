import type { OrchestrationRunStatus } from "@corvane/client-sdk/orchestrations/records.ts";
import { Badge } from "../../components/feedback/Badge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { runStatusText, runStatusTone } from "./texts.ts";

export function RunStatusBadge({ status }: { readonly status: OrchestrationRunStatus }) {
  const t = useTranslate();
  const tone = runStatusTone(status);
  return (
    <Badge dot tone={tone === "running" ? "accent" : status === "CANCELLED" ? "neutral" : tone}>
      {runStatusText(status, t)}
    </Badge>
  );
}
