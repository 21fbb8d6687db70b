/*
 * Routes realtime messages from one hub per workspace to the pages and host observers that
 * subscribed. A subscription is validated, registered under its id, and attached to its
 * workspace's connection once the local sign-in state is known. The hub's callbacks then match
 * events against the subscriptions of that connection. The map of subscriptions decides who is
 * still listening: once an entry is gone, its receiver gets no more messages. A connection stops
 * when its last subscription leaves, when its user or membership no longer fits, or when the
 * service closes.
 */
import { randomUUID } from "node:crypto";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import {
  RealtimeWebSocketHubClient,
  type RealtimeHubOptions,
} from "@corvane/client-sdk/realtime/hub/hubClient.ts";
import type { RealtimeCursorStore } from "@corvane/client-sdk/realtime/hub/resumeCursor.ts";
import type { RealtimeScopeSubscription } from "@corvane/client-sdk/realtime/hub/scopeRegistry.ts";
import {
  createRealtimeScopeStateObserver,
  type RealtimeScopeStateObserver,
} from "@corvane/client-sdk/realtime/hub/scopeState.ts";
import {
  createRealtimeSseFallback,
  type RealtimeWebSocketFactory,
} from "@corvane/client-sdk/realtime/hub/transports.ts";
import { realtimeFailureDiagnostic } from "@corvane/client-sdk/realtime/realtimeFailure.ts";
import type {
  DesktopRealtimeMessage,
  EventEnvelopeV1,
  RealtimeConnectionState,
  RealtimeFailureDiagnostic,
} from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { scopeMatches } from "@corvane/client-sdk/realtime/scopeMatching.ts";
import type { RealtimeScope } from "@corvane/client-sdk/realtime/scopes.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { RealtimeSubscriptionRequest } from "../../shared/realtime/requests.ts";
import { withoutWorkbenchAccess } from "../identity/ownerAccess.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import type { StreamExecutionEvents } from "./eventStreamProxy.ts";
import { orchestrationObserver, type OrchestrationChanged } from "./orchestrationObserver.ts";
import { desktopRealtimeWebSocketUrl, validateSubscriptionRequest } from "./validation.ts";

/**
 * Narrowed to what the service uses, so createHub can supply a substitute with just these members.
 */
type HubClient = Pick<RealtimeWebSocketHubClient, "state" | "subscribe" | "start" | "reconnect" | "stop">;

export interface RealtimeHubDependencies {
  readonly client: Pick<ControlPlaneClient, "issueRealtimeTicketV1">;
  readonly identity: Pick<DesktopAuthService, "localStatus" | "requireSession">;
  readonly baseUrl: string;
  readonly cursorStore: RealtimeCursorStore;
  readonly streams: { readonly stream: StreamExecutionEvents };
  /** Hands a message to the windows. */
  readonly publish: (message: DesktopRealtimeMessage) => void;
  readonly webSocketFactory?: RealtimeWebSocketFactory;
  readonly onConnectionState?: (workspaceId: string, state: RealtimeConnectionState) => void;
  readonly onEventDropped?: (workspaceId: string, diagnostic: RealtimeFailureDiagnostic) => void;
  readonly createHub?: (options: RealtimeHubOptions) => HubClient;
}

/**
 * The identity a connection was opened for. Later sign-in states and sessions are compared with
 * it.
 */
interface Owner {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
}

interface Connection extends Owner {
  readonly hub: HubClient;
  /**
   * The hub's callbacks hold this same Set, so it must be changed in place; a new Set here would
   * receive no events.
   */
  readonly subscriptions: Set<Subscription>;
}

interface Receiver {
  readonly deliver: (message: DesktopRealtimeMessage) => void;
  /** The service has ended the subscription. */
  readonly onEnded?: () => void;
}

interface Subscription extends Receiver {
  readonly address: { readonly workspaceId: string; readonly subscriptionId: string };
  readonly scope: RealtimeScope;
  /**
   * Unset while the sign-in state is being read, so an unsubscribe in that time has no connection
   * to leave.
   */
  connection?: Connection;
  /**
   * Stays unset for a workspace scope, which is not subscribed through the hub.
   */
  remote?: RealtimeScopeSubscription;
  stateObserver?: RealtimeScopeStateObserver;
}

/**
 * The workspace must match in id and tenant alike: the same id under another tenant counts as a
 * lost membership.
 */
const isSignedInAs = (state: DesktopAuthState, { tenantId, workspaceId, actorId }: Owner) =>
  state.authenticated &&
  state.actorId === actorId &&
  state.workspaces.some((workspace) => workspace.id === workspaceId && workspace.tenantId === tenantId);

const identityMismatch = () => new Error("DESKTOP_REALTIME_IDENTITY_MISMATCH");

