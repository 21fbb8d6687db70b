import { earlierLine, earlierText } from "@corvane/client-sdk/text/earlierTexts.ts";
import { saidTimesFor } from "../models/today.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { displayNameOf } from "./access.ts";

/** No comment holds it. Each part's first execution is none that was sent back, and a retry repeats what was said. */
export function sentBackIn(
  plane: ControlPlane,
  reader: WorkspaceCaller,
  workItemId: string,
  asked?: string,
): string[] {
  const timeOf = saidTimesFor(plane, reader);
  return plane.sql
    .all`SELECT task ->> '$.request.askedBy' AS asked_by, task ->> '$.request.instruction' AS instruction,
      record ->> 'workerName' AS worker_name, record ->> 'createdAt' AS created_at,
      'CANCELLED' = (SELECT state FROM executions AS attempt JOIN execution_tasks AS own ON own.attempt_id = attempt.id
        WHERE attempt.source_id = execution.source_id
          AND own.task ->> '$.request.instruction' = execution_tasks.task ->> '$.request.instruction'
        ORDER BY attempt.position DESC LIMIT 1) AS was_stopped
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
        // Whoever stops it may have taken that back, unless they now try it again.
        ...(row["was_stopped"] === 1 && row["instruction"] !== asked && { wasStopped: true }),
      },
    ),
  );
}
