import { createHash } from "node:crypto";
import type { ApprovalRecord, FileVersion } from "@corvane/client-sdk/executions/records.ts";
import { executionToolKind } from "@corvane/client-sdk/executions/toolCalls.ts";
import { redactKnownForms } from "@corvane/client-sdk/text/redaction.ts";
import { redactRunnable, stepRedaction } from "@corvane/client-sdk/text/runnableText.ts";
import type { StepFile } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import { isString, present } from "@corvane/client-sdk/validation/values.ts";
import { ApiError, type ControlPlane } from "../module.ts";

/** What is in the files that steps use, for whoever decides on these. */

const digestOf = (text: string): string => createHash("sha256").update(text).digest("hex");

export const versionOf = ({ name, content, sha256 }: StepFile): FileVersion => ({
  name,
  sha256: sha256 ?? digestOf(String(content)),
});

/** Connectors may hand what they get to a shell as well. */
const mayRun = (action: string): boolean =>
  executionToolKind(action) === "COMMAND" || action.startsWith("mcp__");

/** Without secrets, but with all that would run. */
export const shownText = (action: string, text: string): string =>
  mayRun(action) ? redactRunnable(text) : redactKnownForms(text, stepRedaction);

/** Each version is stored once. */
function keepText({ sql }: ControlPlane, action: string, text: string): number {
  const [sha256, isRun] = [digestOf(text), mayRun(action) ? 1 : 0];
  const find = () =>
    sql.get`SELECT id FROM step_texts WHERE sha256 = ${sha256} AND is_run = ${isRun}`?.["id"];
  if (find() === undefined)
    sql.run`INSERT INTO step_texts (sha256, is_run, text) VALUES (${sha256}, ${isRun}, ${shownText(action, text)})`;
  return Number(find());
}

export function keepStepFiles(
  plane: ControlPlane,
  { approvalId, action }: Pick<ApprovalRecord, "approvalId" | "action">,
  files: readonly StepFile[],
): void {
  for (const { name, content, known } of files) {
    const textId = isString(content) ? keepText(plane, action, content) : null;
    const knownId = known === undefined ? null : keepText(plane, action, known);
    const size = isString(content) ? null : content;
    plane.sql.run`INSERT OR REPLACE INTO step_files (approval_id, name, text_id, size, known_id)
      VALUES (${approvalId}, ${name}, ${textId}, ${size}, ${knownId})`;
  }
}

/** The person has read these versions, and needn't read them again. */
export function noteAllowedFiles({ sql }: ControlPlane, approvalId: string, actorId: string): void {
  const unread = sql.get`SELECT 1 FROM step_files WHERE approval_id = ${approvalId}
    AND NOT EXISTS (SELECT 1 FROM step_readers WHERE approval_id = ${approvalId} AND actor_id = ${actorId})`;
  // Older desktops show only the command, and would let pass what nobody has seen.
  if (unread) throw new ApiError(409, "CONTROL_PLANE_OUTDATED");
  sql.run`UPDATE step_files SET allowed_by = ${actorId} WHERE approval_id = ${approvalId}`;
}

/**
 * With what the reader has last allowed of each file, in the same task or else the same run. Who has let a text be sent
 * hasn't let it run.
 */
export function stepFilesFor(
  { sql }: ControlPlane,
  { approvalId, attemptId, workItemId }: ApprovalRecord,
  readerId: string,
): StepFile[] {
  sql.run`INSERT OR IGNORE INTO step_readers VALUES (${approvalId}, ${readerId})`;
  return sql.all`SELECT name, size, shown.text, known.text AS known, (
      SELECT read.text FROM step_files AS earlier
        JOIN step_texts AS read ON read.id = earlier.text_id
        JOIN execution_approvals AS approval ON approval.id = earlier.approval_id
        JOIN executions ON executions.id = approval.attempt_id
      WHERE earlier.allowed_by = ${readerId} AND earlier.name = file.name AND read.is_run = shown.is_run
        AND (executions.id = ${attemptId} OR executions.work_item_id = ${workItemId})
      ORDER BY approval.record ->> 'resolvedAt' DESC, approval.rowid DESC LIMIT 1) AS allowed
    FROM step_files AS file
      LEFT JOIN step_texts AS shown ON shown.id = file.text_id
      LEFT JOIN step_texts AS known ON known.id = file.known_id
    WHERE approval_id = ${approvalId} ORDER BY file.rowid`.map(({ name, size, text, known, allowed }) =>
    present({
      name: String(name),
      content: isString(text) ? text : Number(size),
      known: [allowed, known].find(isString),
    }),
  );
}
