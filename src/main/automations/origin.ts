/*
 * Wraps a scope so that manual starts and retries carry an origin assertion if one can be had.
 * Both go through send, which asks for the assertion with an intent made from workspace, id and
 * idempotency key and makes the request inside the callback.
 */
import { automationStartIntent } from "@corvane/client-sdk/automations/intents.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type { ExecutionOrigin } from "../hostProgram/executionOrigin.ts";
import { desktopRequestIntentDigest } from "../runtimeIdentity/digests.ts";
import type { AutomationScope } from "./scope.ts";

/** Runs that are started by hand begin on this computer, so their requests say that they come from it. */
export function startingHere(scope: AutomationScope, origin: ExecutionOrigin): AutomationScope {
  const { api, workspaceId } = scope;

  async function send<Result>(
    id: string,
    key: string,
    start: (from: { readonly originAssertion?: OriginAssertion }) => Promise<Result>,
  ): Promise<Result> {
    // Tells a failure before the request from one of the request itself. Once start has been
    // called, sending again could repeat something that has already arrived, so the error is
    // passed on.
    let isSent = false;
    const intent = automationStartIntent(desktopRequestIntentDigest, workspaceId, id, key);
    try {
      return await origin.withOriginAssertion(workspaceId, intent, (originAssertion) => {
        isSent = true;
        return start(originAssertion ? { originAssertion } : {});
      });
    } catch (failure) {
      if (isSent) throw failure;
      // With its agents switched off here, another computer does it.
      return start({});
    }
  }

  const starts: Pick<typeof api, "triggerAutomationV1" | "retryAutomationRunV1"> = {
    triggerAutomationV1: (id, request, options) =>
      send(id, request.idempotencyKey, (from) =>
        api.triggerAutomationV1(id, { ...request, ...from }, options),
      ),
    retryAutomationRunV1: (id, request, options) =>
      send(id, request.idempotencyKey, (from) =>
        api.retryAutomationRunV1(id, { ...request, ...from }, options),
      ),
  };
  // The new object inherits from api and carries the two replacements itself, so other calls still
  // reach api's methods and the given scope stays unchanged. A plain spread would lose methods
  // that live on a prototype.
  return { ...scope, api: Object.assign(Object.create(api) as typeof api, starts) };
}
