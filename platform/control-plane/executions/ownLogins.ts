import { OWN_LOGINS_ACTION } from "@corvane/client-sdk/executions/records.ts";
import type { McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { ControlPlane } from "../module.ts";
import { executionQueue, ownLoginAgreements, type ExecutionTask } from "./services.ts";

/**
 * Whether the execution may read what only its requester's own logins and keys open. Where others read the result, the
 * requester has approved it for this run, or agreed in the automation's form.
 */
export const mayUseOwnLogins = (plane: ControlPlane, attemptId: string): boolean =>
  plane.service(executionQueue).audience(attemptId).readers === "member" ||
  plane.services(ownLoginAgreements).some((hasAgreed) => hasAgreed(attemptId)) ||
  plane.sql.get`SELECT 1 FROM execution_approvals WHERE attempt_id = ${attemptId}
    AND record ->> 'action' = ${OWN_LOGINS_ACTION} AND record ->> 'status' = 'APPROVED'` !== undefined;

/** An automation runs when nobody is there to be asked: its agent is told why it may not. */
export const canAskForLogins = ({ isUnwatched, asksForLogins }: ExecutionTask): boolean =>
  !isUnwatched || asksForLogins === true;

/** Leaves out those with the requester's own key, unless they may be used or the worker asks before it uses one. */
export const usableServers = (
  servers: readonly object[],
  { mayUse, asks }: { readonly mayUse: boolean; readonly asks: boolean },
): object[] =>
  (servers as readonly McpServerRuntimeConfig[]).flatMap((server) => {
    const { "corvane/ownKey": isOwn, ...meta } = server._meta ?? {};
    if (!isOwn || (!mayUse && asks)) return [server];
    return mayUse ? [{ ...server, _meta: meta }] : [];
  });
