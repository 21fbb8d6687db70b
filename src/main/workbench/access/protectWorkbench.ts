/*
 * Wraps a workbench in a proxy that ties its calls to the signed-in owner and login. For a listed
 * method, the arguments give a workspace or session, an access context is resolved from the
 * identity, the method runs inside it, and the identity is compared again before the result is
 * returned. Streams get that comparison per event. Change notifications take a separate path: they
 * are matched with the account and may queue while the identity loads.
 */
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { SignedInState } from "../../../shared/identity/authState.ts";
import type { WorkbenchIdentity } from "../../identity/auth/authService.ts";
import {
  currentWorkbenchAccess,
  identityChanged,
  runWithWorkbenchAccess,
  withoutWorkbenchAccess,
  type WorkbenchAccessContext,
} from "../../identity/ownerAccess.ts";

/** The workspace whose owner a call works for (if absent, its caller's or the current one), and the session that it names. */
interface CallScope {
  readonly workspaceId?: string;
  /**
   * If set, access to this session is asserted before the method runs.
   */
  readonly sessionId?: string;
}

/**
 * The `never[]` parameters let readers with different argument types share one table. The compiler
 * therefore doesn't compare them with the target's methods: a name has to be listed with the
 * reader that fits its arguments.
 */
const scoped = (methods: readonly string[], scopeOf: (...values: never[]) => CallScope) =>
  methods.map((method) => [method, scopeOf] as const);

/** By method: reads the call's scope from its arguments. */
const callScopes = new Map([
  ...scoped(
    [
      "listSessions",
      "findSessions",
      "listSessionsPage",
      "receivedMessages",
      "searchSessions",
      "usageSessions",
      "listDigitalCompanionSessions",
      "activeReferencedSquadIds",
      "memoryTranscript",
      "memorySourcesPage",
      "markMemorySource",
      "skipMemorySources",
      "retryMemorySources",
    ],
    (workspaceId: string) => ({ workspaceId }),
  ),
  ...scoped(
    [
      "configureModel",
      "listCommands",
      "runtimeCapabilities",
      "pickAttachments",
      "stageAttachments",
      "stageNativeAttachment",
      "discardAttachments",
      "missingAttachments",
      "prepareOrchestrationAttachments",
      "openResource",
      "copyResource",
      "revealResource",
      "previewResource",
      "saveResource",
      "resourceVersion",
      "readResource",
      "resolveResourcePath",
      "deleteProject",
      "endKeptWorkOfProject",
      "createSession",
    ],
    ({ workspaceId, resumeSessionId }: { workspaceId: string; resumeSessionId?: string }) => ({
      workspaceId,
      sessionId: resumeSessionId,
    }),
  ),
  ...scoped(
    [
      "getSession",
      "usageSession",
      "historyPage",
      "readShareAttachment",
      "outputs",
      "stopCommand",
      "endKeptWork",
      "pendingUiRequests",
      "resolveUiRequest",
      "renameSession",
      "updateApprovalPolicy",
      "updateDesensitizationEnabled",
      "saveSessionToProject",
      "deleteSession",
      "openSessionDirectory",
      "retryDigitalEmployeeMemory",
      "memoryOffers",
      "answerMemoryOffer",
      "controlGoal",
      "stop",
      "returnQueuedMessages",
      "restore",
    ],
    (sessionId: string) => ({ sessionId }),
  ),
  // Whoever has gone to another workspace is told of what waits for them in this one.
  ...scoped(["history", "pendingPermissions"], (sessionId: string, workspaceId?: string) => ({
    sessionId,
    ...(workspaceId !== undefined && { workspaceId }),
  })),
  ...scoped(["resolvePermission", "recover", "suggestPrompt"], ({ sessionId }: { sessionId: string }) => ({
    sessionId,
  })),
]);

/**
 * A notification without an owner is not passed on.
 */
interface OwnedNotification {
  readonly workspaceId: string;
  readonly ownerScope?: WorkbenchOwnerScope;
}

type Listener = (notification: OwnedNotification) => void;
type Method = (...values: unknown[]) => unknown;

/**
 * What the wrapper itself calls on the target. `assertSessionAccess` has to reject in order to
 * refuse, since its resolved value is ignored.
 */
export interface ProtectedTarget {
  assertSessionAccess(sessionId: string): Promise<void>;
  stream(sessionId: string): AsyncIterable<unknown>;
}

/**
 * Undefined if the account doesn't have the workspace: for a member of w1 and w2, asking for w2
 * gives an owner even while w1 is current, and w3 gives none.
 */
function ownerIn(state: SignedInState, workspaceId: string | undefined): WorkbenchOwnerScope | undefined {
  const workspace = state.workspaces.find(({ id }) => id === (workspaceId ?? state.currentWorkspaceId));
  return workspace && { tenantId: workspace.tenantId, workspaceId: workspace.id, actorId: state.actorId };
}

/**
 * A new login of the same account counts as different access.
 */
const sameAccess = (one: WorkbenchAccessContext, other: WorkbenchAccessContext) =>
  one.loginSessionId === other.loginSessionId && sameWorkbenchOwner(one.owner, other.owner);

