/*
 * Lets pages follow a realtime scope over the bridge in `globalThis.corvaneDesktop`. Subscribing
 * files a listener under a fresh id, attaches the push listeners if none are attached, and then
 * asks for the scope; whatever is pushed later finds its listener by that id. The map and the list
 * of removers are shared by the whole window, and the last subscription to end detaches the push
 * listeners. The other functions fix a scope, filter events or interpret connection states.
 */
import {
  isWorkspaceMemberDisplayNameEvent,
  isWorkspaceMemberProfileEvent,
  routeWorkItemExecutionEvent,
} from "@corvane/client-sdk/realtime/events.ts";
import { realtimeFailureDiagnostic } from "@corvane/client-sdk/realtime/realtimeFailure.ts";
import type {
  DesktopRealtimeDelivery,
  DesktopRealtimeMessage,
  EventEnvelopeV1,
  RealtimeConnectionState,
} from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { RealtimeScope } from "@corvane/client-sdk/realtime/scopes.ts";

/** A page says what it follows; the host owns the connection. For queries, see `invalidation.ts`. */

export interface RealtimeListener {
  readonly workspaceId: string;
  readonly onEvent: (event: EventEnvelopeV1) => void;
  /** Events were lost: read the state again. */
  readonly onGap?: () => void;
  /** The server serves the scope from now on. Defaults to `onGap`. */
  readonly onSnapshotBarrier?: () => void;
  readonly onState?: (state: RealtimeConnectionState) => void;
  readonly reportSubscriptionFailure?: boolean;
  /** Inside a meeting window, which follows its workspace whatever the scope. */
  readonly meetingWindow?: {
    request(input: { action: "watch" | "unwatch"; subscriptionId: string }): Promise<unknown>;
  };
}

export interface RealtimeSubscriptionInput extends RealtimeListener {
  readonly scope: RealtimeScope;
}

/**
 * Keyed by subscription id. An id that is missing here has ended, so a push that still arrives for
 * it is dropped.
 */
const listeners = new Map<string, RealtimeListener>();
/**
 * Empty means that nothing is attached; subscribing tests this, so it must be reset whenever the
 * removers have run.
 */
let removePushListeners: (() => void)[] = [];

function dispatch(message: DesktopRealtimeMessage): void {
  const listener = listeners.get(message.subscriptionId);
  if (!listener) return;
  // Kinds other than event, state and gap fall through to the last branch and count as a snapshot
  // barrier.
  if (message.kind === "event") listener.onEvent(message.event);
  else if (message.kind === "state") listener.onState?.(message.state);
  else if (message.kind === "gap") listener.onGap?.();
  else (listener.onSnapshotBarrier ?? listener.onGap)?.();
}

/**
 * One event may be meant for several subscriptions, so it travels once with all their ids.
 */
function deliver(events: readonly DesktopRealtimeDelivery[]): void {
  for (const { event, subscriptionIds } of events) {
    for (const id of subscriptionIds) {
      // Caught for each listener, so that one that throws doesn't keep the event, or those after
      // it, from the others.
      try {
        listeners.get(id)?.onEvent(event);
      } catch (failure) {
        reportError(failure);
      }
    }
  }
}

/** A state that differs only in its cursor must not make a page reload. */
function distinctStates(onState: RealtimeListener["onState"]) {
  // Undefined equals no key, so the first state always gets through.
  let lastKey: string | undefined;
  return (state: RealtimeConnectionState) => {
    // The connection id is part of the key: "online" on c1 twice calls back once, while "online"
    // on c2 after it calls back again.
    const key = JSON.stringify([
      state.kind,
      state.transport,
      state.attempt,
      state.connectionId,
      state.reason,
    ]);
    if (key === lastKey) return;
    lastKey = key;
    onState?.(state);
  };
}

