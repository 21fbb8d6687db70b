import { NOBODY_ANSWERS } from "@corvane/client-sdk/automations/prompt.ts";
import type { HumanRequestDraft, HumanRequestRecord } from "@corvane/client-sdk/executions/records.ts";
import { earlierLine, earlierText, firstWithRoom, inReplyTo } from "@corvane/client-sdk/text/earlierTexts.ts";
import { visibleExecutionReply } from "@corvane/client-sdk/workItems/executionReply.ts";
import { newId } from "../ids.ts";
import { saidTimesFor } from "../models/today.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { displayNameOf } from "./access.ts";
import { appendMessages, textSinceLastStep } from "./messages.ts";
import type { HumanAnswer } from "./services.ts";
import { enterState, isoTime, recordOf, type Execution } from "./store.ts";

/** The execution holds no lease while it waits, so it can wait long, also for permissions. */
export const ANSWER_WAIT_MS = 7 * 24 * 60 * 60_000;

export function requireHumanRequest({ sql }: ControlPlane, requestId: string): HumanRequestRecord {
  const row = sql.get`SELECT record FROM execution_human_requests WHERE id = ${requestId}`;
  if (!row) throw new ApiError(404, "EXECUTION_HUMAN_REQUEST_NOT_FOUND");
  return recordOf(row);
}

export const listHumanRequests = ({ sql }: ControlPlane, attemptId: string): HumanRequestRecord[] =>
  sql.all`SELECT record FROM execution_human_requests WHERE attempt_id = ${attemptId} ORDER BY rowid`.map(
    recordOf<HumanRequestRecord>,
  );

export function answersIn(
  plane: ControlPlane,
  reader: WorkspaceCaller,
  id: string,
  others: readonly string[] = [],
): string[] {
  const timeOf = saidTimesFor(plane, reader);
  const answered = plane.sql.all`SELECT request.record, execution.record ->> 'requesterId' AS requester_id,
      execution.record ->> 'workerName' AS worker_name, (SELECT seq FROM execution_messages AS message
        WHERE message.attempt_id = execution.id AND kind = 'HUMAN_REQUEST' AND instr(content, request.id)) AS seq
    FROM executions AS execution JOIN execution_human_requests AS request ON attempt_id = execution.id
    WHERE execution.id IN (SELECT id FROM executions WHERE work_item_id = ${id}
        UNION SELECT id FROM executions WHERE source_id = ${id})
      AND (work_item_id IS NULL OR execution.record ->> 'visibility' = 'WORKSPACE')
      AND request.record ->> 'kind' = 'CLARIFICATION'
      AND coalesce(request.record ->> 'response', ${NOBODY_ANSWERS}) <> ${NOBODY_ANSWERS}
    ORDER BY request.rowid`.map((row) => {
    const request = recordOf<HumanRequestRecord>(row);
    const { attemptId, workItemId, prompt, questions } = request;
    const options = questions.flatMap((question) => question.options.map(({ label }) => label));
    const asked = options.length > 0 ? `${prompt} (${options.join(" / ")})` : prompt;
    // A conversation has the whole as a message, a task has it nowhere else.
    if (workItemId === null) return { row, request, asked, whole: "" };
    // "The second one" is one of the offers before the question.
    const said = visibleExecutionReply(textSinceLastStep(plane, attemptId, true, Number(row["seq"]))).trim();
    const whole = said.endsWith(asked) ? said : [said, asked].filter(Boolean).join("\n\n");
    return { row, request, asked, whole };
  });
  const first = firstWithRoom([...answered.map(({ whole }) => whole), ...others]);
  return answered.map(({ row, request: { response = "", resolvedAt = "" }, asked, whole }, index) => {
    const from = displayNameOf(plane, reader.workspaceId, String(row["requester_id"]));
    const worker = String(row["worker_name"]);
    const question =
      whole === "" || index < first
        ? inReplyTo(worker, asked)
        : { inReplyTo: { from: worker, text: earlierText(whole) } };
    return earlierLine(from, earlierText(response), { at: timeOf(resolvedAt), ...question });
  });
}

export function askHuman(
  plane: ControlPlane,
  execution: Execution,
  { kind, prompt, questions }: Pick<HumanRequestRecord, "kind" | "prompt" | "questions">,
): void {
  const { record, control } = execution;
  const asked = { requestId: newId(), kind, prompt, questions };
  control.deadline = plane.now() + ANSWER_WAIT_MS;
  const request: HumanRequestRecord = {
    ...asked,
    attemptId: record.id,
    workspaceId: record.workspaceId,
    workItemId: record.workItemId,
    status: "PENDING",
    createdAt: isoTime(plane.now()),
    expiresAt: isoTime(control.deadline),
  };
  plane.sql.run`INSERT INTO execution_human_requests (id, attempt_id, record)
    VALUES (${asked.requestId}, ${record.id}, ${JSON.stringify(request)})`;
  appendMessages(plane, execution, [{ kind: "HUMAN_REQUEST", content: JSON.stringify(asked) }]);
  enterState(plane, execution, kind === "CLARIFICATION" ? "AWAITING_INPUT" : "AWAITING_INTERVENTION");
}

/** Closes the execution's pending request, if it has one. Leaves its state to the caller. */
export function closeHumanRequest(
  plane: ControlPlane,
  execution: Execution,
  { userText, ...answer }: Pick<HumanRequestRecord, "status"> & Partial<HumanAnswer>,
): void {
  const pending = listHumanRequests(plane, execution.record.id).find(({ status }) => status === "PENDING");
  if (!pending) return;
  const { requestId, kind } = pending;
  const closed = JSON.stringify({ ...pending, ...answer, userText, resolvedAt: isoTime(plane.now()) });
  plane.sql.run`UPDATE execution_human_requests SET record = ${closed}, draft = NULL WHERE id = ${requestId}`;
  const content = JSON.stringify({ requestId, kind, ...answer });
  appendMessages(plane, execution, [{ kind: "HUMAN_RESOLVED", content }]);
}

export function draftOf({ sql }: ControlPlane, requestId: string): HumanRequestDraft {
  const stored = sql.get`SELECT draft FROM execution_human_requests WHERE id = ${requestId}`?.["draft"];
  return stored ? (JSON.parse(stored as string) as HumanRequestDraft) : { answers: "{}", version: 0 };
}

export function saveDraft(
  plane: ControlPlane,
  requestId: string,
  { expectedVersion, ...content }: Omit<HumanRequestDraft, "version"> & { readonly expectedVersion: number },
): HumanRequestDraft {
  if (draftOf(plane, requestId).version !== expectedVersion) throw new ApiError(409, "VERSION_CONFLICT");
  const draft = { ...content, version: expectedVersion + 1 };
  plane.sql.run`UPDATE execution_human_requests SET draft = ${JSON.stringify(draft)} WHERE id = ${requestId}`;
  return draft;
}
