/*
 * Listens for redaction changes made elsewhere and turns them into window events that make pages
 * reload their redaction data. Realtime messages pass through the observer, which drops those
 * meant for others; the component announces what remains and, in a second effect, answers the
 * announcements by invalidating the cached queries. It renders nothing and must stay mounted for
 * this to work.
 */
import type {
  EventEnvelopeV1,
  RealtimeConnectionState,
} from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useEffect } from "react";
import { useAccount, useWorkspace } from "../data/pageContext.ts";
import { subscribeDesktopRealtime } from "../realtime/subscriptions.ts";
import {
  announceRedactionChange,
  DESENSITIZATION_IDENTITY_CHANGED,
  DESENSITIZATION_REMOTE_CHANGED,
  onRedactionChange,
} from "./events.ts";
import { useEngineNotices } from "./useEngineNotices.ts";

interface RealtimeIdentity {
  readonly tenantId: string;
  readonly actorId: string;
  readonly workspaceId: string;
}

/** Calls back when settings or rules of redaction were changed elsewhere, or may have been. */
export function desensitizationRealtimeObserver(
  { tenantId, actorId, workspaceId }: RealtimeIdentity,
  onChange: () => void,
) {
  // Starts false, so the first connected state also calls back, covering changes from before the
  // subscription.
  let isOnline = false;
  return {
    onEvent(event: EventEnvelopeV1): void {
      // An event that names no workspace may concern this one, so undefined passes below.
      const changedIn = valueAt(event.payload, "workspaceId");
      const isMeant =
        event.eventType === "DesensitizationChanged" &&
        event.aggregateType.startsWith("desensitization_") &&
        event.tenantId === tenantId &&
        event.targetUserId === actorId &&
        (changedIn === undefined || changedIn === workspaceId);
      if (isMeant) onChange();
    },
    onGap: onChange,
    onState({ kind }: Pick<RealtimeConnectionState, "kind">): void {
      const wasOnline = isOnline;
      // `fallback` counts as connected: switching between it and `online` causes no reload, but
      // coming back from any other state does.
      isOnline = kind === "online" || kind === "fallback";
      if (isOnline && !wasOnline) onChange();
    },
  };
}

/** Keeps everything that pages show of redaction current. */
export function RemoteChanges() {
  const { actorId } = useAccount();
  const { id: workspaceId, tenantId } = useWorkspace();
  const invalidate = useInvalidate();
  useEffect(() => {
    announceRedactionChange(DESENSITIZATION_IDENTITY_CHANGED, workspaceId);
    const observer = desensitizationRealtimeObserver({ tenantId, actorId, workspaceId }, () =>
      announceRedactionChange(DESENSITIZATION_REMOTE_CHANGED, workspaceId),
    );
    // What this returns serves as the effect's cleanup, so a change of workspace ends the old
    // subscription before the next begins.
    return subscribeDesktopRealtime({
      workspaceId,
      scope: { type: "workspace", id: workspaceId },
      ...observer,
    });
  }, [tenantId, actorId, workspaceId]);
  // After the first announcement: what pages are loading then is current.
  useEffect(
    () => onRedactionChange(workspaceId, () => void invalidate(["desensitization"])),
    [workspaceId, invalidate],
  );
  useEngineNotices();
  return null;
}
