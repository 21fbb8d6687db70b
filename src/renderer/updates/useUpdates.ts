/*
 * Connects the renderer to the updater: a shared query holds the snapshot, pushes replace it, and
 * the answer to an action patches its state. useUpdateAction runs a step by asking for consent
 * where needed, calling the bridge, storing the new state and only then telling its caller.
 * Failures that reject end in a toast with a fixed id, so a later one replaces the one before it.
 */
import type { Translate } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useConfirm } from "@corvane/product-ui/components/overlays/useConfirm.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { confirmWindowLeave } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import type { UpdateAction } from "@corvane/product-ui/updates/model.ts";
import { useEffect } from "react";
import { desktopUpdateErrorCode } from "../../shared/updates/errors.ts";
import type { DesktopUpdateSnapshot, DesktopUpdateState } from "../../shared/updates/types.ts";
import { useBridge } from "../data/pageContext.ts";
import { interruptedWorkTexts } from "./texts.ts";

/** The toast that follows an update, and the toaster that shows only that one. */
export const DESKTOP_UPDATE_TOAST_ID = "desktop-update-progress";

/** Takes the place of the less exact toast that follows the state. */
export const showUpdateFailure = (text: string) =>
  productToast.error(text, {
    id: DESKTOP_UPDATE_TOAST_ID,
    toasterId: DESKTOP_UPDATE_TOAST_ID,
    duration: 8000,
  });

/** The updater's state, which its pushes keep current. */
export function useUpdates({ enabled = true } = {}) {
  const { updates } = useBridge();
  // Never stale by age, because pushes replace the data. Disabling holds back this load but not
  // the subscription below, so a push can still fill the query.
  const query = useQuery({ key: ["updates"], load: () => updates.state(), staleMs: Infinity, enabled });
  const accept = useStableCallback((snapshot: DesktopUpdateSnapshot) => query.setData(snapshot));
  // What onChanged returns becomes the cleanup of the effect. The stable callback keeps the
  // subscription from being renewed at each render.
  useEffect(() => updates.onChanged(accept), [updates, accept]);
  return query;
}

interface UpdateActionOptions {
  readonly errorText: (error: unknown, t: Translate) => string;
  /**
   * Runs after the state is stored, and that state may be a failed one. A declined installation or
   * a rejected call doesn't reach it.
   */
  readonly onState?: (state: DesktopUpdateState) => void;
}

/** Asks before an installation or a sign-out that would end somebody's work. */
export function useInterruptionConsent(
  question: "desktop.settings.updateInterrupts" | "desktop.shell.signOutInterrupts",
): () => Promise<boolean> {
  const t = useTranslate();
  const confirm = useConfirm();
  const { updates } = useBridge();
  return async () => {
    // Looked up at each request, since work may have started or ended since the last render. A
    // rejection here goes on to the caller and stops the step.
    const work = await updates.interruptedWork();
    const items = interruptedWorkTexts(work, t);
    return (
      items.length === 0 ||
      confirm({
        title: t(`${question}.title`),
        description: items.join("\n"),
        confirmLabel: t(`${question}.confirm`),
        cancelLabel: t(`${question}.later`),
        dangerous: true,
      })
    );
  };
}

/** One step at a time; another click meanwhile is ignored. */
export function useUpdateAction({ errorText, onState }: UpdateActionOptions) {
  const t = useTranslate();
  const { updates } = useBridge();
  const query = useUpdates();
  const consents = useInterruptionConsent("desktop.settings.updateInterrupts");
  return useMutation(
    async (action: UpdateAction) => {
      // Handled apart because it alone takes a channel; the calls below have no arguments.
      if (action === "check") return updates.check("stable");
      // Whoever has ended a recording isn't asked about it again.
      if (action === "install" && ((await confirmWindowLeave()) === false || !(await consents())))
        return undefined;
      // A retry is a second download; other actions bear the name of their bridge method.
      return updates[action === "retry" ? "download" : action]();
    },
    {
      inlineError: true,
      onSuccess(state) {
        // The user declined the installation, so there is nothing to store or announce.
        if (!state) return;
        const { data } = query;
        // Only the state changes, on top of the latest snapshot, so that a push that arrived
        // meanwhile keeps its other fields. Without a loaded snapshot nothing is written, as a
        // state alone can't make one.
        if (data) query.updateData((latest = data) => ({ ...latest, state }));
        onState?.(state);
      },
      onError(error) {
        // Another step is still running. A separate notice leaves the toast that follows that step
        // in place, which showUpdateFailure would replace.
        if (desktopUpdateErrorCode(error) === "UPDATE_BUSY") {
          productToast.info(t("desktop.settings.updateError.busy"));
        } else {
          showUpdateFailure(errorText(error, t));
        }
      },
    },
  );
}
