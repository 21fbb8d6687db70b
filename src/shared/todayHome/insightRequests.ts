/*
 * Declares the two requests for a conversation's insights, one reading the batches there are and
 * one generating a batch.
 */
import type { TodayInsightBatch } from "@corvane/client-sdk/todayHome/insights.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import { first, oneOf, request, requestGroup, text } from "../ipc/contract.ts";

/**
 * Spread into both requests, so they take the same arguments in the same order; `as const` keeps
 * each position's own type.
 */
const conversation = [
  text("workspaceId"),
  text("sessionId"),
  first(oneOf("locale", supportedLocales)),
] as const;

export const todayInsightsRequests = requestGroup("todayInsights", {
  /** Of every answered turn, newest first. */
  latest: request(...conversation).returns<readonly TodayInsightBatch[]>(),
  /** Of the latest answered turn. */
  generate: request(...conversation).returns<TodayInsightBatch>(),
});
