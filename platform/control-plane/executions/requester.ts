/*
 * Gathers what an agent is told about its requester and the workspace when it is given an
 * execution. The personal part is looked up only if nobody else reads the answer, and is empty
 * otherwise.
 */
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { aboutMember } from "../account/services.ts";
import type { ControlPlane } from "../module.ts";
import { displayNameOf } from "./access.ts";
import { isReadByOthers } from "./ownLogins.ts";

type Told = Pick<ExecutionAssignment, "requesterName" | "aboutMe" | "enterpriseContext">;

/** What its agent is told of who asks, as in a conversation of theirs. */
export function requesterOf(plane: ControlPlane, { id, workspaceId, requesterId }: ExecutionRecord): Told {
  // A missing row and a null context both end as an empty string below.
  const row = plane.sql.get`SELECT agent_context AS context FROM workspaces WHERE id = ${workspaceId}`;
  return {
    requesterName: displayNameOf(plane, workspaceId, requesterId),
    aboutMe: isReadByOthers(plane, id)
      ? ""
      : plane.service(aboutMember)({ workspaceId, actorId: requesterId }),
    enterpriseContext: String(row?.["context"] ?? ""),
  };
}
