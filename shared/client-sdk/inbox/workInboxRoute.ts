/*
 * Translates between the inbox route's parameters and a `WorkInboxQuery`. Reading is strict and
 * throws on a bad value; `parseInboxRoute` wraps it, repairs what it can and otherwise falls back
 * to defaults. Writing leaves out defaults, which reading puts back.
 */
import { parseRoute } from "../navigation/routes.ts";
import { isUuid } from "../validation/values.ts";
import {
  DEFAULT_WORK_INBOX_PAGE_SIZE,
  parseWorkInboxQuery,
  WORK_INBOX_SCOPES,
  type WorkInboxQuery,
} from "./workInboxQuery.ts";

/**
 * An empty parameter counts as missing, but "page=0" is text that isn't empty, so it reaches the
 * parser as 0 and makes it throw.
 */
export function workInboxQueryFromParams(params: URLSearchParams): WorkInboxQuery {
  const notificationId = params.get("selected");
  return parseWorkInboxQuery({
    scope: params.get("scope") || "all",
    q: params.get("q") ?? "",
    statuses: (params.get("statuses") ?? "").split(",").filter(Boolean),
    needsResponse: params.get("needsResponse") === "true",
    sort: params.get("sort") || "recent",
    page: Number(params.get("page") || 1),
    pageSize: Number(params.get("pageSize") || DEFAULT_WORK_INBOX_PAGE_SIZE),
    ...(notificationId !== null && { notificationId }),
  });
}

/** The route keeps its scope and its other parameters. */
export function workInboxQueryHref(route: string, query: WorkInboxQuery): string {
  // The base only allows a relative route to be parsed and doesn't reach the result; neither does
  // a hash.
  const { pathname, searchParams } = new URL(route, "https://route.invalid");
  // A page number belongs to its scope: page 3 of "all" is dropped when the query asks for
  // "mentioned".
  const keepsPage = (searchParams.get("scope") || "all") === query.scope && query.page > 1;
  // An empty text removes the parameter. What is left out must match the defaults of
  // `workInboxQueryFromParams`, or the link would read back as another query.
  const values = {
    q: query.q,
    statuses: query.statuses.join(","),
    needsResponse: query.needsResponse ? "true" : "",
    sort: query.sort === "recent" ? "" : query.sort,
    page: keepsPage ? String(query.page) : "",
    pageSize: query.pageSize === DEFAULT_WORK_INBOX_PAGE_SIZE ? "" : String(query.pageSize),
  };
  for (const [name, value] of Object.entries(values)) {
    if (value === "") searchParams.delete(name);
    else searchParams.set(name, value);
  }
  return searchParams.size === 0 ? pathname : `${pathname}?${searchParams.toString()}`;
}

/** Whatever the route says, the inbox opens. */
export function parseInboxRoute(route: string) {
  const { searchParams: params, hash } = parseRoute(route);
  const uuid = (name: string) => [params.get(name)].find(isUuid)?.toLowerCase();
  const scope = WORK_INBOX_SCOPES.find((each) => each === params.get("scope")) ?? "all";
  // An unknown scope or malformed "selected" is repaired before parsing, so that it doesn't cost
  // the other filters.
  const known = new URLSearchParams({ ...Object.fromEntries(params), scope });
  if (!uuid("selected")) known.delete("selected");
  let query: WorkInboxQuery;
  try {
    query = workInboxQueryFromParams(known);
  } catch {
    // Any other bad value, such as "pageSize=500", resets everything except the scope.
    query = workInboxQueryFromParams(new URLSearchParams({ scope }));
  }
  // The ids come from the route itself, so they survive that reset. A drawer item alone doesn't
  // open the mobile detail.
  return {
    query,
    hash,
    workItemId: uuid("workItem"),
    commentId: uuid("commentId"),
    drawerWorkItemId: uuid("drawerWorkItem"),
    mobileDetailOpen: (uuid("workItem") ?? uuid("selected")) !== undefined,
  };
}
