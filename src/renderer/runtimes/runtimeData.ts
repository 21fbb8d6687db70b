/*
 * Decides which workspace events make the runtime pages load again, merges a pushed host snapshot
 * into the shown one, and binds the shared pages' actions to the workspace bridge.
 */
import { isRealtimeExecutionLifecycleEvent } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { RuntimeActions } from "@corvane/product-ui/runtimes/actions.ts";
import type { DesktopManagedHostSnapshot } from "../../shared/hostProgram/managedHost.ts";
import { useWorkspaceBridge } from "../data/pageContext.ts";

/**
 * An execution counts only when its lifecycle changes, so its progress doesn't reload the list.
 */
export const runtimeProjectionChanged = ({ aggregateType, eventType }: EventEnvelopeV1): boolean =>
  aggregateType === "execution"
    ? isRealtimeExecutionLifecycleEvent(eventType.toUpperCase())
    : ["runtime", "runtime_fleet", "runner_device", "agent"].includes(aggregateType);

export function runtimeDetailChanged(
  { aggregateType, aggregateId, eventType, payload }: EventEnvelopeV1,
  runtimeId: string,
): boolean {
  // The runtime's own events count whatever their payload holds.
  if (aggregateType === "runtime" && aggregateId === runtimeId) return true;
  const isProgress =
    aggregateType === "execution" && !isRealtimeExecutionLifecycleEvent(eventType.toUpperCase());
  // Anything else has to name this runtime in its payload, and the progress of an execution is
  // left out even then.
  return payload?.["runtimeId"] === runtimeId && !isProgress;
}

export function projectManagedHostEvent(
  shown: DesktopManagedHostSnapshot,
  { state, pid, message, runtimeId }: DesktopManagedHostSnapshot,
): DesktopManagedHostSnapshot {
  // Ids missing from the push are kept only while the host is up: a shown pid of 42 survives
  // "running" but is dropped at "failed". The message is never carried over, so an old failure
  // doesn't linger.
  const kept = state === "running" || state === "externally-managed" ? shown : undefined;
  return present({ state, pid: pid ?? kept?.pid, message, runtimeId: runtimeId ?? kept?.runtimeId });
}

export function useRuntimeActions(): RuntimeActions {
  const { runtimes } = useWorkspaceBridge();
  return {
    loadLogs: () => runtimes.loadManagedHostLogs(),
    // The command is part of the method's name, so each one needs a bridge method called after it,
    // ending in ManagedHost.
    commandHost: (command) => runtimes[`${command}ManagedHost`](),
    updateRemark: ({ id, version }, remark) => runtimes.updateRemark(id, version, remark),
    updateVisibility: ({ id, version }, protocol, visibility) =>
      runtimes.updateVisibility(id, version, protocol, visibility),
    requestUpdate: ({ id, version }, target) => runtimes.requestUpdate(id, version, target),
    loadUses: runtimes.loadUses,
    deleteRuntime: ({ id }, mode) => runtimes.deleteRuntime(id, mode),
    createCloudRuntime: runtimes.createCloudRuntime,
  };
}
