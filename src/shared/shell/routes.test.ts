/*
 * Runs desktopRecoveryRoute over a table whose second column holds either the path and query that
 * come back or the message of the error thrown.
 */
import { expect, test } from "vitest";
import { desktopRecoveryRoute } from "./routes.ts";

test.each([
  ["/work?a=1#part", "/work?a=1"],
  ["/work/a b", "/work/a%20b"],
  ["work", "TAB_ROUTE_INVALID"],
  ["//host/path", "TAB_ROUTE_INVALID"],
  ["/\t/host/path", "TAB_ROUTE_INVALID"],
  ["/C%3A/app", "TAB_ROUTE_INVALID"],
  ["/a/%2E%2e/b", "TAB_ROUTE_INVALID"],
  ["/a?next=/../b", "TAB_ROUTE_INVALID"],
  ["/a%zz", "TAB_ROUTE_INVALID"],
  ["/a?Access-Token=1", "TAB_ROUTE_SECRET_DENIED"],
  ["/a?tokens=1", "/a?tokens=1"],
])("%s is kept as %s", (route, outcome) => {
  let result: string;
  try {
    result = desktopRecoveryRoute(route);
  } catch (failure) {
    // A refusal becomes a plain string, so one assertion serves both outcomes.
    result = (failure as Error).message;
  }
  expect(result).toBe(outcome);
});
