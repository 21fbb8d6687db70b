/*
 * Keeps one assistant conversation per member and orchestration, and lists a member's
 * conversations for the workspace. A save has to carry the revision that the caller last saw. Each
 * accepted save raises it by one, so two pages can't silently overwrite each other. Clearing keeps
 * the row with a null state, and the workspace list leaves such rows out. Both operations demand
 * an editor before they read or write.
 */
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import type {
  AssistantSession,
  AssistantSessionRequest,
  AssistantWorkspace,
  AssistantWorkspaceRequest,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import { isFilledText, isRecord } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { requireEditor, requirePresent } from "../access.ts";
import { workspacePolicy } from "../governance/policy.ts";
import { orchestrationTable } from "../store.ts";
import { assistantBuilds, findAssistantModel } from "./builds.ts";
import { ownId, sessionTable } from "./store.ts";

const MAX_HISTORY = 100;
const MAX_TITLE_LENGTH = 80;

/** By what the user first asked for. */
function titleOf(state: Readonly<Record<string, unknown>>): string {
  // An empty or missing list of turns leaves first undefined, which ends in an empty title.
  const [first] = Array.isArray(state["turns"]) ? state["turns"] : [];
  const prompt = isRecord(first) ? first["prompt"] : undefined;
  return isFilledText(prompt) ? previewText(prompt.trim().replace(/\s+/g, " "), MAX_TITLE_LENGTH) : "";
}

export function operateSession(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  orchestrationId: string,
  request: AssistantSessionRequest,
  onClear: () => void,
): AssistantSession {
  requireEditor(plane, caller);
  requirePresent(plane, caller, orchestrationId);
  return plane.transaction(() => {
    const id = ownId(caller, orchestrationId);
    const stored = sessionTable.find(plane, caller, id);
    // Without a row the session counts as revision 0, so the very first save has to send revision
    // 0 and is stored as 1.
    const { revision = 0, state = null, title = "" } = stored ?? {};
    // Loading returns before the revision check: a page that knows no revision yet can ask for it
    // here.
    if (request.type === "LOAD") return { revision, state };
    // If two pages both hold revision 4, the first save stores 5 and the second, still sending 4,
    // gets the 409.
    if (request.revision !== revision) throw new ApiError(409, "ORCHESTRATION_ASSISTANT_SESSION_CONFLICT");
    const isClear = request.type === "CLEAR";
    // A title once set stays, so later turns don't rename the conversation and a member's own
    // title survives. Clearing empties it, and the next save with a state derives a new one.
    const fields = {
      orchestrationId,
      actorId: caller.actorId,
      revision: revision + 1,
      state: request.state,
      title: isClear || !request.state ? "" : title || titleOf(request.state),
    };
    if (stored)
      sessionTable.update(
        plane,
        caller,
        { id, tag: null, eventType: "OrchestrationAssistantSessionSaved" },
        fields,
      );
    else sessionTable.create(plane, caller, "OrchestrationAssistantSessionSaved", fields, id);
    if (isClear) onClear();
    return { revision: fields.revision, state: fields.state };
  });
}

export function operateWorkspace(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  request: AssistantWorkspaceRequest,
): AssistantWorkspace {
  requireEditor(plane, caller);
  // STOP and RENAME do their work and then go on to the list below, so each request type is
  // answered with the fresh workspace.
  if (request.type === "STOP")
    plane.service(assistantBuilds).cancel(caller, request.orchestrationId, request.clientRequestId);
  if (request.type === "RENAME") {
    const id = ownId(caller, request.orchestrationId);
    const write = { id, tag: null, eventType: "OrchestrationAssistantSessionRenamed" };
    sessionTable.update(plane, caller, write, { title: request.title });
  }
  const query = { where: { actorId: caller.actorId }, orderBy: "updatedAt", descending: true } as const;
  const history = sessionTable.list(plane, caller, query, MAX_HISTORY).flatMap((session) => {
    const orchestration = orchestrationTable.find(plane, caller, session.orchestrationId);
    // Cleared sessions and those of deleted orchestrations drop out after the limit was applied,
    // so the history can be shorter than 100 though older sessions exist.
    if (!orchestration || orchestration.deletedAt !== null || session.state === null) return [];
    const { orchestrationId, title, updatedAt } = session;
    return [
      {
        orchestrationId,
        orchestrationName: orchestration.name,
        title: title || orchestration.name,
        updatedAt,
      },
    ];
  });
  const isEnabled = workspacePolicy(plane, caller).assistantEnabled;
  return { history, isEnabled, hasModel: findAssistantModel(plane, caller) !== undefined };
}
