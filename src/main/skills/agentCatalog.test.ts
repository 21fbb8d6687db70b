/*
 * Checks that a request which never settles stops being shared after a while.
 */
import { expect, test, vi } from "vitest";
import { agentCatalog } from "./agentCatalog.ts";
import type { SkillServiceContext, SkillServiceScope } from "./scope.ts";

test("a list that never comes keeps no later conversation from its skills", async () => {
  const catalog = [{ name: "francs" }];
  const listSkillSummariesV1 = vi
    .fn()
    .mockReturnValueOnce(new Promise(() => {}))
    .mockResolvedValue(catalog);
  const client = { listSkillSummariesV1 } as unknown as SkillServiceContext["client"];
  const load = agentCatalog({ client });
  const scope = { actorId: "ann", workspaceId: "acme" } as SkillServiceScope;
  const seen = vi.fn();
  // Early attempts join the hanging request. Once the wait has passed and it is forgotten, a retry
  // starts a second request, which answers.
  await vi.waitFor(() => {
    void load(scope, true).then(seen);
    expect(seen).toHaveBeenCalledWith(catalog);
  });
});
