import type { ExecutionSource } from "@corvane/client-sdk/executions/records.ts";
import type { OrchestrationRunSource } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import type { ActionReaders } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

/**
 * Who reads what comes of work follows from where its answer goes, and that from what has asked for it. It is worked
 * out when it is needed, since a task may move into another project:
 *
 *     const { readers } = plane.service(audienceOf)({ type: "TASK_COMMENT", id: comment.id });
 */

/** What has asked for an execution or for an orchestration's run. A new type needs its audience in `audiences.ts`. */
export interface WorkSource {
  readonly type: ExecutionSource | OrchestrationRunSource;
  readonly id?: string | undefined;
  /** Of what a desktop has started, which alone knows where the answer goes. If it doesn't say, others read it. */
  readonly isReadByOthers?: boolean | undefined;
}

/** Somebody who reads an answer, with what their role lets them read anyway. */
export type AnswerReader = Pick<WorkspaceCaller, "actorId" | "role">;

/** Whoever asked alone, everybody in the workspace, or these people beside whoever asked. */
export type Readers = "member" | "everybody" | readonly AnswerReader[];

export interface Audience {
  /**
   * "phone": only whoever asked gets it, but through an outside service, which is to learn no more than everybody may
   * read. "unknown": what asked for the work is gone. Agents then tell only what everybody may read, which doesn't
   * mean that everybody may read the answer.
   */
  readonly place: "own" | "phone" | "chat" | "task" | "notice" | "unknown";
  readonly readers: Readers;
}

/** As a card names them, before somebody agrees to what they will read. */
export const actionReadersOf = ({ place }: Audience): ActionReaders =>
  place === "own" || place === "task" || place === "chat" ? place : undefined;

export const audienceOf = serviceKey<(source: WorkSource) => Audience>("audience of work");

/** Those who see a work item, which its own id or that of a comment names. Undefined when it is gone. */
export const taskReaders = serviceKey<(id: string) => Readers | undefined>("readers of a task");

/** Those who read a chat, which the id of a message or of a collaboration names. Undefined when it is gone. */
export const chatReaders = serviceKey<(id: string) => Readers | undefined>("readers of a chat");

/**
 * Whether somebody sees the message, task or comment to which an answer belongs. Each domain knows its own, and says
 * no to others' ids.
 */
export const answerPlaces =
  serviceKey<(reader: Pick<WorkspaceCaller, "actorId">, id: string) => boolean>("places of answers");

/** Whom an automation tells what came of a run, beside its creator. Undefined when the run is gone. */
export const toldByAutomation =
  serviceKey<(runId: string) => readonly string[] | undefined>("told by an automation");

/** What has asked for an orchestration's run. Undefined when the run is gone. */
export const sourceOfFlow = serviceKey<(runId: string) => WorkSource | undefined>("source of a flow");
