/*
 * Turns the state of the updater into toasts. Each change passes through one function that shows,
 * replaces or dismisses a single toast, while checks asked for by the member report their outcome
 * separately. The component also registers the question that is asked before signing out, and
 * renders the toaster that the update toast is addressed to.
 */
import type { Formatter, MessageKey, Translate } from "@corvane/localization";
import { ProductToaster, productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useFormat, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect } from "react";
import { desktopUpdateFailureKey } from "../../shared/updates/errors.ts";
import type { DesktopUpdateState } from "../../shared/updates/types.ts";
import { addLeaveGuard } from "../app/leaveGuards.ts";
import { useBridge } from "../data/pageContext.ts";
import { onUpdateCheckRequested } from "./checkRequests.ts";
import {
  DESKTOP_UPDATE_TOAST_ID,
  showUpdateFailure,
  useInterruptionConsent,
  useUpdateAction,
} from "./useUpdates.ts";

/**
 * The fixed id makes each state replace the toast before it instead of adding another. The toaster
 * id matches the one rendered below.
 */
const toaster = { id: DESKTOP_UPDATE_TOAST_ID, toasterId: DESKTOP_UPDATE_TOAST_ID };

const failureKeys = new Map<string, MessageKey>([
  ["UPDATE_PREPARATION_TIMEOUT", "desktop.settings.updateFailure.preparationTimeout"],
  ["UPDATE_RECOVERY_FAILED", "desktop.settings.updateFailure.recovery"],
  ["UPDATE_HOST_DRAIN_FAILED", "desktop.settings.updateFailure.hostDrain"],
]);

/**
 * The most specific text wins: the shared lookup first, then the map, then the prefix. An unlisted
 * reason that begins with UPDATE_INSTALL gets the installation text, and the rest the general one.
 */
const failureKey = (reason: string): MessageKey =>
  (desktopUpdateFailureKey(reason) as MessageKey | undefined) ??
  failureKeys.get(reason) ??
  (reason.startsWith("UPDATE_INSTALL") ? "desktop.shell.updateInstallFailed" : "desktop.shell.updateFailed");

/**
 * Undefined means that the state isn't one of progress, which the caller uses to choose another
 * kind of toast.
 */
function progressText(state: DesktopUpdateState, t: Translate, format: Formatter): string | undefined {
  if (state.kind === "checking") return t("desktop.shell.checkingUpdates");
  if (state.kind === "installing") return t("desktop.settings.updateState.installing");
  if (state.kind === "restarting") {
    return t("desktop.settings.updateText.restarting", { version: state.version });
  }
  if (state.kind !== "downloading") return undefined;
  // Rounded before formatting, so 41.6 is shown as 42.
  const progress = format.number(Math.round(state.progress));
  return t("desktop.settings.updateText.downloading", { progress, version: state.version });
}

function present(state: DesktopUpdateState, t: Translate, format: Formatter): void {
  const progress = progressText(state, t, format);
  if (progress !== undefined) {
    // Without an end, since the work may take longer than a usual toast lasts. The next state
    // replaces or dismisses it.
    productToast.loading(progress, { ...toaster, duration: Infinity });
  } else if (state.kind === "ready") {
    productToast.success(t("desktop.shell.updateReady", { version: state.version }), {
      ...toaster,
      duration: 8000,
    });
  } else if (state.kind === "failed") {
    showUpdateFailure(t(failureKey(state.reason)));
  } else {
    // States without a toast, such as "available", clear what an earlier state has left, for
    // instance the text of a finished check.
    productToast.dismiss(DESKTOP_UPDATE_TOAST_ID);
  }
}

/**
 * Covers states other than the two expected outcomes with a neutral text, as when a download is
 * already running.
 */
function checkOutcome(state: DesktopUpdateState, t: Translate): string {
  if (state.kind === "available") return t("desktop.shell.updateAvailable", { version: state.version });
  return t(state.kind === "up-to-date" ? "desktop.shell.upToDate" : "desktop.shell.updateRefreshed");
}

/** Signing out stops the agents of this computer, as an installation does. */
function useSignOutQuestion(): void {
  const consents = useInterruptionConsent("desktop.shell.signOutInterrupts");
  // Whoever can't be told what is running may still go.
  const mayLeave = useStableCallback(async (signsOut: boolean) => !signsOut || consents().catch(() => true));
  // The stable callback keeps the guard registered once across renders. It asks only when the
  // member signs out, and other ways of leaving pass at once.
  useEffect(() => addLeaveGuard(mayLeave), [mayLeave]);
}

/** Follows the updater with one toast, and checks for updates when the menu or the palette asks for it. */
export function UpdateNotices() {
  const t = useTranslate();
  const format = useFormat();
  const { shell, updates } = useBridge();
  useSignOutQuestion();

  useEffect(() => {
    // Set by the first event and by the cleanup. The state requested below may arrive after
    // either, and would then put an old state over a newer one or show a toast for an effect that
    // has ended.
    let isOutdated = false;
    const stop = updates.onChanged(({ state }) => {
      isOutdated = true;
      present(state, t, format);
    });
    // Subscribed before this request, so no change in between is missed. If the request fails
    // nothing is shown, and later events still are.
    updates.state().then(
      ({ state }) => isOutdated || present(state, t, format),
      () => undefined,
    );
    return () => {
      isOutdated = true;
      stop();
    };
  }, [updates, t, format]);

  const { mutate } = useUpdateAction({
    errorText: () => t("desktop.shell.updateFailed"),
    // Shown without the shared id, so the dismissal that follows an "available" or "up-to-date"
    // state doesn't remove the answer.
    onState: (state) => productToast.success(checkOutcome(state, t)),
  });
  useEffect(() => {
    const check = () => mutate("check");
    // The menu and the palette lead to the same check. Other shell commands are ignored.
    const stops = [
      onUpdateCheckRequested(check),
      shell.onCommand((command) => command === "app.check-updates" && check()),
    ];
    // Both subscriptions end together, else a check would run twice after the effect is set up
    // again.
    return () => stops.forEach((stop) => stop());
  }, [shell, mutate]);

  return <ProductToaster id={DESKTOP_UPDATE_TOAST_ID} movable />;
}
