/*
 * Removes a member's posts about a subject that is deleted or hidden from them.
 * hasWithdrawnMoments tells whether there is something to remove; withdrawMoments removes it
 * without checking again that the subject is gone, so its caller has to know.
 */
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import { announceTodayChange, memberAudience } from "../changes.ts";
import { dropArtwork } from "./artwork.ts";
import { isSubjectGone, parseSubject } from "./sources.ts";
import { listMoments } from "./store.ts";

/** Whether the member has posts about something that is deleted or hidden from them. */
export function hasWithdrawnMoments(plane: ControlPlane, caller: WorkspaceCaller, subject: string): boolean {
  const { workspaceId, actorId } = caller;
  const first = plane.sql.get`SELECT 1 FROM today_moments
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND subject = ${subject}`;
  // The subject is examined only if the member has a post about it.
  return first !== undefined && isSubjectGone(plane, caller, parseSubject(subject));
}

/** Removes the member's posts about it, with what was announced of them. */
export const withdrawMoments = (plane: ControlPlane, caller: WorkspaceCaller, subject: string): void =>
  plane.transaction(() => {
    const { sql } = plane;
    const { workspaceId, actorId } = caller;
    const { type, id: sourceId } = parseSubject(subject);
    for (const { id, artwork } of listMoments(plane, caller, fragment`subject = ${subject}`)) {
      dropArtwork(plane, artwork);
      // A message names its post only inside its JSON, so the id is taken out of there for the
      // comparison.
      sql.run`DELETE FROM today_companion_messages WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}
        AND message ->> '$.sourceRef.postId' = ${id}`;
      sql.run`DELETE FROM today_moments WHERE id = ${id}`;
    }
    // Follows are stored by type and source id, not by the joined subject, hence the parsing
    // above. They go even if no post was found.
    sql.run`DELETE FROM today_moment_follows WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}
      AND type = ${type} AND source_id = ${sourceId}`;
    for (const area of ["moments", "messages"] as const)
      announceTodayChange(plane, memberAudience(caller), area);
  });
