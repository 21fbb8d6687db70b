/*
 * Turns the text saved with a directory link back into a view and a scroll position. Both readers
 * start from savedFields, which yields the parsed record or an empty one, and then check the
 * fields one by one, so a bad filter doesn't cost the others. Paging is the exception: page and
 * pageSize are kept or dropped together.
 */
import {
  DIRECTORY_SEGMENTS,
  DIRECTORY_SORTS,
  isDirectoryQuery,
  isModelFilter,
  isRuntimeFilter,
  SQUAD_ROLE_FILTERS,
  type DirectorySegment,
} from "@corvane/client-sdk/agents/directory.ts";
import { isOneOf, isRecord, isString, isUuid, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { Paging } from "../../components/lists/NumberedPagination.tsx";
import type { ScrollPosition } from "../../components/lists/scrollMemory.ts";

/**
 * readDirectoryView returns hidden columns in this order, whatever order they were saved in:
 * ["runs", "x", "group", "runs"] comes back as ["group", "runs"].
 */
export const OPTIONAL_COLUMNS = ["group", "owner", "model", "runtime", "runs", "activity"] as const;
export type OptionalColumn = (typeof OPTIONAL_COLUMNS)[number];

export interface DirectoryFilters {
  readonly query: string;
  readonly segment: DirectorySegment;
  readonly sort: (typeof DIRECTORY_SORTS)[number];
  /** A category for agents, an organization for employees. */
  readonly groupId: string;
  /**
   * An empty list is a valid choice and hides nothing; only a value that is not an array falls
   * back to hiding model and runtime.
   */
  readonly hiddenColumns: readonly OptionalColumn[];
  // Only for agents:
  readonly reversed: boolean;
  readonly runtimeFilter: string;
  readonly modelFilter: string;
  readonly groupBySquad: boolean;
  readonly squadRole: (typeof SQUAD_ROLE_FILTERS)[number];
}

export type DirectoryView = DirectoryFilters & Paging;

export const MAX_QUERY_LENGTH = 100;

function savedFields(text: string | undefined) {
  const saved = parseJson(text ?? "");
  return isRecord(saved) ? saved : {};
}

/** The view that travelled with the link to a squad. Whatever is missing or invalid gets its default. */
export function readDirectoryView(text: string | undefined): DirectoryFilters & Partial<Paging> {
  const { query, segment, sort, groupId, hiddenColumns, page, pageSize, ...saved } = savedFields(text);
  const { reversed, runtimeFilter, modelFilter, groupBySquad, squadRole } = saved;
  // If the check on this pair fails, the result lacks both keys altogether, which is why the
  // return type has them as Partial.
  const paging = { page, pageSize };
  return {
    query: isString(query) ? query.slice(0, MAX_QUERY_LENGTH) : "",
    segment: isOneOf(segment, DIRECTORY_SEGMENTS) ? segment : "ALL",
    sort: isOneOf(sort, DIRECTORY_SORTS) ? sort : "NAME",
    groupId: isUuid(groupId) ? groupId : "",
    hiddenColumns: Array.isArray(hiddenColumns)
      ? OPTIONAL_COLUMNS.filter((id) => hiddenColumns.includes(id))
      : ["model", "runtime"],
    reversed: reversed === true,
    runtimeFilter: isRuntimeFilter(runtimeFilter) ? runtimeFilter : "",
    modelFilter: isModelFilter(modelFilter) ? modelFilter : "",
    groupBySquad: groupBySquad === true,
    squadRole: isOneOf(squadRole, SQUAD_ROLE_FILTERS) ? squadRole : "ALL",
    ...(isDirectoryQuery(paging) && { page: paging.page, pageSize: paging.pageSize }),
  };
}

/**
 * A negative number, NaN or a string such as "40" becomes 0, while 120.5 stays as it is.
 */
const toOffset = (value: unknown) => (typeof value === "number" && value > 0 ? value : 0);

export function readDirectoryScroll(text: string | undefined): ScrollPosition {
  const { scrollTop, scrollLeft } = savedFields(text);
  return { scrollTop: toOffset(scrollTop), scrollLeft: toOffset(scrollLeft) };
}
