import { REALTIME_SCOPE_TYPES, type RealtimeScope } from "@corvane/client-sdk/realtime/scopes.ts";
import { flag, oneOf, optional, record, request, requestGroup, spread, text } from "../ipc/contract.ts";

export interface RealtimeSubscriptionRequest {
  readonly workspaceId: string;
  /** A UUID that the subscriber chooses. */
  readonly subscriptionId: string;
  readonly scope: RealtimeScope;
  /** Reports a scope that the server rejects as a `degraded` state. */
  readonly reportSubscriptionFailure?: boolean | undefined;
}

export const realtimeRequests = requestGroup("realtime", {
  subscribe: request(
    spread(
      text("workspaceId"),
      text("subscriptionId"),
      record("scope", oneOf("type", REALTIME_SCOPE_TYPES), text("id")),
      optional(flag("reportSubscriptionFailure")),
    ),
  ),
  unsubscribe: request(text("subscriptionId")),
});
