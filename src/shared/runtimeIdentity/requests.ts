/*
 * Declares two requests that both return the runtime identity snapshot; only `repair` takes a
 * workspace id.
 */
import { request, requestGroup, text } from "../ipc/contract.ts";
import type { DesktopRuntimeIdentitySnapshot } from "./snapshot.ts";

export const runtimeIdentityRequests = requestGroup("runtimeIdentity", {
  repair: request(text("workspaceId")).returns<DesktopRuntimeIdentitySnapshot>(),
  snapshot: request().returns<DesktopRuntimeIdentitySnapshot>(),
});
