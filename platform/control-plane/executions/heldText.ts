import { readableLength } from "@corvane/client-sdk/agents/replyEvaluation.ts";
import { DISCARDED_TEXT, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { ReportedMessage } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import type { ControlPlane } from "../module.ts";
import { textSinceLastStep } from "./messages.ts";
import { executionWorkers } from "./services.ts";
import { isoTime } from "./store.ts";

/**
 * What a digital employee has said since its last step, as far as nobody may read it yet. It is the message 0, which no
 * page asks for.
 */
export const heldText = ({ sql }: ControlPlane, attemptId: string): string =>
  (sql.get`SELECT content FROM execution_messages WHERE attempt_id = ${attemptId} AND seq = 0`?.["content"] ??
    "") as string;

export function holdText({ sql, now }: ControlPlane, attemptId: string, text: string): void {
  if (text === "") sql.run`DELETE FROM execution_messages WHERE attempt_id = ${attemptId} AND seq = 0`;
  else
    sql.run`INSERT INTO execution_messages VALUES (${attemptId}, 0, 'TEXT', NULL, ${text}, ${isoTime(now())})
      ON CONFLICT (attempt_id, seq) DO UPDATE SET content = excluded.content`;
}

/**
 * Takes out what a digital employee says until that has passed its checks. Where no model judges, that goes with each
 * word; else nobody reads what it says between its steps, or thinks, where it often drafts the reply.
 */
export function readableMessages(
  plane: ControlPlane,
  record: ExecutionRecord,
  messages: readonly ReportedMessage[],
): readonly ReportedMessage[] {
  if (record.workerKind !== "DIGITAL_EMPLOYEE" || messages.length === 0) return messages;
  const isJudged = plane.service(executionWorkers).isJudged(record);
  const before = heldText(plane, record.id);
  let held = before;
  let said = isJudged ? "" : textSinceLastStep(plane, record.id);
  function release(isWhole: boolean): ReportedMessage[] {
    const length = isJudged ? 0 : readableLength(said + held, said.length, isWhole) - said.length;
    const content = held.slice(0, length);
    held = held.slice(length);
    said += content;
    return content === "" ? [] : [{ kind: "TEXT", content }];
  }
  const readable = messages.flatMap((message) => {
    if (message.kind === "TEXT") {
      held += message.content;
      return release(false);
    }
    if (isJudged && message.kind === "THINKING") return [];
    const rest = release(true);
    if (message.kind === "TOOL_CALL" || message.tool === DISCARDED_TEXT) said = held = "";
    return [...rest, message];
  });
  if (held !== before) holdText(plane, record.id, held);
  return readable;
}
