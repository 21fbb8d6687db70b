import {
  DIRECTORY_SEGMENTS,
  DIRECTORY_SORTS,
  isDirectoryQuery,
  type DirectorySegment,
} from "@corvane/client-sdk/agents/directory.ts";
import { isOneOf, isRecord, isString, isUuid, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { Paging } from "../../components/lists/NumberedPagination.tsx";

export interface DirectoryFilters {
  readonly query: string;
  readonly segment: DirectorySegment;
  readonly sort: (typeof DIRECTORY_SORTS)[number];
  /** A category for agents, an organization for employees. */
  readonly groupId: string;
  readonly groupBySquad: boolean;
}

export type DirectoryView = DirectoryFilters & Paging;

export const MAX_QUERY_LENGTH = 100;

/** The view that travelled with the link to a squad. Whatever is missing or invalid gets its default. */
export function readDirectoryView(text: string | undefined): DirectoryFilters & Partial<Paging> {
  const saved = parseJson(text ?? "");
  const { query, segment, sort, groupId, groupBySquad, page, pageSize } = isRecord(saved) ? saved : {};
  const paging = { page, pageSize };
  return {
    query: isString(query) ? query.slice(0, MAX_QUERY_LENGTH) : "",
    segment: isOneOf(segment, DIRECTORY_SEGMENTS) ? segment : "ALL",
    sort: isOneOf(sort, DIRECTORY_SORTS) ? sort : "NAME",
    groupId: isUuid(groupId) ? groupId : "",
    groupBySquad: groupBySquad === true,
    ...(isDirectoryQuery(paging) && paging),
  };
}
