import * as z from "zod/mini";
import type { TodayBriefEditionKind } from "../../todayHome/briefBatches.ts";
import { TODAY_BRIEF_FAILURE_CODES } from "../../todayHome/briefFailure.ts";
import { boundedString } from "../../validation/schemas.ts";
import { body, header, operation } from "../operation.ts";

/** What a stage has produced. It counts as long as the signature of what went into it is the same. */
export interface TodayBriefCheckpoint {
  readonly signature: string;
  readonly value: unknown;
}

export interface TodayBriefExecutionProgress {
  readonly id: string;
  readonly kind: TodayBriefEditionKind;
  readonly localDate: string;
  readonly status: "running" | "completed" | "failed" | "cancelled";
  /** The number of the current attempt, from 1. */
  readonly attempts: number;
  readonly limits: {
    /** How many cards make an edition. */
    readonly minimumCards: number;
    readonly maximumAttempts: number;
  };
  readonly leaseUntil: string;
}

export interface TodayBriefExecutionState extends TodayBriefExecutionProgress {
  /** By stage. A stage has one: the newer replaces the older. */
  readonly checkpoints: Readonly<Record<string, TodayBriefCheckpoint>>;
}

const stage = boundedString(100, 1);

export const todayBriefExecutionCommand = z.lazy(() =>
  z.discriminatedUnion("action", [
    z.object({
      action: z.literal("checkpoint"),
      stage,
      signature: boundedString(500),
      value: z.unknown(),
    }),
    /** A model is asked once more. */
    z.object({ action: z.literal("repair"), stage }),
    z.object({ action: z.literal("skip"), stage }),
    z.object({
      action: z.literal("failure"),
      stage,
      failure: z.object({
        code: z.enum(TODAY_BRIEF_FAILURE_CODES),
        details: z.record(z.string(), z.unknown()),
      }),
    }),
    z.object({ action: z.literal("renew") }),
    z.object({ action: z.literal("next-attempt") }),
    z.object({ action: z.literal("finish"), status: z.enum(["completed", "failed", "cancelled"]) }),
  ]),
);
export type TodayBriefExecutionCommand = z.infer<typeof todayBriefExecutionCommand>;

/** Responses to commands leave the checkpoints out, which are long. */
export const withBriefProgress = (
  { checkpoints }: Pick<TodayBriefExecutionState, "checkpoints">,
  command: TodayBriefExecutionCommand,
  progress: TodayBriefExecutionProgress,
): TodayBriefExecutionState => ({
  ...progress,
  checkpoints:
    command.action === "checkpoint"
      ? { ...checkpoints, [command.stage]: { signature: command.signature, value: command.value } }
      : checkpoints,
});

const EXECUTION = "/v1/workspaces/{workspaceId}/today/brief-executions/{executionId}";
const lease = header("X-Corvane-Brief-Lease");

/** For the host and the page that compose an edition. All others get TODAY_BRIEF_LEASE_LOST. */
export const todayBriefExecutionOperations = {
  getTodayBriefExecutionV1: operation(
    `GET ${EXECUTION}`,
    "workspaceId",
    "executionId",
    lease,
  ).returns<TodayBriefExecutionState>(),
  updateTodayBriefExecutionV1: operation(
    `POST ${EXECUTION}/updates`,
    "workspaceId",
    "executionId",
    lease,
    body(todayBriefExecutionCommand),
  )
    .role("VIEWER")
    .maxBody(8 * 1024 * 1024)
    .returns<TodayBriefExecutionProgress>(),
};
