import { WORKSPACE_MODEL_PROVIDERS } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type {
  WorkbenchContextBreakdown,
  WorkbenchContextUsage,
  WorkbenchModelSelection,
} from "@corvane/client-sdk/workbench/models.ts";
import {
  boolean,
  boundedContextPercentage,
  boundedInteger,
  boundedNumber,
  boundedString,
  invalidSession,
  oneOf,
  optional,
  positiveInteger,
  record,
} from "./storedValues.ts";

export function parseStoredModel(value: unknown): WorkbenchModelSelection {
  const { provider, model } = record(value);
  return {
    provider: oneOf(boundedString(provider, 40).toUpperCase(), WORKSPACE_MODEL_PROVIDERS),
    model: boundedString(model, 300),
  };
}

const count = (value: unknown) => boundedInteger(value, 0);

export function parseStoredContextBreakdown(value: unknown, usedTokens: number): WorkbenchContextBreakdown {
  const members = record(value);
  const breakdown = {
    systemPromptTokens: count(members["systemPromptTokens"]),
    toolsAndAgentsTokens: count(members["toolsAndAgentsTokens"]),
    conversationTokens: count(members["conversationTokens"]),
    connectorsAndMcpTokens: count(members["connectorsAndMcpTokens"]),
    skillsTokens: count(members["skillsTokens"]),
  };
  const sum = Object.values(breakdown).reduce((total, tokens) => total + tokens, 0);
  return sum === usedTokens ? breakdown : invalidSession();
}

export function parseStoredContextUsage(value: unknown): WorkbenchContextUsage {
  const members = record(value);
  const limitTokens = boundedInteger(members["limitTokens"], 1000);
  const usedTokens = boundedInteger(members["usedTokens"], 0, limitTokens);
  const remainingTokens = limitTokens - usedTokens;
  if (members["remainingTokens"] !== remainingTokens) invalidSession();
  return present({
    model: optional(members["model"], parseStoredModel),
    observedAt: optional(members["observedAt"], positiveInteger),
    usedTokens,
    limitTokens,
    remainingTokens,
    usedPercent: boundedContextPercentage(members["usedPercent"]),
    remainingPercent: boundedInteger(members["remainingPercent"], 0, 100),
    breakdown: optional(members["breakdown"], (given) => parseStoredContextBreakdown(given, usedTokens)),
    breakdownEstimated: optional(members["breakdownEstimated"], boolean),
    autoCompactTokenLimit: optional(members["autoCompactTokenLimit"], (given) =>
      boundedInteger(given, 0, limitTokens),
    ),
    autoCompactEnabled: optional(members["autoCompactEnabled"], boolean),
    autoCompactThresholdPercent: optional(members["autoCompactThresholdPercent"], (given) =>
      boundedInteger(given, 50, 95),
    ),
    estimationScale: optional(members["estimationScale"], (given) => boundedNumber(given, 0.5, 4)),
    estimated: boolean(members["estimated"]),
  });
}
