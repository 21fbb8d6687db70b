import { routePath } from "../navigation/routes.ts";
import { defaultProjectListQuery, parseProjectListQuery, type ProjectListQuery } from "./queries.ts";

const PROJECT_PATH =
  /^\/projects\/([\dA-Fa-f]{8}-[\dA-Fa-f]{4}-[1-8][\dA-Fa-f]{3}-[89ABab][\dA-Fa-f]{3}-[\dA-Fa-f]{12})$/;

export const projectIdFromRoute = (route: string): string | undefined =>
  PROJECT_PATH.exec(routePath(route))?.[1];

export function projectListQueryFromParams(params: URLSearchParams): ProjectListQuery {
  const number = (name: string) => Number(params.get(name)) || undefined;
  try {
    return parseProjectListQuery({
      q: params.get("q") ?? undefined,
      statuses: params.get("statuses")?.split(","),
      sort: params.get("sort") ?? undefined,
      page: number("page"),
      pageSize: number("pageSize"),
    });
  } catch {
    return defaultProjectListQuery;
  }
}
