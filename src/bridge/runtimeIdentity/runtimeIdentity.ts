/*
 * Offers pages the runtime identity requests and a change event. Responses and pushes go through
 * the same snapshot check, but a bad response rejects the call while a bad push is dropped
 * silently.
 */
import { DESKTOP_RUNTIME_IDENTITY_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { runtimeIdentityRequests } from "../../shared/runtimeIdentity/requests.ts";
import { isDesktopRuntimeIdentitySnapshot } from "../../shared/runtimeIdentity/snapshot.ts";
import { bridgeExtension, requestMethods } from "../extension.ts";
import { listeners, push } from "../pushes.ts";

/** Results are checked like pushes, so that no credential can reach a page. */
export const runtimeIdentityBridge = bridgeExtension("runtimeIdentity", ({ frame, subscribe }) => ({
  ...requestMethods(async (channel, payload) => {
    const snapshot = await frame.invoke(channel, payload);
    // Throws rather than returning undefined, so that a caller can't mistake a malformed snapshot
    // for an absent one.
    if (!isDesktopRuntimeIdentitySnapshot(snapshot)) throw new Error("IPC_RESPONSE_INVALID");
    return snapshot;
  }, runtimeIdentityRequests),
  ...listeners(subscribe, {
    onChanged: push(DESKTOP_RUNTIME_IDENTITY_CHANGED_CHANNEL, isDesktopRuntimeIdentitySnapshot),
  }),
}));
