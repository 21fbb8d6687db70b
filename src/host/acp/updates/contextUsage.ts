/*
 * Reads the context usage and the compaction reports that an agent runtime sends. Both are closed
 * records, whose keys are checked before their values. A compaction holds two usages, which go
 * through the same usage reader, so a fault in one of them carries the usage error code and not
 * the compaction code.
 */
import { hasOnlyKeys, isRecord, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { parseStoredContextUsage } from "../../../main/workbench/sessions/contextUsage.ts";
import type { WorkbenchContextCompaction } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchContextUsage } from "@corvane/client-sdk/workbench/models.ts";
import { protocolInteger, readProtocolBoolean, readProtocolString, refuse } from "../readers.ts";

const USAGE_INVALID = "WORKBENCH_ACP_CONTEXT_USAGE_INVALID";
const COMPACTION_INVALID = "WORKBENCH_ACP_CONTEXT_COMPACTION_INVALID";

const breakdownKeys = [
  "systemPromptTokens",
  "toolsAndAgentsTokens",
  "conversationTokens",
  "connectorsAndMcpTokens",
  "skillsTokens",
];
/**
 * A key listed here is accepted but need not reach the result: the session tests send
 * `baselineTokens` and expect it to be gone.
 */
const usageKeys = [
  "usedTokens",
  "limitTokens",
  "remainingTokens",
  "usedPercent",
  "remainingPercent",
  "breakdown",
  "breakdownEstimated",
  "autoCompactTokenLimit",
  "autoCompactEnabled",
  "autoCompactThresholdPercent",
  "estimationScale",
  "estimated",
  "baselineTokens",
];

const isClosedRecord = (value: unknown, keys: readonly string[]): value is ValueRecord =>
  isRecord(value) && hasOnlyKeys(value, keys);

/** Reads how full a context window is: as conversations store it, and with nothing beside. */
export function parseContextUsageSource(value: unknown): WorkbenchContextUsage {
  if (!isClosedRecord(value, usageKeys)) return refuse(USAGE_INVALID);
  const { breakdown } = value;
  // The nested record needs a check of its own, so that an extra key inside it is refused too.
  if (breakdown !== undefined && !isClosedRecord(breakdown, breakdownKeys)) return refuse(USAGE_INVALID);
  try {
    // The numbers are judged by the parser for stored conversations. Whatever it throws is
    // replaced by the protocol's own code.
    return parseStoredContextUsage(value);
  } catch {
    return refuse(USAGE_INVALID);
  }
}

const compactionKeys = [
  "operationId",
  "beforeUsage",
  "afterUsage",
  "automatic",
  "reactive",
  "midTurn",
  "attempts",
  "fallback",
  "checkpointOperations",
];

const flag = (value: unknown) => readProtocolBoolean(value, COMPACTION_INVALID);

export function parseCorvaneContextCompaction(value: unknown): WorkbenchContextCompaction {
  if (!isClosedRecord(value, compactionKeys)) return refuse(COMPACTION_INVALID);
  const { operationId, attempts, checkpointOperations } = value;
  // All four flags are required: one left undefined is refused, not taken as false.
  const flags = {
    automatic: flag(value["automatic"]),
    reactive: flag(value["reactive"]),
    midTurn: flag(value["midTurn"]),
    fallback: flag(value["fallback"]),
  };
  // Both usages are required as well, whereas `operationId` may be missing. Attempts run from 1 to
  // 10, so 11 is refused, and checkpoint operations may be 0.
  return present({
    operationId:
      operationId === undefined ? undefined : readProtocolString(operationId, 128, COMPACTION_INVALID),
    beforeUsage: parseContextUsageSource(value["beforeUsage"]),
    afterUsage: parseContextUsageSource(value["afterUsage"]),
    ...flags,
    attempts: protocolInteger(attempts, 1, 10, COMPACTION_INVALID),
    checkpointOperations: protocolInteger(checkpointOperations, 0, 500, COMPACTION_INVALID),
  });
}
