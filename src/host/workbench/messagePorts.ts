/*
 * Answers a workbench engine's questions about the signed-in session: whether an owner is still
 * the current one, under which login an action runs, which model a workspace uses and which locale
 * applies. Each answer is read from the identity service when it is asked for, so a change of
 * account or workspace shows in the next call.
 */
import { defaultLocale } from "@corvane/localization/locales.ts";
import { runWithWorkbenchAccess } from "../../main/identity/ownerAccess.ts";
import { workspaceScope } from "../../main/identity/workspaceScope.ts";
import type { RoomWorkbenchSetup } from "../../main/messageWorkbench/rooms/ports.ts";
import { conversationModel } from "../../main/modelProviders/conversationModel.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";

const SCOPE = { invalid: "WORKBENCH_OWNER_SCOPE_DENIED", denied: "WORKBENCH_OWNER_SCOPE_DENIED" };

/** What every message workbench needs of the signed-in session. */
export function messageWorkbenchPorts(
  host: DesktopHost,
): Pick<RoomWorkbenchSetup, "asOwner" | "isCurrent" | "resolveModel" | "locale" | "report"> {
  const { client, service: identity } = host.use(desktopAuth);
  const scopeOf = workspaceScope(identity, SCOPE, client);
  return {
    async isCurrent(owner) {
      // A failed identity read counts as "not current": it gives undefined, the comparison fails,
      // and the caller gets false instead of a rejection.
      const state = await identity.loadWorkbenchIdentity().catch(() => undefined);
      return state?.actorId === owner.actorId && state.currentWorkspaceId === owner.workspaceId;
    },
    async asOwner(owner, action) {
      // Read for each action; if this rejects, the action never starts.
      const { loginSessionId } = await identity.loadWorkbenchIdentity();
      return runWithWorkbenchAccess({ owner, loginSessionId }, action);
    },
    async resolveModel(workspaceId, previous) {
      const { api } = await scopeOf(workspaceId);
      const model = await conversationModel(api, previous);
      if (!model) throw new Error("WORKBENCH_MODEL_CONFIGURATION_REQUIRED");
      return model;
    },
    async locale() {
      const state = await identity.status();
      return state.authenticated ? state.locale : defaultLocale;
    },
    report: (code, failure) => recordDesktopError(code, failure),
  };
}