/** A failing listener must not keep a message from the others. */
function contain(call: () => void): void {
  try {
    call();
  } catch {
    // The listener's own business.
  }
}

/** One connection per workspace, shared by all pages and observers, and open while any of them listens. */
export class DesktopRealtimeHubService {
  readonly #dependencies: RealtimeHubDependencies;
  /**
   * Keyed by subscription id. An entry is added before its connection exists.
   */
  readonly #subscriptions = new Map<string, Subscription>();
  readonly #connections = new Map<string, Connection>();
  /**
   * Stops still under way, including those begun by unsubscribe or reconcile, so that close can
   * wait for them too.
   */
  readonly #stopping = new Set<Promise<void>>();
  #closing = false;

  constructor(dependencies: RealtimeHubDependencies) {
    this.#dependencies = dependencies;
  }

  /** Doesn't wait for the server: its acknowledgement and late failures arrive as messages. */
  async subscribe(request: RealtimeSubscriptionRequest): Promise<void> {
    await this.#subscribe(request, { deliver: this.#dependencies.publish });
  }

  /**
   * An id that is unknown or already removed resolves without effect, so a stop function can be
   * called twice.
   */
  async unsubscribe(subscriptionId: string): Promise<void> {
    if (!isUuid(subscriptionId)) throw new Error("DESKTOP_REALTIME_SUBSCRIPTION_INVALID");
    const subscription = this.#subscriptions.get(subscriptionId);
    if (!subscription) return;
    const { connection, remote } = subscription;
    // Both removals come before the wait for the server: nothing more is delivered meanwhile, and
    // the check for remaining users no longer counts this subscription.
    this.#subscriptions.delete(subscriptionId);
    connection?.subscriptions.delete(subscription);
    try {
      await remote?.unsubscribe();
    } finally {
      // Runs even if the server refuses the unsubscribe, or an unused connection would stay open;
      // the failure still reaches the caller.
      await this.#stopIfUnused(subscription.address.workspaceId);
    }
  }

