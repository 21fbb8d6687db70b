/*
 * Defines the shape of a usage report and infers its static type from the schema, so the two can't
 * drift apart. Turns and agent calls refer to their session by `sessionKeyHash`; the schema also
 * accepts a hash that the `sessions` list doesn't contain.
 */
import * as z from "zod/mini";
import { count, list, sha256Hex, timestamp } from "../validation/schemas.ts";

/**
 * Each number is passed to the list of the same name as its bound.
 */
export const WORKBENCH_USAGE_REPORT_LIMITS = { sessions: 100, turns: 1000, agentCalls: 1000 } as const;

/** Holds no content of a conversation. Facts repeat across reports; their keys identify them. */
export const workbenchUsageReportSchema = z.lazy(() =>
  z.strictObject({
    sessions: list(
      z.strictObject({ sessionKeyHash: sha256Hex, startedAt: timestamp }),
      WORKBENCH_USAGE_REPORT_LIMITS.sessions,
    ),
    turns: list(
      z.strictObject({ sessionKeyHash: sha256Hex, turnSequence: count, occurredAt: timestamp }),
      WORKBENCH_USAGE_REPORT_LIMITS.turns,
    ),
    agentCalls: list(
      z.strictObject({
        sessionKeyHash: sha256Hex,
        callKeyHash: sha256Hex,
        occurredAt: timestamp,
        outcome: z.enum(["SUCCEEDED", "FAILED"]),
      }),
      WORKBENCH_USAGE_REPORT_LIMITS.agentCalls,
    ),
  }),
);

export type WorkbenchUsageReport = z.infer<typeof workbenchUsageReportSchema>;