/**
 * Passes on only the signed-in account's notifications, in the order of their publication. It runs for
 * every streamed chunk, so it loads the identity only while none is in memory.
 */
function notificationFilter(
  loadIdentity: () => Promise<SignedInState>,
  cachedIdentity: () => SignedInState | undefined,
) {
  // Undefined means that no load is running. An array, shared by all listeners of this filter,
  // holds deliveries in order of publication.
  let waiting: ((state: SignedInState | undefined) => void)[] | undefined;

  async function releaseWaiting(): Promise<void> {
    // A failed load drops the held notifications, but the queue is still cleared, so the next one
    // can try again.
    const state = await loadIdentity().catch(() => undefined);
    const batch = waiting ?? [];
    waiting = undefined;
    // Without an await in this loop, nothing published from elsewhere can come between the held
    // deliveries.
    for (const deliver of batch) deliver(state);
  }

  return (listener: Listener): Listener =>
    (notification) => {
      const deliver = (state: SignedInState | undefined) => {
        // Looks up the notification's own workspace, so events from w2 pass while w1 is shown.
        const owner = state && ownerIn(state, notification.workspaceId);
        if (!owner || !sameWorkbenchOwner(owner, notification.ownerScope)) return;
        try {
          // The listener must not inherit the owner under which the publisher happens to run.
          withoutWorkbenchAccess(() => listener(notification));
        } catch {
          // A listener's failure concerns neither the publisher nor other listeners.
        }
      };
      // Has to come before the look at the cache: an identity may be cached while older
      // notifications still wait, and this one would overtake them.
      if (waiting) return void waiting.push(deliver);
      const state = cachedIdentity();
      if (state) return deliver(state);
      // Set before the load starts, so that later notifications join this queue instead of each
      // loading the identity.
      waiting = [deliver];
      void withoutWorkbenchAccess(releaseWaiting);
    };
}

/**
 * Binds each call, and all work that it leaves running, to the signed-in owner and login. A result is
 * withheld when either has changed by the time it is ready.
 */
export function protectWorkbench<Target extends ProtectedTarget>(
  target: Target,
  loadIdentity: () => Promise<WorkbenchIdentity>,
  cachedIdentity: () => SignedInState | undefined = () => undefined,
): Target {
  const filtered = notificationFilter(loadIdentity, cachedIdentity);

  async function resolve(workspaceId?: string): Promise<WorkbenchAccessContext> {
    const identity = await withoutWorkbenchAccess(loadIdentity);
    const inherited = currentWorkbenchAccess();
    // An explicit workspace wins, then the caller's, then the current one.
    const owner = ownerIn(identity, workspaceId ?? inherited?.owner.workspaceId);
    if (!owner) throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
    const context = { owner, loginSessionId: identity.loginSessionId };
    // Bound work can't change its owner through a nested call: from w1, naming w2 is refused, as
    // is work begun under an earlier login.
    if (inherited && !sameAccess(inherited, context)) throw identityChanged();
    return context;
  }

  // Looks up the workspace in which the call began, so switching from w1 to w2 meanwhile passes,
  // while another login or actor fails.
  async function recheck(context: WorkbenchAccessContext): Promise<void> {
    // Another account may not have the workspace at all, which is a change like any other.
    const identity = await withoutWorkbenchAccess(loadIdentity);
    const owner = ownerIn(identity, context.owner.workspaceId);
    if (!owner || !sameAccess(context, { owner, loginSessionId: identity.loginSessionId })) {
      throw identityChanged();
    }
  }

  // The session check and the method share one context. The final comparison only withholds the
  // result; what the method has done by then stays done.
  async function call({ workspaceId, sessionId }: CallScope, method: () => unknown): Promise<unknown> {
    const context = await resolve(workspaceId);
    const result = await runWithWorkbenchAccess(context, async () => {
      if (sessionId !== undefined) await target.assertSessionAccess(sessionId);
      return method();
    });
    await recheck(context);
    return result;
  }

  // Being a generator, it does nothing until the first `next()`, so a refusal appears there and
  // not at the call. An error inside the loop also closes the target's iterator.
  async function* stream(sessionId: string): AsyncIterable<unknown> {
    const context = await resolve();
    await runWithWorkbenchAccess(context, () => target.assertSessionAccess(sessionId));
    for await (const event of target.stream(sessionId)) {
      await recheck(context);
      yield event;
    }
  }

  return new Proxy(target, {
    get(_target, name) {
      const member: unknown = Reflect.get(target, name);
      if (typeof member !== "function") return member;
      // Bound to the target itself, so the method's own calls to its siblings don't pass through
      // the proxy again.
      const method = (member as Method).bind(target);
      if (name === "stream") return stream;
      if (name === "subscribeChanges" || name === "subscribeHistoryDeltas") {
        return (listener: Listener) => method(filtered(listener));
      }
      const scopeOf = callScopes.get(name as string);
      // Unlisted methods stay as they are, synchronous ones included. A new method that should run
      // for an owner needs an entry in `callScopes`.
      if (!scopeOf) return method;
      // A listed method always returns a promise, even if the target's is synchronous.
      return async (...values: unknown[]) => call(scopeOf(...(values as never[])), () => method(...values));
    },
  });
}