/** Returns the function that ends the subscription. */
export function subscribeDesktopRealtime(input: RealtimeSubscriptionInput): () => void {
  const { realtime } = globalThis.corvaneDesktop;
  const { workspaceId, scope, meetingWindow } = input;
  const subscriptionId = crypto.randomUUID();
  // Filed before the request goes out, so that a push that overtakes the reply finds its listener.
  // Each subscription has its own filter for repeated states.
  listeners.set(subscriptionId, { ...input, onState: distinctStates(input.onState) });
  if (removePushListeners.length === 0)
    removePushListeners = [realtime.onMessage(dispatch), realtime.onEvents(deliver)];

  // Being async turns the throw below into a rejection, which then takes the same way to `onState`
  // as a failed request.
  const subscribe = async () => {
    // The host sends them to the main window. Elsewhere the failure lets a listener ask from time to time.
    if (new URLSearchParams(location.search).has("surface")) throw new Error("DESKTOP_REALTIME_UNAVAILABLE");
    await realtime.subscribe({
      workspaceId,
      subscriptionId,
      scope,
      ...(input.reportSubscriptionFailure === true && { reportSubscriptionFailure: true }),
    });
  };
  // In a meeting window the watch request replaces `subscribe`, and the scope isn't sent.
  const subscribed = meetingWindow?.request({ action: "watch", subscriptionId }) ?? subscribe();
  subscribed.catch((failure: unknown) => {
    // A failure that arrives after the subscription has ended is of no interest to the page.
    if (!listeners.has(subscriptionId)) return;
    // Goes straight to the input's handler, past the filter. The listener stays filed, so the
    // caller must still end the subscription.
    input.onState?.({
      kind: "degraded",
      transport: "none",
      attempt: 0,
      reason: "desktop_ipc_subscribe_failed",
      diagnostic: realtimeFailureDiagnostic(failure, "DESKTOP_REALTIME_IPC_SUBSCRIBE_FAILED", "ipc", "none"),
    });
  });

  return () => {
    // A second call finds nothing to delete and stops, so the host is told only once.
    if (!listeners.delete(subscriptionId)) return;
    const ended =
      meetingWindow?.request({ action: "unwatch", subscriptionId }) ?? realtime.unsubscribe(subscriptionId);
    // The listener is already gone, so a failure to end has nobody to go to.
    ended.catch(() => undefined);
    if (listeners.size > 0) return;
    for (const remove of removePushListeners) remove();
    removePushListeners = [];
  };
}

export const subscribeDesktopWorkItem = (input: RealtimeListener & { readonly workItemId: string }) =>
  subscribeDesktopRealtime({ ...input, scope: { type: "work_item", id: input.workItemId } });

export const subscribeDesktopExecution = (input: RealtimeListener & { readonly attemptId: string }) =>
  subscribeDesktopRealtime({ ...input, scope: { type: "execution", id: input.attemptId } });

export const subscribeDesktopRuntime = (input: RealtimeListener & { readonly runtimeId: string }) =>
  subscribeDesktopRealtime({ ...input, scope: { type: "runtime", id: input.runtimeId } });

/**
 * The workspace is its own scope, so its id serves twice.
 */
export const subscribeDesktopWorkspace = (input: RealtimeListener) =>
  subscribeDesktopRealtime({ ...input, scope: { type: "workspace", id: input.workspaceId } });

/**
 * Fallback counts as live here, though `desktopExecutionRealtimeState` shows it as degraded.
 */
export const isRealtimeLive = ({ kind }: RealtimeConnectionState): boolean =>
  kind === "online" || kind === "fallback";

/** An `onState` handler that calls back whenever the connection becomes live after it was seen down. */
export function onRealtimeRecovered(callback: () => void): (state: RealtimeConnectionState) => void {
  // Starts as false, so a first "online" is no recovery. After "online", "reconnecting", "online"
  // the callback runs once, at the third state; "connecting", "online" also counts.
  let wasDown = false;
  return (state) => {
    const recovered = wasDown && isRealtimeLive(state);
    wasDown = !isRealtimeLive(state);
    if (recovered) callback();
  };
}

export function subscribeDesktopWorkspaceMembers(input: {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly onEvent: (event: EventEnvelopeV1) => void;
  readonly onRefresh: (reason: "gap" | "subscribed" | "reconnect") => void;
}): () => void {
  const { tenantId, workspaceId, onEvent, onRefresh } = input;
  // Until the first barrier, going from "connecting" to "online" would look like a reconnect; the
  // barrier itself then asks for the refresh as "subscribed". It stays true afterwards, so later
  // recoveries refresh as "reconnect".
  let acknowledged = false;
  return subscribeDesktopRealtime({
    workspaceId,
    scope: { type: "workspace_members", id: workspaceId },
    onEvent(event) {
      // Events of another tenant are dropped before their type is looked at.
      if (event.tenantId !== tenantId) return;
      if (isWorkspaceMemberDisplayNameEvent(event) || isWorkspaceMemberProfileEvent(event)) onEvent(event);
    },
    onGap: () => onRefresh("gap"),
    onSnapshotBarrier() {
      acknowledged = true;
      onRefresh("subscribed");
    },
    onState: onRealtimeRecovered(() => acknowledged && onRefresh("reconnect")),
  });
}

export function desktopExecutionRealtimeState({
  kind,
}: RealtimeConnectionState): "online" | "connecting" | "reconnecting" | "degraded" {
  if (kind === "online" || kind === "reconnecting") return kind;
  // Kinds not named here, including ones added later, read as "connecting".
  return kind === "fallback" || kind === "degraded" ? "degraded" : "connecting";
}

export const isExecutionMessageEvent = (event: EventEnvelopeV1, attemptId: string): boolean =>
  event.aggregateType === "execution" &&
  event.aggregateId === attemptId &&
  routeWorkItemExecutionEvent(event.eventType) === "append-messages";
