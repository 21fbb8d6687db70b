/*
 * Shows where a worker's tasks run as one short piece of text with a tooltip. An undefined device
 * gives the requester wording; a device gives its label and, where needed, a status badge.
 */
import type { RunnerDevice } from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { RuntimeStatusBadge } from "../../runtimes/status.tsx";
import { deviceLabel } from "./choices.ts";

/** Where a worker's tasks run: on `device`, or else on the computer of whoever starts them. */
export function WorkerRuntime({
  device,
  compact = false,
}: {
  readonly device: RunnerDevice | undefined;
  readonly compact?: boolean;
}) {
  const t = useTranslate();
  if (!device)
    return (
      <span title={t("executionLocation.requesterRuntimeOnlyDescription")}>
        {t(compact ? "agents.runtime.requester" : "executionLocation.cvAgentRuntime")}
      </span>
    );
  // Compact drops the badge only for an ONLINE device, so any other status stays visible.
  return (
    <span className="flex items-center gap-2" title={t("agents.runtime.boundHint")}>
      <span className="truncate">{deviceLabel(device)}</span>
      {(!compact || device.status !== "ONLINE") && <RuntimeStatusBadge status={device.status} />}
    </span>
  );
}
