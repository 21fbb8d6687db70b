import { stepFileSchema } from "../executions/runnerProtocol.ts";
import type { StepFile } from "../toolCalls/stepFiles.ts";
import * as z from "zod/mini";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import { failureField } from "../errors/failures.ts";
import {
  isTerminalExecutionState,
  type Answerable,
  type ApprovalRecord,
  type ExecutionMessage,
  type ExecutionMessagePage,
  type ExecutionRecord,
  type HumanRequestDraft,
  type HumanRequestRecord,
} from "../executions/records.ts";
import { parse } from "../validation/parse.ts";
import { count, list, timestamp, uuid } from "../validation/schemas.ts";
import { isRecord, parseJson } from "../validation/values.ts";
import type { WorkItemFile } from "./records.ts";
import type { WorkExecutionLocation } from "./vocabulary.ts";

const INVALID = "WORK_EXECUTION_RESPONSE_INVALID";
const MAX_EXECUTIONS = 100;

export interface WorkItemExecution extends ExecutionRecord {
  readonly retryAllowed: boolean;
  /**
   * The messages after the log version that the caller named. Without one: all of an unfinished
   * execution, and none of a finished one, whose messages are loaded when somebody opens it.
   */
  readonly logs: readonly ExecutionMessage[];
}

/** By attempt id, the `logVersion` up to which a page already has the messages. */
export type LogVersions = Readonly<Record<string, number>>;

export type WorkItemApprovalDetails = Answerable<ApprovalRecord>;
export type WorkItemHumanRequestDetails = Answerable<HumanRequestRecord>;
export type WorkItemHumanRequest = WorkItemHumanRequestDetails & {
  readonly attachments: readonly WorkItemFile[];
};

export interface WorkItemHumanRequestDraft extends Omit<HumanRequestDraft, "answers"> {
  readonly answers: Readonly<Record<string, unknown>>;
}

export interface WorkItemStopResult {
  readonly cancelledAttemptIds: readonly string[];
}

export type WorkItemRetryResult =
  | { readonly ok: true; readonly attemptId?: string; readonly executionBackend?: WorkExecutionLocation }
  | { readonly ok: false; readonly code: string };

const executionPageSchema = z.lazy(() =>
  z.object({
    items: list(
      z.looseObject({
        id: uuid,
        workspaceId: uuid,
        workItemId: uuid,
        state: z.string(),
        logVersion: count,
        createdAt: timestamp,
      }),
    ),
  }),
);

const messagePageSchema = z.lazy(() =>
  z.object({
    messages: list(
      z.object({
        seq: count,
        kind: z.string(),
        tool: z.optional(z.string()),
        content: z.string(),
        occurredAt: timestamp,
      }),
    ),
    hasMore: z.boolean(),
  }),
);

export const loadWorkItemExecutionMessages = async (
  client: Pick<ControlPlaneClient, "listExecutionMessagesV1">,
  tenantId: string,
  attemptId: string,
  afterSeq: number,
  bearer: string,
): Promise<ExecutionMessagePage> =>
  parse(
    messagePageSchema,
    await client.listExecutionMessagesV1(tenantId, attemptId, afterSeq, bearer),
    INVALID,
  ) as ExecutionMessagePage;

/** Newest first; none from a control plane that runs no executions. */
export async function loadWorkItemExecutionsIfAvailable(
  client: Pick<ControlPlaneClient, "pageExecutionsV1" | "listExecutionMessagesV1">,
  tenantId: string,
  workspaceId: string,
  workItemId: string,
  bearer: string,
  logVersions: LogVersions = {},
): Promise<WorkItemExecution[]> {
  const response = await client
    .pageExecutionsV1(tenantId, workspaceId, { workItemId, limit: MAX_EXECUTIONS }, bearer)
    .catch((failure: unknown) =>
      failureField(failure, "status") === 501 ? { items: [] } : Promise.reject(failure as Error),
    );
  const executions = parse(executionPageSchema, response, INVALID).items as unknown as ExecutionRecord[];
  if (executions.some((each) => each.workspaceId !== workspaceId || each.workItemId !== workItemId))
    throw new Error(INVALID);
  const retried = new Set(executions.map(({ retryOf }) => retryOf));
  return Promise.all(
    executions.map(async (execution) => {
      const { id, state, logVersion } = execution;
      const isFinished = isTerminalExecutionState(state);
      const logs: ExecutionMessage[] = [];
      for (let seq = logVersions[id] ?? (isFinished ? logVersion : 0); seq < logVersion;) {
        const { messages } = await loadWorkItemExecutionMessages(client, tenantId, id, seq, bearer);
        logs.push(...messages.filter((message) => message.seq <= logVersion));
        seq = messages.at(-1)?.seq ?? Infinity;
      }
      return { ...execution, logs, retryAllowed: isFinished && state !== "SUCCEEDED" && !retried.has(id) };
    }),
  );
}

const requestFields = () => ({
  attemptId: uuid,
  status: z.string(),
  expiresAt: timestamp,
  viewerCanRespond: z.boolean(),
});

const approvalSchema = z.lazy(() =>
  z.looseObject({ ...requestFields(), approvalId: uuid, action: z.string(), target: z.string() }),
);

const humanRequestSchema = z.lazy(() =>
  z.looseObject({
    ...requestFields(),
    requestId: uuid,
    prompt: z.string(),
    questions: list(
      z.looseObject({
        id: z.string(),
        question: z.string(),
        options: list(z.looseObject({ label: z.string(), value: z.string() })),
      }),
    ),
  }),
);

const draftSchema = z.lazy(() =>
  z.object({ answers: z.string(), activeQuestionId: z.optional(z.string()), version: count }),
);
const stopResultSchema = z.lazy(() => z.object({ cancelledAttemptIds: list(uuid) }));
const reexecutionSchema = z.lazy(() =>
  z.object({ id: uuid, workItemId: uuid, retryOf: uuid, executionBackend: z.string() }),
);

export const parseWorkItemApprovalDetails = (value: unknown) =>
  parse(approvalSchema, value, INVALID) as unknown as WorkItemApprovalDetails;

export const parseApprovalFiles = (value: unknown): readonly StepFile[] =>
  parse(list(stepFileSchema), value, INVALID);

export const parseWorkItemHumanRequestDetails = (value: unknown) =>
  parse(humanRequestSchema, value, INVALID) as unknown as WorkItemHumanRequestDetails;

export const parseWorkItemStopResult = (value: unknown): WorkItemStopResult =>
  parse(stopResultSchema, value, INVALID);

export function parseWorkItemHumanRequestDraft(value: unknown): WorkItemHumanRequestDraft {
  const draft = parse(draftSchema, value, INVALID);
  const answers = parseJson(draft.answers);
  if (!isRecord(answers)) throw new Error(INVALID);
  return { ...draft, answers };
}

export function workItemReexecutionResult(
  response: unknown,
  expected: {
    readonly sourceAttemptId: string;
    readonly workItemId: string;
    readonly executionBackend: WorkExecutionLocation;
  },
): WorkItemRetryResult {
  const { id, workItemId, retryOf, executionBackend } = parse(reexecutionSchema, response, INVALID);
  return workItemId === expected.workItemId &&
    retryOf === expected.sourceAttemptId &&
    executionBackend === expected.executionBackend
    ? { ok: true, attemptId: id, executionBackend: expected.executionBackend }
    : { ok: false, code: "DESKTOP_WORK_EXECUTION_RETRY_SCOPE_INVALID" };
}
