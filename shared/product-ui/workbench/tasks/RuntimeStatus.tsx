/*
 * Shows in one line whether the command-line tool was detected, with a retry button when it was
 * not. `RuntimeStatus` runs the detection as a query and `cliStatusText` turns its outcome into a
 * message.
 */
import type { Translate } from "@corvane/localization";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useScreen } from "../state/screen.ts";
import type { WorkbenchDetection } from "../types.ts";

/**
 * Handles "ready" first, as the remaining kinds carry a reason and versions instead. Kinds without
 * a branch of their own end in the last line, where a timeout gets its own text.
 */
function cliStatusText(detection: WorkbenchDetection, t: Translate): string {
  if (detection.kind === "ready") return t("desktop.workbench.cliConnected", { version: detection.version });
  const { kind, reason, installed, required } = detection;
  if (kind === "version-mismatch") {
    // Names the versions when both are known; with one missing, a general message is used.
    return installed && required
      ? t("desktop.workbench.versionMismatch", { installed, required })
      : t("desktop.workbench.error.cliVersion");
  }
  if (kind === "missing") return t("desktop.workbench.error.cliMissing");
  return t(`desktop.workbench.error.${reason === "timeout" ? "cliVerificationTimeout" : "cliUnverified"}`);
}

export function RuntimeStatus() {
  const t = useTranslate();
  const { actions } = useScreen().props;
  const { data, error, refetch } = useQuery({
    key: ["workbench", "detection"],
    load: async () => actions.detect?.(),
  });
  // A detection result takes precedence over a query error. While neither exists, the line is
  // muted and has no dot, text or retry button.
  const failed = data ? data.kind !== "ready" : error !== undefined;
  return (
    <p
      role="status"
      className={cn(
        "flex min-h-7 items-center gap-2.5 px-2.5 text-xs",
        failed ? "text-danger-ink" : "text-muted",
      )}
    >
      {(data || failed) && (
        <span
          aria-hidden="true"
          className={cn(
            "mx-1.25 size-1.5 shrink-0 rounded-full",
            failed ? "bg-danger-ink" : "bg-success-ink",
          )}
        />
      )}
      <span className="grow">{data ? cliStatusText(data, t) : failed && actions.errorMessage(error)}</span>
      {failed && (
        <TextButton className="shrink-0" onClick={refetch}>
          {t("common.retry")}
        </TextButton>
      )}
    </p>
  );
}
