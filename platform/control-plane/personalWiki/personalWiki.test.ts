/*
 * Checks through the client that a member's wiki pages stay hidden from another member of the
 * workspace, and that an update based on an old time is refused.
 */
import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { addPersonalWikiPage } from "./personalWiki.ts";

test("a member's pages are their own, and no update overwrites another", async () => {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  const viewer = addMember("VIEWER", "viewer@example.com");
  const content = {
    fileId: "f",
    title: "Plan",
    summary: "",
    bodyMarkdown: "old",
    sourceName: "plan.txt",
    mediaType: "text/plain",
    status: "READY",
  };
  // The viewer owns this page. The scope's own token belongs to a different member of the same
  // workspace.
  const { id, updatedAt } = addPersonalWikiPage(plane, { workspaceId, actorId: viewer.actorId }, content);
  const list = async (token: string) =>
    (await client.getPersonalWikiSnapshotV1(tenantId, workspaceId, "", token)).pages.length;
  expect([await list(viewer.accessToken), await list(accessToken)]).toEqual([1, 0]);
  // A page of somebody else answers like one that does not exist.
  await expect(client.getPersonalWikiPageV1(tenantId, workspaceId, id, accessToken)).rejects.toMatchObject({
    status: 404,
  });

  const update = (bodyMarkdown: string, expectedUpdatedAt: string) =>
    client.updatePersonalWikiPageV1(
      tenantId,
      workspaceId,
      id,
      { title: "Plan", bodyMarkdown, expectedUpdatedAt },
      viewer.accessToken,
    );
  const updated = await update("new", updatedAt);
  // The first update gave the page a later time, so the original one no longer matches.
  await expect(update("late", updatedAt)).rejects.toMatchObject({ status: 409 });
  // The source name was not sent with the update and is kept from the stored page.
  expect(updated).toMatchObject({ bodyMarkdown: "new", sourceName: "plan.txt" });
  await client.deletePersonalWikiPageV1(tenantId, workspaceId, id, viewer.accessToken);
  expect(await list(viewer.accessToken)).toBe(0);
});
