/*
 * Shows toasts about the consolidation of a digital employee's memory. The hook subscribes to
 * workbench changes, drops those that carry no consolidation or are not the user's own, and turns
 * the status into a loading, success or error toast. Toasts about the same consolidation share an
 * id, and a failure can offer a button for configuring models or for trying again.
 */
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useConfigureModels } from "../modelProviders/useConfigureModels.ts";
import { isOwnNotification } from "./actions/subscriptions.ts";

const FAILURE_MS = 12_000;

/** Reports how a digital employee's memory consolidation went; a later notice replaces the earlier one. */
export function useMemoryConsolidationNotices(): void {
  const t = useTranslate();
  const { workbench } = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  const onConfigureModels = useConfigureModels();
  // What onChanged returns becomes the effect's cleanup, so the old subscription ends before
  // changed dependencies start a new one.
  useEffect(
    () =>
      workbench.onChanged((change) => {
        if (!change.memoryConsolidation || !isOwnNotification(change, { workspaceId, actorId })) return;
        const { sourceSequence, status, reasonCode } = change.memoryConsolidation;
        // Session and sequence together identify one consolidation, so notices about different
        // ones do not overwrite each other.
        const id = `digital-employee-memory:${change.sessionId}:${sourceSequence}`;
        const fail = (message: string, label: string, onClick?: () => void) =>
          productToast.error(message, {
            id,
            duration: FAILURE_MS,
            action: onClick && { label, onClick },
          });
        // The action is cleared explicitly, so that the button of an earlier failure does not
        // linger on the toast that takes its place.
        const replacing = { id, action: undefined };
        if (status === "retrying")
          productToast.loading(t("desktop.workbench.memoryConsolidationRetrying"), replacing);
        else if (status === "succeeded")
          productToast.success(t("desktop.workbench.memoryConsolidationSucceeded"), replacing);
        else if (reasonCode === "MODEL_NOT_CONFIGURED")
          fail(
            t("desktop.workbench.memoryConsolidationModelRequired"),
            t("desktop.workbench.configureMemoryModel"),
            onConfigureModels,
          );
        else
          fail(
            t("desktop.workbench.memoryConsolidationFailed"),
            t("common.retry"),
            () =>
              void workbench
                .retryMemoryConsolidation(change.sessionId, sourceSequence)
                .catch(() => undefined),
          );
      }),
    [workbench, workspaceId, actorId, onConfigureModels, t],
  );
}
