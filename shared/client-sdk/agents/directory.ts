import { isSupportedLocale } from "@corvane/localization/locales.ts";
import { absentOr, hasFields, isBoolean, isCount, isOneOf, isString, isUuid } from "../validation/values.ts";
import type { Agent } from "./workers.ts";

/** "DISABLED" holds the archived workers, the others only active ones. */
export const DIRECTORY_SEGMENTS = ["ALL", "MINE", "RUNNING", "DISABLED"] as const;
export type DirectorySegment = (typeof DIRECTORY_SEGMENTS)[number];
export const DIRECTORY_AVAILABILITIES = ["ALL", "BUSY", "ONLINE"] as const;
export const DIRECTORY_SORTS = ["NAME", "ACTIVITY", "RUNS"] as const;

export const SQUAD_ROLE_FILTERS = ["ALL", "LEADER", "MEMBER"] as const;
/** As a filter's runtime or model: the workers that are set to none. */
export const NOT_SET = ":none";

export interface PageQuery {
  /** From 1. */
  readonly page: number;
  readonly pageSize: number;
}

export interface Page<Item> extends PageQuery {
  readonly items: readonly Item[];
  readonly total: number;
  /** At least 1. */
  readonly totalPages: number;
}

export interface DirectoryQuery extends PageQuery {
  /** Searched in name, pinyin initials, role title and description. */
  readonly query?: string | undefined;
  readonly segment?: DirectorySegment | undefined;
  readonly availability?: (typeof DIRECTORY_AVAILABILITIES)[number] | undefined;
  readonly sort?: (typeof DIRECTORY_SORTS)[number] | undefined;
  /** Names from Z, and the least active first. */
  readonly reversed?: boolean | undefined;
  readonly runtimeId?: string | undefined;
  readonly model?: string | undefined;
  readonly locale?: string | undefined;
  /** With its subcategories. */
  readonly categoryId?: string | undefined;
  readonly organizationId?: string | undefined;
  readonly includeDescendants?: boolean | undefined;
  /** Lists a worker once under each of its squads, and those without one last. */
  readonly groupBySquad?: boolean | undefined;
  /** With `groupBySquad`. */
  readonly squadRole?: (typeof SQUAD_ROLE_FILTERS)[number] | undefined;
}

export interface DigitalEmployeeDirectoryQuery extends Omit<DirectoryQuery, "categoryId"> {
  readonly query: string;
  readonly segment: DirectorySegment;
  readonly availability: (typeof DIRECTORY_AVAILABILITIES)[number];
  readonly sort: (typeof DIRECTORY_SORTS)[number];
}

export type PresenceProjection = "AUTHORITATIVE" | "REQUESTER_RUNTIME_READY" | "REQUESTER_RUNTIME_OFFLINE";

export interface DirectorySquad {
  readonly id: string;
  readonly name: string;
  readonly leaderId: string;
}

/** The counts cover all that the caller may see, whatever the query. */
export interface DirectoryPage<Item = Agent> extends Page<Item> {
  readonly counts: Readonly<Record<DirectorySegment, number>>;
  /** Active workers by id. */
  readonly categoryCounts: Readonly<Record<string, number>>;
  readonly organizationCounts: Readonly<Record<string, number>>;
  /** With `groupBySquad`: for each item, the squad under which it is listed. */
  readonly itemSquads?: readonly (DirectorySquad | null)[];
}

const isUpTo = (max: number) => (value: unknown) => isCount(value) && value >= 1 && value <= max;
const isAbsentOrOneOf = (values: readonly string[]) => absentOr((value) => isOneOf(value, values));

export const isRuntimeFilter = (value: unknown): value is string => value === NOT_SET || isUuid(value);
export const isModelFilter = (value: unknown): value is string => isString(value) && value.length <= 200;

export const isDirectoryQuery = (value: unknown): value is DirectoryQuery =>
  hasFields(value, {
    page: isUpTo(1_000_000),
    pageSize: isUpTo(100),
    query: absentOr((text) => isString(text) && text.length <= 100),
    segment: isAbsentOrOneOf(DIRECTORY_SEGMENTS),
    availability: isAbsentOrOneOf(DIRECTORY_AVAILABILITIES),
    sort: isAbsentOrOneOf(DIRECTORY_SORTS),
    reversed: absentOr(isBoolean),
    runtimeId: absentOr(isRuntimeFilter),
    model: absentOr(isModelFilter),
    squadRole: isAbsentOrOneOf(SQUAD_ROLE_FILTERS),
    locale: absentOr(isSupportedLocale),
    categoryId: absentOr(isUuid),
    organizationId: absentOr(isUuid),
    includeDescendants: absentOr(isBoolean),
    groupBySquad: absentOr(isBoolean),
  });

export function parseDirectoryQuery(value: unknown): DirectoryQuery {
  if (!isDirectoryQuery(value)) throw new Error("DIRECTORY_QUERY_INVALID");
  return { ...value };
}