  /** Resolves with the stop function once the server serves the run. */
  async observeOrchestration(
    workspaceId: string,
    runId: string,
    changed: OrchestrationChanged,
  ): Promise<() => void> {
    const subscriptionId = randomUUID();
    const stop = () => void this.unsubscribe(subscriptionId).catch(() => undefined);
    try {
      // onEnded reports an end that came from the service, such as a sign-out. The returned stop
      // function goes through unsubscribe, which does not call it.
      const { remote } = await this.#subscribe(
        { workspaceId, subscriptionId, scope: { type: "orchestration_run", id: runId } },
        { deliver: orchestrationObserver(changed), onEnded: () => changed(true) },
      );
      // There is no remote if the subscription was ended while the sign-in state was being read,
      // because #subscribe then returns early.
      if (!remote) throw new Error("DESKTOP_REALTIME_CLOSED");
      await remote.ready;
      // Makes the caller look at the run once now, even if no event ever follows.
      changed();
      return stop;
    } catch (failure) {
      stop();
      throw failure;
    }
  }

  /** For the host's own work that the workspace's events ask for. Keeps the connection until it is stopped. */
  async observeWorkspace(
    workspaceId: string,
    deliver: (message: DesktopRealtimeMessage) => void,
  ): Promise<() => void> {
    // Resolves as soon as the subscription is attached, without waiting for the server. With no
    // onEnded given, the end of the connection is not reported to the caller.
    const subscriptionId = randomUUID();
    await this.#subscribe(
      { workspaceId, subscriptionId, scope: { type: "workspace", id: workspaceId } },
      { deliver },
    );
    return () => void this.unsubscribe(subscriptionId).catch(() => undefined);
  }

  /** Ends the connections of an account or a membership that is gone, with their subscriptions. */
  async reconcile(state: DesktopAuthState): Promise<void> {
    // The list is complete before any stop changes the map. A signed-out state matches no
    // connection, so all of them are stopped.
    const stale = [...this.#connections.values()].filter((connection) => !isSignedInAs(state, connection));
    await Promise.all(stale.map((connection) => this.#stop(connection)));
  }

  /** After the computer has slept. */
  reconnect(): void {
    for (const { hub } of this.#connections.values()) hub.reconnect();
  }

  async close(): Promise<void> {
    // Set first, so that no subscription can be added while the others are being ended.
    this.#closing = true;
    // Goes through the service's map, since a subscription still waiting for the sign-in state
    // belongs to no connection yet.
    for (const subscription of this.#subscriptions.values()) this.#end(subscription);
    // #stop runs up to its own await at once, so each of these stops is already in #stopping when
    // the next line collects them.
    for (const connection of this.#connections.values()) void this.#stop(connection);
    await Promise.all(this.#stopping);
  }

  async #subscribe(request: RealtimeSubscriptionRequest, receiver: Receiver): Promise<Subscription> {
    if (this.#closing) throw new Error("DESKTOP_REALTIME_CLOSED");
    validateSubscriptionRequest(request);
    const { workspaceId, subscriptionId, scope } = request;
    if (this.#subscriptions.has(subscriptionId)) throw new Error("DESKTOP_REALTIME_SUBSCRIPTION_EXISTS");
    // The scope is copied, so a caller that later reassigns its fields does not change which
    // events match.
    const subscription: Subscription = {
      ...receiver,
      address: { workspaceId, subscriptionId },
      scope: { ...scope },
    };
    // Registered before the wait below, so that a second request with the same id is refused, an
    // unsubscribe can already find it, and the workspace's connection counts as used.
    this.#subscriptions.set(subscriptionId, subscription);
    // Compares the object and not just the id, which may have been removed and taken again during
    // the wait.
    const isCurrent = () => this.#subscriptions.get(subscriptionId) === subscription;
    try {
      // Also offline: the connection itself waits for the control plane to be back.
      const state = await this.#dependencies.identity.localStatus();
      // Ended while waiting: no connection is opened or joined for it, and the result has neither
      // connection nor remote.
      if (!isCurrent()) return subscription;
      const connection = this.#connectionFor(state, workspaceId);
      subscription.connection = connection;
      connection.subscriptions.add(subscription);
      // Events for a workspace scope come through the connection's onEvent by matching alone.
      if (scope.type !== "workspace") {
        // A scope of type orchestration_run reports a refused subscription whatever the request
        // says; for other scopes the request must ask for it.
        const reportsFailure = scope.type.startsWith("orchestration_") || request.reportSubscriptionFailure;
        this.#subscribeRemotely(subscription, connection.hub, reportsFailure === true);
      }
      // Someone joining a connection that is already online may not see a state change for a long
      // time, so the present state is reported at once.
      this.#reportState(subscription, connection.hub.state);
      // The connection outlives the call that happened to open it.
      withoutWorkbenchAccess(() => connection.hub.start());
      return subscription;
    } catch (failure) {
      // Undoes the registration and stops a connection opened only for this request. A failure of
      // the cleanup is dropped so that the original one is thrown.
      if (isCurrent()) await this.unsubscribe(subscriptionId).catch(() => undefined);
      throw failure;
    }
  }

  #subscribeRemotely(subscription: Subscription, hub: HubClient, reportsFailure: boolean): void {
    const { address, scope } = subscription;
    // The observer must exist before hub.subscribe, whose callbacks use it, and before
    // #reportState, which chooses its path by it.
    if (reportsFailure) {
      subscription.stateObserver = createRealtimeScopeStateObserver((state) =>
        this.#emit(subscription, { kind: "state", ...address, state }),
      );
    }
    const onAcknowledged = () => {
      subscription.stateObserver?.acknowledge();
      this.#emit(subscription, { kind: "snapshot_barrier", ...address });
    };
    // Transport and attempt are read when the refusal arrives, as the hub may have reconnected
    // since the request. Without an observer the refusal goes no further.
    const onRejected = (failure: unknown) => {
      const { transport, attempt } = hub.state;
      const code = "DESKTOP_REALTIME_SCOPE_SUBSCRIBE_FAILED";
      subscription.stateObserver?.reject({
        kind: "degraded",
        transport,
        attempt,
        reason: "desktop_scope_subscribe_failed",
        diagnostic: realtimeFailureDiagnostic(failure, code, "subscription", transport),
      });
    };
    // Events arrive through the connection's own callback.
    subscription.remote = hub.subscribe(scope, () => undefined, onAcknowledged, onRejected);
  }

  #connectionFor(state: DesktopAuthState, workspaceId: string): Connection {
    // Stale connections leave the map before this call returns, though their hubs are still
    // stopping. Without it, a subscription made after a change of account would join the
    // connection of the previous user.
    void this.reconcile(state);
    const existing = this.#connections.get(workspaceId);
    if (existing) return existing;
    if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
    const workspace = state.workspaces.find(({ id }) => id === workspaceId);
    if (!workspace) throw new Error("DESKTOP_REALTIME_WORKSPACE_DENIED");
    const owner = { tenantId: workspace.tenantId, workspaceId, actorId: state.actorId };
    // Made before the hub, so that its callbacks and the connection share one Set.
    const subscriptions = new Set<Subscription>();
    const connection = { ...owner, subscriptions, hub: this.#createHub(owner, subscriptions) };
    this.#connections.set(workspaceId, connection);
    return connection;
  }

  #createHub({ tenantId, workspaceId, actorId }: Owner, subscriptions: ReadonlySet<Subscription>): HubClient {
    const { client, identity, streams, createHub, onConnectionState, onEventDropped } = this.#dependencies;
    const url = desktopRealtimeWebSocketUrl(this.#dependencies.baseUrl);
    // Called for each ticket and each fallback stream, because the session can change while the
    // connection lives: if it was opened for actor A and B is now signed in, this throws.
    const loadAccessToken = async () => {
      const session = await identity.requireSession();
      if (session.actorId !== actorId) throw identityMismatch();
      return session.accessToken;
    };
    // Returns a copy, so a receiver that unsubscribes during delivery does not disturb the loop.
    // #emit then skips those already removed.
    const matching = (event: EventEnvelopeV1) =>
      [...subscriptions].filter(({ scope }) => scopeMatches(workspaceId, scope, event));
    const options: RealtimeHubOptions = {
      url,
      allowInsecureWebSocket: url.startsWith("ws://"),
      tenantId,
      workspaceId,
      userId: actorId,
      cursorStore: this.#dependencies.cursorStore,
      webSocketFactory: this.#dependencies.webSocketFactory,
      // Only the protocol version is taken from the hub's context. Tenant and user are checked
      // against the owner, and the claims are built from the owner.
      async issueTicket({ protocolVersion, ...context }, signal) {
        if (context.tenantId !== tenantId || context.userId !== actorId) throw identityMismatch();
        const claims = { tenantId, targetUserId: actorId, protocolVersion };
        return client.issueRealtimeTicketV1(claims, await loadAccessToken(), { signal });
      },
      fallback: createRealtimeSseFallback(async ({ cursor, scopes, signal }) => {
        // The stream opens for whoever is signed in, who must still be this connection's user.
        await loadAccessToken();
        return streams.stream(workspaceId, cursor, scopes, signal);
      }),
      // Two pages listening to the same run each get the event, each under its own subscriptionId.
      onEvent: (event) => {
        for (const each of matching(event)) this.#emit(each, { kind: "event", ...each.address, event });
      },
      onGap: (event, expected, actual) => {
        for (const each of matching(event)) {
          this.#emit(each, { kind: "gap", ...each.address, event, expected, actual });
        }
      },
      onState: (state) => {
        contain(() => onConnectionState?.(workspaceId, state));
        for (const each of subscriptions) this.#reportState(each, state);
      },
      onEventDropped: (diagnostic) => onEventDropped?.(workspaceId, diagnostic),
    };
    // Without createHub the optional call gives undefined, and the real client is built.
    return createHub?.(options) ?? new RealtimeWebSocketHubClient(options);
  }

  /**
   * With an observer, the connection's state passes through it, so that it can be combined with
   * the outcome of the scope's own subscription; the observer's output returns through #emit.
   */
  #reportState(subscription: Subscription, state: RealtimeConnectionState): void {
    if (subscription.stateObserver) subscription.stateObserver.connection(state);
    else this.#emit(subscription, { kind: "state", ...subscription.address, state });
  }

  #emit(subscription: Subscription, message: DesktopRealtimeMessage): void {
    // Drops late messages of an ended subscription, even if its id now belongs to another one.
    if (this.#subscriptions.get(message.subscriptionId) !== subscription) return;
    contain(() => subscription.deliver(message));
  }

  #end({ address, onEnded }: Subscription): void {
    // delete returns true only while the entry exists, so onEnded is called at most once, whether
    // close or #stop gets here first.
    if (this.#subscriptions.delete(address.subscriptionId)) contain(() => onEnded?.());
  }

  /** A subscription that still waits for the signed-in state keeps the connection, as when a page changes. */
  async #stopIfUnused(workspaceId: string): Promise<void> {
    const connection = this.#connections.get(workspaceId);
    const isUsed = this.#subscriptions.values().some(({ address }) => address.workspaceId === workspaceId);
    if (connection && !isUsed) await this.#stop(connection);
  }

  async #stop(connection: Connection): Promise<void> {
    // Does nothing for a connection that is already stopping or has been replaced, so a late stop
    // cannot remove its successor.
    if (this.#connections.get(connection.workspaceId) !== connection) return;
    // Removed before the hub has stopped, so a subscription arriving meanwhile opens a new
    // connection instead of joining the one that is going away.
    this.#connections.delete(connection.workspaceId);
    for (const subscription of connection.subscriptions) this.#end(subscription);
    // A hub that fails to stop counts as stopped; otherwise the rejection would leave its entry in
    // #stopping and make close fail.
    const stopped = connection.hub.stop().catch(() => undefined);
    this.#stopping.add(stopped);
    await stopped;
    this.#stopping.delete(stopped);
  }
}
