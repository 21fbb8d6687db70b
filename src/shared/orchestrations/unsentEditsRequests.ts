import { request, requestGroup, text } from "../ipc/contract.ts";

/** Edits of orchestrations that the control plane doesn't have yet. This computer keeps them until it does. */
export const unsentEditsRequests = requestGroup("orchestrations", {
  /** The orchestrations that the signed-in member has such edits of. */
  listUnsentEdits: request(text("workspaceId")).returns<readonly string[]>(),
  /** As they were kept. */
  loadUnsentEdits: request(text("workspaceId"), text("orchestrationId")).returns<string | undefined>(),
  /** An empty text removes them. They are kept only for the member who has made them. */
  keepUnsentEdits: request(text("workspaceId"), text("orchestrationId"), text("actorId"), text("edits")),
});
