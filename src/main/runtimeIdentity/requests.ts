import { currentWorkspace } from "../../shared/identity/authState.ts";
import { runtimeIdentityRequests } from "../../shared/runtimeIdentity/requests.ts";
import { requestRows, requireService, unavailable } from "../requestRows.ts";

/** A repair checks the workspace before it asks for the service, so each row finds that itself. */
export const runtimeIdentityRows = requestRows(runtimeIdentityRequests, (dependencies) => dependencies, {
  snapshot: (dependencies) => () => {
    const runtimeIdentity = requireService(dependencies, "runtimeIdentity");
    return runtimeIdentity.checkStorage?.() ?? runtimeIdentity.snapshot?.() ?? unavailable();
  },
  repair: (dependencies) => async (workspaceId) => {
    const state = await requireService(dependencies, "identity").status();
    if (currentWorkspace(state)?.id !== workspaceId)
      throw new Error("DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED");
    return dependencies.runtimeIdentity?.repair?.(state) ?? unavailable();
  },
});
