/*
 * Reads a list's state from URL parameters and tells whether its filter narrows anything. Parsing
 * tests the values against the vocabularies and limits of the search query and falls back field by
 * field instead of throwing. The neutral filter doubles as the list of fields that count as
 * filtering, so sort and view do not.
 */
import { isOneOf, isUuid } from "../validation/values.ts";
import {
  WORK_EXECUTION_FILTERS,
  WORK_MONITOR_SCOPES,
  WORK_MONITOR_SORTS,
  type WorkMonitorQuery,
} from "./monitorQuery.ts";
import { WORK_ITEM_STATUSES, WORK_PRIORITIES } from "./vocabulary.ts";

export const WORK_VIEWS = ["list", "board", "table", "swimlane"] as const;

export type WorkFilter = Pick<
  WorkMonitorQuery,
  "q" | "scope" | "statuses" | "priorities" | "assigneeIds" | "labelIds" | "projectId" | "execution"
>;

/** What a list of work items keeps in its route, each field under its own name. */
export interface WorkListState extends WorkFilter, Pick<WorkMonitorQuery, "sort"> {
  readonly view: (typeof WORK_VIEWS)[number];
  /** Shown beside the list. */
  readonly workItem?: string | undefined;
}

/**
 * The two undefined entries are needed: isWorkFiltered walks the keys of this object, so a field
 * left out here would not count as a filter.
 */
export const NO_WORK_FILTER: WorkFilter = {
  q: "",
  scope: "all",
  statuses: [],
  priorities: [],
  assigneeIds: [],
  labelIds: [],
  projectId: undefined,
  execution: undefined,
};

export const defaultWorkListState: WorkListState = { ...NO_WORK_FILTER, sort: "updated", view: "list" };

/**
 * Compares as text, so lists match by content: [] and undefined both turn into an empty string.
 */
export const isWorkFiltered = (filter: WorkFilter): boolean =>
  (Object.keys(NO_WORK_FILTER) as (keyof WorkFilter)[]).some(
    (name) => String(filter[name] ?? "") !== String(NO_WORK_FILTER[name] ?? ""),
  );

/** Values that the search would refuse are dropped, so an old or edited link still opens. */
export function workListStateFromParams(params: URLSearchParams): WorkListState {
  const all = (name: string) => (params.get(name) ?? "").split(",");
  // Filters before cutting, so malformed ids use up none of the 50 places that the query parser
  // allows a list.
  const ids = (name: string) => all(name).filter(isUuid).slice(0, 50);
  const one = <Value extends string>(name: string, values: readonly Value[]) =>
    values.find((value) => value === params.get(name));
  // Statuses and priorities take the vocabulary's order, which also removes repeats.
  return {
    q: (params.get("q") ?? "").slice(0, 200),
    scope: one("scope", WORK_MONITOR_SCOPES) ?? "all",
    statuses: WORK_ITEM_STATUSES.filter((status) => isOneOf(status, all("statuses"))),
    priorities: WORK_PRIORITIES.filter((priority) => isOneOf(priority, all("priorities"))),
    assigneeIds: ids("assigneeIds"),
    labelIds: ids("labelIds"),
    projectId: ids("projectId")[0],
    execution: one("execution", WORK_EXECUTION_FILTERS),
    sort: one("sort", WORK_MONITOR_SORTS) ?? "updated",
    view: one("view", WORK_VIEWS) ?? "list",
    workItem: ids("workItem")[0]?.toLowerCase(),
  };
}
