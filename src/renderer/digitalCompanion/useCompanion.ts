/*
 * Keeps the companion's snapshot current for a screen. It is loaded by a query, replaced by the
 * snapshots that the bridge announces and, on request, invalidated by realtime events about the
 * memory.
 */
import { TODAY_COMPANION_CHANGED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { useQuery, type Query } from "@corvane/product-ui/data/useQuery.ts";
import { useEffect, useEffectEvent, useMemo } from "react";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";

const RETRY_MS = 15_000;

const isMemoryChange = ({ eventType, payload }: EventEnvelopeV1) =>
  eventType === TODAY_COMPANION_CHANGED_EVENT && valueAt(payload, "area") === "memory";

/** What any desktop has changed in the companion's memory. */
export function useCompanionMemoryChanges() {
  const { id } = useWorkspace();
  // Memoized so that the subscribing function stays the same between renders and changes only with
  // the workspace.
  return useMemo(() => onWorkspaceEvents(id, isMemoryChange), [id]);
}

/**
 * The companion in this workspace, as any window last left it. Events reach the main window only, whose memory
 * screens follow other desktops too.
 */
export function useCompanion({ followsMemory = false } = {}): Query<DigitalCompanionSnapshot> {
  const { digitalCompanion } = useBridge();
  const { id } = useWorkspace();
  const onMemoryChanged = useCompanionMemoryChanges();
  const query = useQuery({
    key: ["digitalCompanion"],
    invalidateOn: followsMemory ? [onMemoryChanged] : [],
    load: () => digitalCompanion.load(id),
  });
  const follow = useEffectEvent((snapshot: DigitalCompanionSnapshot) => {
    // The channel carries snapshots of any workspace; one from another must not overwrite this
    // query's data.
    if (snapshot.workspaceId === id) query.setData(snapshot);
  });
  useEffect(() => digitalCompanion.onChanged((snapshot) => follow(snapshot)), [digitalCompanion]);
  const isPartial = query.data?.isMemoryUnavailable === true;
  const retry = useEffectEvent(() => query.refetch());
  useEffect(() => {
    // The effect depends on the flag alone. The 15-second interval starts when the memory is
    // reported unavailable, isn't restarted by snapshots that are still partial, and is cleared by
    // the first complete one, loaded or announced.
    if (!isPartial) return undefined;
    const timer = setInterval(() => retry(), RETRY_MS);
    return () => clearInterval(timer);
  }, [isPartial]);
  return query;
}
