import { DEFAULT_WORK_INBOX_PAGE_SIZE, parseWorkInboxQuery, type WorkInboxQuery } from "./workInboxQuery.ts";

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
  const { pathname, searchParams } = new URL(route, "https://route.invalid");
  const keepsPage = (searchParams.get("scope") || "all") === query.scope && query.page > 1;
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
