/*
 * Connects the SDK's orchestration events to the desktop's realtime subscriptions for one
 * workspace, and treats a snapshot barrier like a gap by calling `onGap`.
 */
import {
  createOrchestrationEventSubscriber,
  type OrchestrationEventSubscriber,
} from "@corvane/client-sdk/orchestrations/events.ts";
import { subscribeDesktopRealtime } from "../realtime/subscriptions.ts";

export const desktopOrchestrationEvents = (workspaceId: string): OrchestrationEventSubscriber =>
  createOrchestrationEventSubscriber((scope, callbacks) =>
    subscribeDesktopRealtime({ workspaceId, scope, ...callbacks, onSnapshotBarrier: callbacks.onGap }),
  );
