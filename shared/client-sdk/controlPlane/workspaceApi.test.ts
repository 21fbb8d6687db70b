/*
 * Runs workspaceApi on a real client with a stubbed fetch, and checks the requests that come out.
 */
import { expect, test } from "vitest";
import { createControlPlaneClient } from "./client.ts";
import { workspaceApi } from "./workspaceApi.ts";

test("each operation gets tenant, workspace and token where it declares them", async () => {
  const requests: string[] = [];
  const client = createControlPlaneClient({
    baseUrl: "https://api.example.com",
    surface: "desktop",
    fetch: async (url, init) => {
      const { method, headers } = new Request(url, init);
      const sent = [headers.get("If-Match"), headers.get("Authorization")];
      // One line for each request, so that a value in the wrong place shows up in the comparison.
      requests.push([method, new URL(url as string).pathname, ...sent].join(" "));
      return new Response();
    },
  });
  const api = workspaceApi(client, { tenantId: "t", workspaceId: "w", bearer: "key" });
  await api.archiveSquadV1("s", '"7"');
  await api.removeWorkspaceMemberV1("a", '"8"');
  await api.getProfileV1();
  // The double space in the last line is the missing If-Match: headers.get returns null, which
  // join writes as nothing.
  expect(requests).toEqual([
    'POST /v1/tenants/t/workspaces/w/squads/s:archive "7" Bearer key',
    'DELETE /v1/workspaces/w/members/a "8" Bearer key',
    "GET /v1/me  Bearer key",
  ]);
  // The options come first because this call has no values of its own. The rejection must be the
  // abort reason itself, not a wrapped error.
  await expect(api.listSquadsV1({ signal: AbortSignal.abort("stopped") })).rejects.toBe("stopped");
});
