/*
 * Maps an orchestration's status to a coloured badge with a translated label.
 */
import type { OrchestrationSummary } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { Badge, type BadgeTone } from "../../components/feedback/Badge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/**
 * Keyed by the status type, so a new status fails to compile until it has a tone.
 */
const TONES: Readonly<Record<OrchestrationSummary["status"], BadgeTone>> = {
  DRAFT: "neutral",
  PUBLISHED: "success",
  DISABLED: "warning",
};

export function StatusBadge({
  summary: { status, activeVersion },
}: {
  readonly summary: OrchestrationSummary;
}) {
  // A published orchestration with active version 3 gets the label with that number; without an
  // active version it falls back to the plain status label.
  const t = useTranslate();
  return (
    <Badge dot tone={TONES[status]}>
      {status === "PUBLISHED" && activeVersion
        ? t("orchestration.status.version", { version: activeVersion.number })
        : t(`orchestration.status.${status}`)}
    </Badge>
  );
}
