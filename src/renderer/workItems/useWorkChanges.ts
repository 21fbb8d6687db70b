/*
 * Merges realtime events, connection changes, window events and member revisions into one signal
 * without a payload, which tells a page's queries to reload. The realtime and window sources share
 * one rate-limited refresh, while a changed member revision emits directly. The subscriptions last
 * until the workspace or the first-connection option changes, and their cleanup also cancels a
 * refresh that is still waiting.
 */
import { oncePerBurst } from "@corvane/client-sdk/async/oncePerInterval.ts";
import { shouldRefreshMyWorkFromRealtime, WORK_ITEM_AGGREGATE } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { createSignal, onWindowEvent, type Subscribe } from "@corvane/product-ui/data/signal.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { useDesktopWorkspaceMembers } from "../memberships/memberNames.ts";
import { REALTIME_RELOAD_INTERVAL_MS } from "../realtime/invalidation.ts";
import { subscribeDesktopRealtime, subscribeDesktopWorkspace } from "../realtime/subscriptions.ts";
import { subscribeDesktopWorkItemsChanged } from "./changedEvent.ts";

interface WorkChangeOptions {
  /** Further workspace events that matter to the page. */
  readonly alsoOn?: (event: EventEnvelopeV1) => boolean;
  /** Otherwise only a reconnection counts. */
  readonly onFirstConnection?: boolean;
}

/**
 * For the `invalidateOn` of all queries of a page that lists work: signals, at most once per interval, that
 * items, their runs or their members' names may have changed.
 */
export function useWorkChanges({ alsoOn, onFirstConnection = false }: WorkChangeOptions = {}): Subscribe {
  const { id: workspaceId, slug } = useWorkspace();
  const { revision } = useDesktopWorkspaceMembers();
  const [changes] = useState(createSignal<void>);
  // An effect event sees the latest alsoOn on each call, so a caller may pass an inline function
  // without making the effect below subscribe again.
  const matters = useEffectEvent(
    (event: EventEnvelopeV1) =>
      event.aggregateType === WORK_ITEM_AGGREGATE ||
      shouldRefreshMyWorkFromRealtime(event, workspaceId) ||
      alsoOn?.(event),
  );

  useEffect(() => {
    const { request: refresh, cancel } = oncePerBurst(() => changes.emit(), REALTIME_RELOAD_INTERVAL_MS);
    // Starts over with each run of the effect. With the default, the first online state after
    // subscribing passes without a refresh, and the second one asks for it.
    let countsConnection = onFirstConnection;
    // Whoever followed the workspace before its first load has missed nothing by the time the scope is served.
    let mayHaveMissed: boolean | undefined;
    const listener = {
      workspaceId,
      onGap: refresh,
      onEvent: (event: EventEnvelopeV1) => matters(event) && refresh(),
    };
    const subscriptions = [
      subscribeDesktopWorkspace({
        ...listener,
        onState({ kind }) {
          // The first reported state settles this: online gives false and anything else gives
          // true, and later states leave it alone because neither value is nullish.
          mayHaveMissed ??= kind !== "online";
          if (kind !== "online") return;
          if (countsConnection) refresh();
          countsConnection = true;
        },
      }),
      subscribeDesktopRealtime({
        ...listener,
        scope: { type: "execution_collection", id: workspaceId },
        // Undefined refreshes too, since it means that no workspace state has been reported before
        // this barrier.
        onSnapshotBarrier: () => mayHaveMissed !== false && refresh(),
      }),
      subscribeDesktopWorkItemsChanged(({ workspaceSlug }) => workspaceSlug === slug && refresh()),
      onWindowEvent("focus")(refresh),
      onWindowEvent("online")(refresh),
      onWindowEvent("visibilitychange")(() => document.visibilityState === "visible" && refresh()),
    ];
    return () => {
      cancel();
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, [workspaceId, slug, changes, onFirstConnection]);

  const seenRevision = useRef(revision);
  useEffect(() => {
    // The ref starts at the current revision, so mounting emits nothing, and neither does a rerun
    // with an unchanged revision.
    if (seenRevision.current !== revision) changes.emit();
    seenRevision.current = revision;
  }, [revision, changes]);

  return changes.subscribe;
}
