import { earlierLine, earlierText } from "@corvane/client-sdk/text/earlierTexts.ts";
import { saidTimesFor } from "../models/today.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { selectExecutions } from "./store.ts";

/** People read this beside the run, and answer it in a comment. */
export function blockedIn(plane: ControlPlane, reader: WorkspaceCaller, workItemId: string): string[] {
  const timeOf = saidTimesFor(plane, reader);
  const blocked = selectExecutions(
    plane,
    fragment`work_item_id = ${workItemId} AND record ->> 'failureCode' = 'TASK_BLOCKED'
      AND record ->> 'visibility' = 'WORKSPACE' ORDER BY position`,
  );
  // Tried again, it may fail of the same.
  const latest = new Map(blocked.map(({ record }) => [record.failureSafeMessage ?? "", record]));
  return [...latest].map(([text, { workerName, finishedAt = "" }]) =>
    earlierLine(workerName, earlierText(text), { at: timeOf(finishedAt) }),
  );
}
