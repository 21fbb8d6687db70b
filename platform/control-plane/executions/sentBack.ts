import { earlierLine, earlierText } from "@corvane/client-sdk/text/earlierTexts.ts";
import { saidTimesFor } from "../models/today.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { displayNameOf } from "./access.ts";

/** No comment holds it. Each part's first execution is none that was sent back, and a retry repeats what was said. */
export function sentBackIn(plane: ControlPlane, reader: WorkspaceCaller, workItemId: string): string[] {
  const timeOf = saidTimesFor(plane, reader);
  return plane.sql
    .all`SELECT task ->> '$.request.askedBy' AS asked_by, task ->> '$.request.instruction' AS instruction,
      record ->> 'workerName' AS worker_name, record ->> 'createdAt' AS created_at,
      state = 'CANCELLED' AND NOT EXISTS (SELECT 1 FROM executions AS later
        WHERE later.source_id = execution.source_id AND later.record ->> 'retryOf' = execution.id) AS was_stopped
    FROM executions AS execution JOIN execution_tasks ON attempt_id = id
    WHERE work_item_id = ${workItemId} AND record ->> '$.source.type' = 'WORK_DELEGATION'
      AND record ->> 'visibility' = 'WORKSPACE' AND record ->> 'retryOf' IS NULL AND instruction <> ''
      AND EXISTS (SELECT 1 FROM executions AS earlier
        WHERE earlier.source_id = execution.source_id AND earlier.position < execution.position)
    ORDER BY position`.map((row) =>
    earlierLine(
      displayNameOf(plane, reader.workspaceId, String(row["asked_by"])),
      earlierText(String(row["instruction"])),
      {
        at: timeOf(String(row["created_at"])),
        to: row["worker_name"],
        // Whoever stops it may have taken that back.
        ...(row["was_stopped"] === 1 && { wasStopped: true }),
      },
    ),
  );
}
