/*
 * Sums token and call counts from a zero start, where a count that is absent adds nothing and one
 * estimated part makes the whole total estimated.
 */
import type { ExecutionUsage } from "./records.ts";

/**
 * Leaves out cacheReadTokens, which addUsage reads as 0.
 */
export const NO_USAGE: ExecutionUsage = {
  inputTokens: 0,
  outputTokens: 0,
  modelCalls: 0,
  toolCalls: 0,
  estimated: false,
};

export const addUsage = (total: ExecutionUsage, added: Partial<ExecutionUsage>): ExecutionUsage => ({
  inputTokens: total.inputTokens + (added.inputTokens ?? 0),
  cacheReadTokens: (total.cacheReadTokens ?? 0) + (added.cacheReadTokens ?? 0),
  outputTokens: total.outputTokens + (added.outputTokens ?? 0),
  modelCalls: total.modelCalls + (added.modelCalls ?? 0),
  toolCalls: total.toolCalls + (added.toolCalls ?? 0),
  estimated: total.estimated || added.estimated === true,
});
