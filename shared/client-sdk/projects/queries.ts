import { hasFields, isCount, isOneOf, isRecord, isString, present } from "../validation/values.ts";
import { parseWorkMonitorQuery, type WorkMonitorQuery } from "../workItems/monitorQuery.ts";
import { PROJECT_STATUSES, type ProjectStatus } from "./records.ts";

export const PROJECT_SORTS = ["updated", "name", "created"] as const;

export interface ProjectListQuery {
  readonly q: string;
  /** Empty for all but the archived ones. */
  readonly statuses: readonly ProjectStatus[];
  readonly sort: (typeof PROJECT_SORTS)[number];
  readonly page: number;
  readonly pageSize: number;
}

export const defaultProjectListQuery: ProjectListQuery = {
  q: "",
  statuses: [],
  sort: "updated",
  page: 1,
  pageSize: 20,
};

// No schema: the bridge bundles this parser.
const listFields = {
  q: (value: unknown) => isString(value) && value.length <= 200,
  statuses: (value: unknown) =>
    Array.isArray(value) && value.length <= 4 && value.every((each) => isOneOf(each, PROJECT_STATUSES)),
  sort: (value: unknown) => isOneOf(value, PROJECT_SORTS),
  page: (value: unknown) => isCount(value) && value >= 1,
  pageSize: (value: unknown) => isCount(value) && value >= 1 && value <= 100,
};

/** Missing fields take their defaults. */
export function parseProjectListQuery(value: unknown): ProjectListQuery {
  const query: unknown = isRecord(value) && { ...defaultProjectListQuery, ...present(value) };
  if (!hasFields(query, listFields)) throw new Error("WORK_PROJECT_QUERY_INVALID");
  return query as unknown as ProjectListQuery;
}

/** A project's work is searched like all work. */
export type ProjectWorkQuery = Omit<WorkMonitorQuery, "projectId">;
export const parseProjectWorkQuery: (value: unknown) => ProjectWorkQuery = parseWorkMonitorQuery;
