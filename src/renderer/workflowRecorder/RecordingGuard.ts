import { useConfirm } from "@corvane/product-ui/components/overlays/useConfirm.tsx";
import { useStore } from "@corvane/product-ui/data/store.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { registerCloseGuard } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { useEffect, useEffectEvent } from "react";
import { runningRecording } from "./runningRecording.ts";

/** A recording ends with the window's page, which is soon closed while its user works in another application. */
export function RecordingGuard() {
  const t = useTranslate();
  const confirm = useConfirm();
  const stop = useStore(runningRecording, (recording) => recording.stop);
  const mayEnd = useEffectEvent(async () => {
    const isSure = await confirm({
      title: t("workflowRecorder.leave.title"),
      description: t("workflowRecorder.leave.description"),
      cancelLabel: t("workflowRecorder.leave.stay"),
      confirmLabel: t("workflowRecorder.stop"),
    });
    if (!isSure) return false;
    // What it has is stored already. Unsaved texts have a question of their own.
    await stop?.().catch(() => undefined);
    return undefined;
  });
  useEffect(() => stop && registerCloseGuard(undefined, () => mayEnd(), { outlivesWorkspace: true }), [stop]);
  return undefined;
}
