import {
  DISCARDED_TEXT,
  FILE_DELIVERY,
  type ApprovalRecord,
  type ExecutionMessage,
  type ExecutionMessagePage,
  type ExecutionRecord,
} from "@corvane/client-sdk/executions/records.ts";
import { toolResultsByCall } from "@corvane/client-sdk/executions/timeline.ts";
import { firstWithRoom } from "@corvane/client-sdk/text/earlierTexts.ts";
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane, Principal } from "../module.ts";
import { mayReadApproval, observedMessage } from "./observers.ts";
import { isoTime, save, type Execution } from "./store.ts";

const PAGE_SIZE = 500;
/** In characters, of all steps and of what each was given. */
export const MAX_TOLD_STEPS = 20_000;
const MAX_TOLD_INPUT = 300;
/** For whoever goes on with a colleague's work: what each step was given is theirs. */
const OTHERS_STEPS =
  "(Somebody else had asked for this, and only they may read what each step was about. Ask before you take one again that sends, orders, pays or deletes something.)";
/** Larger batches don't travel in an event. */
const MAX_EVENT_CONTENT_LENGTH = 16_000;

export function appendMessages(
  plane: ControlPlane,
  execution: Execution,
  added: readonly Omit<ExecutionMessage, "seq" | "occurredAt">[],
): void {
  if (added.length === 0) return;
  const { record } = execution;
  const occurredAt = isoTime(plane.now());
  const messages = added.map((message) => ({ seq: (record.logVersion += 1), ...message, occurredAt }));
  for (const { seq, kind, tool, content } of messages) {
    plane.sql.run`INSERT INTO execution_messages
      VALUES (${record.id}, ${seq}, ${kind}, ${tool ?? null}, ${content}, ${occurredAt})`;
  }
  const length = messages.reduce((sum, { content }) => sum + content.length, 0);
  const isForAll =
    record.visibility === "PRIVATE" ||
    messages.every((message) => observedMessage(message).content === message.content);
  // Each page then reads what its user may.
  if (length > MAX_EVENT_CONTENT_LENGTH || !isForAll) save(plane, execution, "EXECUTION_LOG_CHANGED");
  else save(plane, execution, "EXECUTION_MESSAGES_APPENDED", { messages });
}

export function listMessages(
  plane: ControlPlane,
  execution: ExecutionRecord,
  afterSeq: number,
  viewer: Principal,
): ExecutionMessagePage {
  const rows = plane.sql
    .all`SELECT seq, kind, tool, content, occurred_at AS occurredAt FROM execution_messages
    WHERE attempt_id = ${execution.id} AND seq > ${afterSeq} ORDER BY seq LIMIT ${PAGE_SIZE}`;
  const messages = rows.map((row) => {
    const message = { ...row, tool: row["tool"] ?? undefined } as ExecutionMessage;
    if (viewer.actorId === execution.requesterId) return message;
    const isTheirs =
      message.kind === "APPROVAL_REQUEST" &&
      mayReadApproval(plane, execution, JSON.parse(message.content) as Partial<ApprovalRecord>, viewer);
    return isTheirs ? message : observedMessage(message);
  });
  return { messages, hasMore: (messages.at(-1)?.seq ?? Infinity) < execution.logVersion };
}

export const finalResponseOf = ({ sql }: ControlPlane, attemptId: string): string =>
  (sql.get`SELECT content FROM execution_messages
    WHERE attempt_id = ${attemptId} AND kind = 'FINAL_RESPONSE' ORDER BY seq DESC`?.["content"] ??
    "") as string;

/** What its tools have found, the latest first. */
export const toolResults = ({ sql }: ControlPlane, attemptId: string): string[] =>
  sql.all`SELECT content FROM execution_messages WHERE attempt_id = ${attemptId} AND kind = 'TOOL_RESULT'
    ORDER BY seq DESC LIMIT ${PAGE_SIZE}`.map(({ content }) => content as string);

/**
 * The latest steps that were taken, as lines for whoever goes on where no answer tells of them. Files that were made then
 * have stayed in the execution's own folder, and would else pass for delivered.
 */
export function stepsTaken({ sql }: ControlPlane, attemptId: string, isOthers = false): string[] {
  const messages = sql.all`SELECT seq, kind, tool, occurred_at AS occurredAt, CASE
      WHEN kind = 'TOOL_CALL' THEN substr(content, 1, ${MAX_TOLD_INPUT + 1})
      WHEN json_valid(content) THEN content ->> 'status' END AS content
    FROM execution_messages WHERE attempt_id = ${attemptId} AND tool <> ${FILE_DELIVERY}
      AND kind IN ('TOOL_CALL', 'TOOL_RESULT') ORDER BY seq` as unknown as ExecutionMessage[];
  const results = toolResultsByCall(messages);
  const steps = messages.flatMap(({ seq, kind, tool, content }) => {
    const result = results.get(seq);
    if (kind !== "TOOL_CALL" || result?.content === "failed") return [];
    const step = isOthers ? String(tool) : `${tool} ${previewText(content, MAX_TOLD_INPUT)}`;
    return result ? step : `${step} (perhaps not finished)`;
  });
  if (steps.length === 0) return [];
  const latest = steps.slice(firstWithRoom(steps, MAX_TOLD_STEPS));
  return [
    "Steps that were already taken by then (in your folder, only what you find there now is left of them):",
    ...latest,
    ...(latest.length < steps.length ? [`(The latest ${latest.length} of ${steps.length} steps.)`] : []),
    ...(isOthers ? [OTHERS_STEPS] : []),
  ];
}

/** Where the execution made each file that it has delivered, or an earlier one did if it only changed it, by their names. */
export const placesOfOutputs = ({ sql }: ControlPlane, attemptId: string): ReadonlyMap<string, string> =>
  new Map(
    sql.all`SELECT content FROM execution_messages
      WHERE attempt_id = ${attemptId} AND tool = ${FILE_DELIVERY} AND kind = 'TOOL_CALL'`.flatMap(
      ({ content }): [string, string][] => {
        // Whoever ran it wrote this, and those who go on with its files must not fail over it.
        const delivery = parseJson(content as string);
        if (!isRecord(delivery)) return [];
        const { fileName, path, place = path } = delivery;
        return isString(fileName) && isString(place) ? [[fileName, place]] : [];
      },
    ),
  );

/** Its question ends what it says, too. `isReadWithQuestion` gives what leads up to that, which has the number `end`. */
export const textSinceLastStep = (
  { sql }: ControlPlane,
  attemptId: string,
  isReadWithQuestion = false,
  end = Number.MAX_SAFE_INTEGER,
): string =>
  (sql.get`SELECT group_concat(content, '' ORDER BY seq) AS text FROM execution_messages
    WHERE attempt_id = ${attemptId} AND kind = 'TEXT' AND seq < ${end} AND seq > (
      SELECT ifnull(max(seq), 0) FROM execution_messages
      WHERE attempt_id = ${attemptId} AND seq < ${end} AND (kind = 'TOOL_CALL' OR tool = ${DISCARDED_TEXT} OR kind = ${isReadWithQuestion ? "HUMAN_RESOLVED" : "HUMAN_REQUEST"}))`?.[
    "text"
  ] ?? "") as string;
