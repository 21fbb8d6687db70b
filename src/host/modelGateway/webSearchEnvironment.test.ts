/*
 * Checks the search variables built for an agent's environment, using a resolver that has no key
 * for one provider.
 */
import { expect, test } from "vitest";
import { workspaceWebSearchEnvironment } from "./webSearchEnvironment.ts";

test("a workspace's keys for searching the web take the place of whatever was inherited", async () => {
  const resolver = {
    resolveWebSearchCredential: async (workspaceId: string, provider: string) =>
      provider === "DEEPSEEK" ? undefined : `${workspaceId}-key`,
    resolveCustomWebSearchConnections: async () => [{ id: "own" }],
    listWebSearchServices: async () => undefined,
  };
  // The comparison is exact, so a variable that is left out fails as surely as a wrong one.
  const none = { BOCHA_API_KEY: "", DEEPSEEK_SEARCH_API_KEY: "", BRAVE_SEARCH_API_KEY: "" };
  expect(await workspaceWebSearchEnvironment(resolver, "w1")).toEqual({
    ...none,
    BOCHA_API_KEY: "w1-key",
    BRAVE_SEARCH_API_KEY: "w1-key",
    CORVANE_CUSTOM_WEB_SEARCH: '[{"id":"own"}]',
  });
  const empty = { ...none, CORVANE_CUSTOM_WEB_SEARCH: "[]" };
  // Without a workspace or a resolver, each key is "" and the custom list is "[]".
  expect(await workspaceWebSearchEnvironment(resolver, undefined)).toEqual(empty);
  expect(await workspaceWebSearchEnvironment(undefined, "w1")).toEqual(empty);
});
