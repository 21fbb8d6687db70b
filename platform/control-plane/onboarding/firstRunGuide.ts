/*
 * Stores how a member answered the first-run guide, one row for each workspace, member and
 * revision of the guide. Since the revision is part of the primary key, a new one starts out
 * unanswered, and rows go when the membership does.
 */
import {
  firstRunGuideOperations,
  type FirstRunGuideRecord,
} from "@corvane/client-sdk/controlPlane/operations/firstRunGuide.ts";
import { isIdentifier } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, controlPlaneModule } from "../module.ts";

export const firstRunGuide = controlPlaneModule({
  name: "first-run guide",
  operations: firstRunGuideOperations,
  migrations: {
    "create-answers": `
      CREATE TABLE first_run_guide_answers (
        workspace_id TEXT NOT NULL,
        actor_id TEXT NOT NULL,
        revision TEXT NOT NULL,
        state TEXT NOT NULL,
        PRIMARY KEY (workspace_id, actor_id, revision),
        FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
      ) STRICT`,
  },
  handlers: (plane) => ({
    getFirstRunGuideV1({ actorId }, workspaceId, revision) {
      const row = plane.sql.get`SELECT state FROM first_run_guide_answers
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND revision = ${revision}`;
      // Without a row the guide is pending; reading stores nothing.
      return { revision, state: (row?.["state"] ?? "pending") as FirstRunGuideRecord["state"] };
    },
    answerFirstRunGuideV1({ actorId }, workspaceId, revision, { state }) {
      if (!isIdentifier(revision)) throw new ApiError(400, "FIRST_RUN_GUIDE_INVALID");
      // A second answer to the same revision replaces the first, as both share the primary key.
      plane.sql.run`INSERT OR REPLACE INTO first_run_guide_answers
        VALUES (${workspaceId}, ${actorId}, ${revision}, ${state})`;
      return { revision, state };
    },
  }),
});
