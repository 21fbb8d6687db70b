/*
 * Shows a standing toast about personal skills that could be switched off, with a dialog for the
 * details. A loader outside React's state holds the snapshot; route changes, window events and
 * skill events make it read again, and both views draw from that one snapshot. Closing the idle
 * skills sends the snapshot's token back and then announces the change, which this component hears
 * as well.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { SkillCleanupSnapshot } from "@corvane/client-sdk/skills/pageModels.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { StandingToast } from "@corvane/product-ui/components/feedback/StandingToast.tsx";
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { useReadOnReconnection } from "@corvane/product-ui/data/reconnection.ts";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useStableCallbacks } from "@corvane/product-ui/data/useStableCallback.ts";
import { useFormat, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  CleanupNotice,
  cleanupSections,
  type CleanupNoticeProps,
} from "@corvane/product-ui/skills/cleanup/CleanupNotice.tsx";
import { IdleSkillsDialog } from "@corvane/product-ui/skills/cleanup/IdleSkillsDialog.tsx";
import { memo, useEffect, useState, useSyncExternalStore } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { useNavigation, useShellState } from "../shell/context.ts";
import { createCleanupLoader } from "./cleanupLoader.ts";
import { CLEANUP_COMPLETED, onSkillEvent, raiseSkillEvent, SKILLS_CHANGED } from "./events.ts";

/** Until an opened page has read what it shows. */
const SETTLED_MS = 500;

/**
 * The order matters: a text that contains both ACTIVE_TASK and CHANGED is reported as an active
 * task. Unrecognized failures get the general message.
 */
function closeFailureKey(failure: unknown) {
  const text = failureText(failure);
  if (text.includes("ACTIVE_TASK")) return "desktop.skills.cleanup.activeTask";
  return /CHANGED|VERSION_CONFLICT/.test(text)
    ? "desktop.skills.cleanup.changed"
    : "desktop.skills.cleanup.failed";
}

/** Drawn again only when it says something else, not with every page that opens. */
const CleanupToast = memo(({ name, ...notice }: CleanupNoticeProps & { readonly name: string }) => (
  <StandingToast name={name}>
    <CleanupNotice {...notice} />
  </StandingToast>
));

/** Offers to switch off personal skills that have been idle for a week. It never polls. */
export function DesktopSkillCleanupReminder() {
  const t = useTranslate();
  const format = useFormat();
  const bridge = useBridge();
  const { id: workspaceId } = useWorkspace();
  const { actorId } = useAccount();
  const { navigate } = useNavigation();
  const { activeRoute } = useShellState();
  // One loader serves the component for its whole life and keeps the bridge and workspace of the
  // first render.
  const [loader] = useState(() =>
    createCleanupLoader((query) => bridge.skills.loadCleanup(workspaceId, query)),
  );
  const { snapshot, isLoading, hasFailed } = useSyncExternalStore(loader.subscribe, loader.getState);
  useReadOnReconnection(hasFailed, loader.refresh);
  const [isDismissed, setDismissed] = useState(false);
  const [showsDetails, setShowsDetails] = useState(false);

  useEffect(() => {
    // The page that has been opened comes first.
    const timer = setTimeout(loader.refresh, SETTLED_MS);
    // Each change of route restarts the wait, so clicking through three pages quickly leads to one
    // read, 500 ms after the last.
    return () => clearTimeout(timer);
  }, [loader, activeRoute]);
  useEffect(() => {
    const refreshCatalog = () => loader.refresh({ refreshCatalog: true });
    // The last element is no subscription: dropQueued is listed here so that it runs in the
    // cleanup together with the unsubscribing.
    const stops = [
      onWindowEvent("focus")(refreshCatalog),
      onWindowEvent("visibilitychange")(refreshCatalog),
      onSkillEvent(SKILLS_CHANGED, workspaceId)(() => loader.refresh({ page: 1 }, true)),
      loader.dropQueued,
    ];
    return () => stops.forEach((stop) => stop());
  }, [loader, workspaceId]);

  // Sends the evaluation time and token of the snapshot instead of a list of skills, so the
  // request refers to the selection that was evaluated then.
  const closeIdle = useMutation(
    ({ evaluatedAt, selectionToken }: SkillCleanupSnapshot) =>
      bridge.skills.closeIdleSkills(workspaceId, { evaluatedAt, selectionToken }),
    {
      inlineError: true,
      // A retained count above zero selects the message that mentions it: 5 disabled and 2
      // retained uses `retained`, 5 and 0 uses `closed`.
      onSuccess({ disabledCount, retainedCount }) {
        const counts = { count: format.number(disabledCount), retained: format.number(retainedCount) };
        productToast.success(
          t(retainedCount > 0 ? "desktop.skills.cleanup.retained" : "desktop.skills.cleanup.closed", counts),
        );
        // Also reaches the listener above, which goes back to page 1, so no separate refresh is
        // needed after a success.
        raiseSkillEvent(SKILLS_CHANGED, workspaceId);
        raiseSkillEvent(CLEANUP_COMPLETED, workspaceId);
      },
      onError(failure) {
        productToast.error(t(closeFailureKey(failure)));
        // The snapshot may be what made the request fail, so it is read again before the user
        // retries.
        loader.refresh();
      },
    },
  );

  // Keeps the callbacks' identity while snapshot changes between renders. With new functions each
  // time, the memo around CleanupToast would have no effect.
  const actions = useStableCallbacks({
    onCloseIdle: () => snapshot && closeIdle.mutate(snapshot),
    onDismiss: () => setDismissed(true),
    // The dialog opens at once with the snapshot at hand, and the refresh brings it up to date
    // while it is visible.
    onDetails() {
      setShowsDetails(true);
      loader.refresh();
    },
    onManage() {
      // Dismissal is kept in component state only, so the toast can come back after a new mount.
      setDismissed(true);
      void navigate("/skills?tab=personal");
    },
  });
  const isClosing = closeIdle.isPending;
  const { idleCount, enabledCount } = cleanupSections(snapshot);
  // Toast and dialog are independent: dismissing the toast leaves an open dialog in place. The
  // toast shows loading only while there are idle skills, so a notice about enabled ones alone
  // does not flicker with each background read.
  return (
    <>
      {!isDismissed && (idleCount > 0 || enabledCount > 0) && (
        <CleanupToast
          {...actions}
          name={`desktop-skill-cleanup:${actorId}:${workspaceId}`}
          idleCount={idleCount}
          enabledCount={enabledCount}
          isLoading={isLoading && idleCount > 0}
          isClosing={isClosing}
        />
      )}
      {showsDetails && (
        <IdleSkillsDialog
          isLoading={isLoading}
          isClosing={isClosing}
          snapshot={snapshot}
          hasFailed={hasFailed}
          onLoad={loader.refresh}
          onClose={() => setShowsDetails(false)}
        />
      )}
    </>
  );
}
