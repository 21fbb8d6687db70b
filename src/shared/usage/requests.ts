/*
 * Declares the two usage requests: a report described by one query record, and a workspace's
 * statistics for a range of days, optionally for one project.
 */
import type { UsageReport } from "@corvane/client-sdk/usage/report.ts";
import type { UsageReportQuery } from "@corvane/client-sdk/usage/reportQuery.ts";
import { hasExactKeys } from "@corvane/client-sdk/validation/values.ts";
import { argument, first, optional, request, requestGroup, text, type Argument } from "../ipc/contract.ts";
import { readField, readRecord, refusePayload } from "../ipc/payload.ts";
import type { WorkspaceUsage } from "./statistics.ts";

/**
 * The type rejects names that are not query fields but does not notice a missing one, so a new
 * field must be added here by hand.
 */
const QUERY_KEYS: readonly (keyof UsageReportQuery)[] = [
  "from",
  "to",
  "zone",
  "module",
  "source",
  "attribution",
  "search",
  "currency",
  "sort",
  "direction",
  "page",
  "pageSize",
  "locale",
  "view",
];

/** The service checks the values. */
const query = argument("query", (payload, name): unknown => {
  const record = readRecord(readField(payload, name));
  // `entityId` is the one key that may be absent. With it the record needs 15 keys, without it 14.
  const keys = Object.hasOwn(record, "entityId") ? [...QUERY_KEYS, "entityId"] : QUERY_KEYS;
  return hasExactKeys(record, keys) ? record : refusePayload();
}) as Argument<UsageReportQuery, unknown>;

const projectId = optional(text("projectId"));
/** No id stands for all projects. */
const filledProjectId: typeof projectId = {
  ...projectId,
  // Only `put` is replaced; the spread keeps the rest of the optional argument.
  put: (payload, id) => projectId.put(payload, id === "" ? undefined : id),
};

export const usageRequests = requestGroup("usage", {
  report: request(text("workspaceId"), first(query)).returns<UsageReport>(),
  load: request(
    text("workspaceId"),
    text("from"),
    text("to"),
    text("zone"),
    filledProjectId,
  ).returns<WorkspaceUsage>(),
});
