/**
 * Describes what navigation exchanges about work items and projects, namely search hits, recently
 * opened entries and pins, and builds the route that opens one of them. The list of types is the
 * source of the union that all these shapes use.
 */
export const RESOURCE_TYPES = ["WORK_ITEM", "PROJECT"] as const;
export type ResourceType = (typeof RESOURCE_TYPES)[number];

export const MAX_SEARCH_QUERY_LENGTH = 500;
export const MAX_PINS = 200;

export interface ResourceReference {
  readonly id: string;
  readonly type: ResourceType;
  readonly title: string;
}

export interface FoundResource extends ResourceReference {
  readonly snippet: string;
  readonly updatedAt: string;
}

export interface RecentResource extends ResourceReference {
  readonly accessedAt: string;
}

/** `recent` is for an empty query, `results` for any other. */
export interface NavigationSearchResponse {
  readonly results: readonly FoundResource[];
  readonly recent: readonly RecentResource[];
  /** More match than `results` lists. */
  readonly hasMore?: boolean;
}

export interface ResourcePin {
  readonly id: string;
  readonly targetType: ResourceType;
  readonly targetId: string;
  readonly rank: number;
  readonly title: string;
  /** A work item's key, such as "TEAM-12". */
  readonly identifier?: string;
}

export interface PinPosition {
  readonly pinId: string;
  readonly rank: number;
}

/**
 * Types other than "PROJECT" lead to "/issues", so a type added to the list would go there without
 * a compile error. Encoding keeps the id in one segment: "a/b" becomes "a%2Fb".
 */
export const resourceRoute = (type: ResourceType, id: string): string =>
  `${type === "PROJECT" ? "/projects" : "/issues"}/${encodeURIComponent(id)}`;
