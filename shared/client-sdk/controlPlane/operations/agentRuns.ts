/*
 * Declares the calls that start runs of agents and digital employees, list runs and schedules,
 * report token usage and model health, prepare an employee's context and evaluate a reply. Paths
 * and the leading arguments come from the worker declarations, so each operation names its tenant
 * and workspace and is checked against both. The three ways to start a run go through one helper
 * and thus share body, size limit and retry behaviour.
 */
import * as z from "zod/mini";
import {
  REPLY_PURPOSES,
  type AgentRunPage,
  type AgentRunQuery,
  type AgentRunStart,
  type EmployeeSchedule,
  type ModelHealth,
  type ReplyEvaluation,
  type WorkerTokenUsage,
} from "../../agents/activity.ts";
import type { Page, PageQuery } from "../../agents/directory.ts";
import {
  MAX_AGENT_ATTACHMENTS,
  MAX_AGENT_PROMPT_LENGTH,
  MAX_EMPLOYEE_BRIEF_LENGTH,
} from "../../agents/limits.ts";
import { invocationContextSchema } from "../../agents/schemas.ts";
import { boundedString, count, filled, line, list, typedWords, uuid } from "../../validation/schemas.ts";
import { workbenchApprovalPolicies } from "../../workbench/sessions.ts";
import { body, operation, query } from "../operation.ts";
import { AGENT, EMPLOYEE, worker, WORKER } from "./agents.ts";

/**
 * 4,194,304 bytes, four times the default for a body. An evaluation may hold three texts of
 * `MAX_AGENT_PROMPT_LENGTH` each, and a character can take several bytes, so check this limit when
 * raising that one.
 */
const MAX_PROMPT_BYTES = 4 * 1024 * 1024;
/**
 * Four times `DEFAULT_TIMEOUT_MS`: with the default, a client would give up on a slow model after
 * 30 seconds. A caller can still override it with `CallOptions.timeoutMs`.
 */
const MODEL_CALL_TIMEOUT_MS = 120_000;

/**
 * The version that the caller saw travels in the body as `expectedVersion`, since starting a run
 * takes no `entityTag`.
 */
const startSchema = z.lazy(() =>
  z.object({
    prompt: filled(MAX_AGENT_PROMPT_LENGTH),
    userText: typedWords(MAX_AGENT_PROMPT_LENGTH),
    /** Whether others than the member read the answer, or an outside service gets it. Without a word they do. */
    isReadByOthers: z.optional(z.boolean()),
    /** The workbench conversation that it belongs to, if any, and is deleted with. */
    conversationId: z.optional(line(256, 1)),
    approvalPolicy: z.optional(z.enum(workbenchApprovalPolicies)),
    expectedVersion: count,
    attachmentIds: z.optional(list(uuid, MAX_AGENT_ATTACHMENTS)),
  }),
);

export type RunStartRequest = z.infer<typeof startSchema>;

/** Runs on the member's default runtime. */
const start = <const Path extends `/${string}`>(path: Path) =>
  operation(`POST ${path}`, ...worker, body(startSchema))
    .creates()
    .maxBody(MAX_PROMPT_BYTES)
    .returns<AgentRunStart>();

/**
 * Unlike `taskBrief` below, the three texts have no minimum length, so a reply without evidence
 * can be sent with an empty string.
 */
const evaluationSchema = z.lazy(() =>
  z.object({
    query: boundedString(MAX_AGENT_PROMPT_LENGTH),
    answer: boundedString(MAX_AGENT_PROMPT_LENGTH),
    evidence: boundedString(MAX_AGENT_PROMPT_LENGTH),
    purpose: z.enum(REPLY_PURPOSES),
    invocation: z.optional(invocationContextSchema),
  }),
);

export type ReplyEvaluationRequest = z.infer<typeof evaluationSchema>;

/**
 * Serves both context operations. Nothing in the body says who reads the answer: the caller
 * decides that by the method it picks.
 */
const contextSchema = z.lazy(() =>
  z.object({
    runId: uuid,
    taskBrief: boundedString(MAX_EMPLOYEE_BRIEF_LENGTH, 1),
    invocation: z.optional(invocationContextSchema),
  }),
);

/**
 * The same shape from both context operations, so callers can treat the results alike.
 */
interface EmployeeContext {
  readonly snapshotId: string;
  readonly runId: string;
  readonly renderedContext: string;
}

/**
 * The runs are started with `creates()`, so a client adds an idempotency key and a retry gets the
 * first response again; the other POSTs here have no such key by default. "check" matches no
 * placeholder and therefore travels as a query parameter. Model health is a POST that viewers may
 * call, which takes the explicit role.
 */
export const agentRunOperations = {
  startAgentTestV1: start(`${AGENT}/tests`),
  startAgentRunV1: start(`${AGENT}/runs`),
  startDigitalEmployeeRunV1: start(`${EMPLOYEE}/runs`),
  listWorkerRunsV1: operation(
    `GET ${WORKER}/runs`,
    ...worker,
    query<AgentRunQuery>(),
  ).returns<AgentRunPage>(),
  listDigitalEmployeeSchedulesV1: operation(
    `GET ${EMPLOYEE}/schedules`,
    ...worker,
    query<PageQuery>(),
  ).returns<Page<EmployeeSchedule>>(),
  digitalEmployeeTokenUsage: operation(
    `GET ${EMPLOYEE}/token-usage`,
    ...worker,
    query<{ readonly from: string; readonly to: string }>(),
  ).returns<WorkerTokenUsage>(),
  digitalEmployeeModelHealth: operation(`POST ${EMPLOYEE}/model-health`, ...worker, "check")
    .role("VIEWER")
    .timeout(MODEL_CALL_TIMEOUT_MS)
    .returns<ModelHealth>(),
  /** The employee's memory and the knowledge that fits the brief, as far as the caller may recall them. */
  prepareWorkbenchDigitalEmployeeContextV1: operation(
    `POST ${EMPLOYEE}/workbench-context`,
    ...worker,
    body(contextSchema),
  ).returns<EmployeeContext>(),
  /** The same where others read the answer: without what the employee knows for some members only. */
  prepareOpenDigitalEmployeeContextV1: operation(
    `POST ${EMPLOYEE}/open-context`,
    ...worker,
    body(contextSchema),
  ).returns<EmployeeContext>(),
  evaluateEmployeeReplyV1: operation(`POST ${EMPLOYEE}/reply-evaluations`, ...worker, body(evaluationSchema))
    .maxBody(MAX_PROMPT_BYTES)
    .timeout(MODEL_CALL_TIMEOUT_MS)
    .returns<ReplyEvaluation>(),
};
