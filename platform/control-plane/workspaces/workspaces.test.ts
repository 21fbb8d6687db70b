/*
 * Follows accounts through making, selecting, changing, leaving and deleting workspaces, and
 * searches the member directory. Each test starts a control plane of its own, so versions count
 * from the beginning and can be written out. Writes carry the version last seen, in quotes, and
 * much of what is checked is which versions are accepted. States that the tests don't reach
 * through the client, such as a disabled account, are set by SQL.
 */
import { expect, test } from "vitest";
import { startTestControlPlane } from "../testing/controlPlane.ts";
import { joinWorkspace } from "./membership.ts";

const names = { name: "设计团队", slug: "design", workItemPrefix: "DES", avatar: null };
const settings = { name: "设计", slug: "design", workItemPrefix: "DES", description: "", agentContext: "" };

test("a new account makes its first workspace and works on from there", async () => {
  const { client, signIn } = await startTestControlPlane();
  const { accessToken } = signIn("lin.mei@example.com");
  expect(await client.listWorkspacesV1(accessToken)).toEqual({
    recent: [],
    memberships: [],
    canCreateFirstWorkspace: true,
  });
  const { id, version } = await client.createWorkspaceV1(names, accessToken);
  // Two counters: version is the membership's, workspaceVersion the workspace's. Leaving takes the
  // first, updating and deleting the second.
  const membership = { workspaceId: id, role: "OWNER", version: 1, workspaceVersion: 1 };
  // Making a workspace also selects it, hence "current" without a call to select it.
  expect(await client.listWorkspacesV1(accessToken)).toEqual({
    recent: [],
    memberships: [membership],
    current: { workspaceId: id, version: 1 },
  });
  // No one has set a name yet.
  expect(await client.listWorkspaceMembersV1(id, accessToken)).toMatchObject([{ displayName: "lin.mei" }]);

  // The first slug is taken by the workspace just made. "members" belongs to no workspace here and
  // is refused with the same code.
  for (const slug of [names.slug, "members"]) {
    await expect(client.createWorkspaceV1({ ...names, slug }, accessToken)).rejects.toMatchObject({
      code: "WORKSPACE_SLUG_TAKEN",
    });
  }
  expect(await client.updateWorkspaceV1(`"${version}"`, id, settings, accessToken)).toMatchObject({
    name: "设计",
    version: version + 1,
  });
  // The same tag again: the update has moved the version on, so it is out of date now.
  await expect(client.updateWorkspaceV1(`"${version}"`, id, settings, accessToken)).rejects.toMatchObject({
    code: "VERSION_CONFLICT",
  });
  // The refused update has changed nothing, so the version is still one above the first.
  await client.deleteWorkspaceV1(`"${version + 1}"`, id, accessToken);
  expect(await client.listWorkspacesV1(accessToken)).toMatchObject({ canCreateFirstWorkspace: true });
});

test("the account's selection is written on what was seen of it, also after its workspace is gone", async () => {
  const { plane, client, signIn } = await startTestControlPlane();
  const { accessToken } = signIn("lin@example.com");
  // Each creation selects the new workspace, so the selection is at version 1 after this one and
  // at 2 after the next.
  const first = await client.createWorkspaceV1(names, accessToken);
  const second = await client.createWorkspaceV1({ ...names, slug: "second" }, accessToken);
  const select = (id: string, version: number) => client.selectWorkspaceV1(id, `"${version}"`, accessToken);
  // Version 1 was seen before the second workspace was made. With 2 the selection succeeds and
  // moves on to 3.
  await expect(select(first.id, 1)).rejects.toMatchObject({ code: "VERSION_CONFLICT" });
  expect(await select(first.id, 2)).toMatchObject({ id: first.id });

  // The first workspace needs another owner before its maker can leave it.
  joinWorkspace(plane, first.id, signIn("other@example.com").actorId, "OWNER");
  await client.leaveWorkspaceV1(first.id, '"1"', accessToken);
  expect(await client.listWorkspacesV1(accessToken)).not.toHaveProperty("current");
  // Nothing is selected, so 0 is what the account has seen. The counter still goes on from 3 to 4
  // and doesn't start again, so an old tag can't come to fit a new selection.
  await select(second.id, 0);
  expect((await client.listWorkspacesV1(accessToken)).current).toEqual({
    workspaceId: second.id,
    version: 4,
  });

  // Making the third workspace takes the selection to 5. After the deletion 0 is accepted again,
  // and the next selection is 6.
  const third = await client.createWorkspaceV1({ ...names, slug: "third" }, accessToken);
  await client.deleteWorkspaceV1(`"${third.version}"`, third.id, accessToken);
  expect(plane.sql.all`SELECT 1 FROM selections WHERE workspace_id = ${third.id}`).toEqual([]);
  await select(second.id, 0);
  expect((await client.listWorkspacesV1(accessToken)).current?.version).toBe(6);

  // A member is told that the workspace is disabled, not that it doesn't exist.
  plane.sql.run`UPDATE workspaces SET disabled = 1 WHERE id = ${second.id}`;
  await expect(client.getWorkspaceV1(second.id, accessToken)).rejects.toMatchObject({
    code: "WORKSPACE_DISABLED",
  });
});

test("an owner leaves only when another one can still sign in", async () => {
  const { plane, client, signIn } = await startTestControlPlane();
  const { accessToken } = signIn("lin@example.com");
  const other = signIn("other@example.com");
  const { id } = await client.createWorkspaceV1(names, accessToken);
  joinWorkspace(plane, id, other.actorId, "OWNER");
  // The other owner keeps the role but no longer counts, as the view of owners leaves out disabled
  // accounts.
  plane.sql.run`UPDATE accounts SET disabled = 1 WHERE id = ${other.actorId}`;
  // Tried twice with the same tag, which still fits because a refusal leaves the membership's
  // version alone.
  const leave = () => client.leaveWorkspaceV1(id, '"1"', accessToken);
  await expect(leave()).rejects.toMatchObject({ code: "LAST_OWNER_REQUIRED" });
  plane.sql.run`UPDATE accounts SET disabled = 0 WHERE id = ${other.actorId}`;
  await leave();
  // For somebody who has left, the workspace looks like one that never existed.
  await expect(client.getWorkspaceV1(id, accessToken)).rejects.toMatchObject({ code: "WORKSPACE_NOT_FOUND" });
});

test("the member directory finds people by name, initials and address, page by page", async () => {
  const { plane, client, signIn } = await startTestControlPlane();
  const owner = signIn("owner@example.com");
  const { id } = await client.createWorkspaceV1(names, owner.accessToken);
  const ids: Record<string, string> = { owner: owner.actorId };
  // The index makes the addresses m0 to m3, so 李雷 is m1, which the search by address relies on.
  for (const [at, name] of ["王小明", "李雷", "Anna", "王芳"].entries()) {
    const { actorId, accessToken } = signIn(`m${at}@example.com`);
    ids[name] = actorId;
    joinWorkspace(plane, id, actorId, name === "李雷" ? "VIEWER" : "MEMBER");
    // Joining takes over the name that the account has so far, so the names are set afterwards.
    // This also renews the key by which the list is sorted. A new membership is at version 1.
    await client.changeOwnWorkspaceMemberDisplayNameV1(id, '"1"', { displayName: name }, accessToken);
  }
  const find = async (filter: {
    readonly cursor?: string;
    readonly limit?: number;
    readonly page?: number;
    readonly query?: string;
    readonly role?: string;
    readonly actorIds?: string;
    readonly excludeSelf?: string;
    readonly recentIds?: string;
  }) => {
    const { cursor = "", limit = 10, page = 0, query = "", role = "" } = filter;
    const { actorIds = "", excludeSelf = "false", recentIds = "" } = filter;
    const result = await client.listWorkspaceMemberDirectoryV1(
      id,
      cursor,
      limit,
      query,
      role,
      "",
      "true",
      "false",
      page,
      "zh-CN",
      actorIds,
      excludeSelf,
      recentIds,
      "",
      owner.accessToken,
    );
    // toEqual ignores properties that are undefined, so the counts needn't be spelled out below,
    // while a surplus nextCursor would still fail.
    return { ...result, counts: undefined, items: result.items.map(({ displayName }) => displayName) };
  };
  // By pinyin: Anna, Li, owner, Wang Fang, Wang Xiaoming.
  const everybody = ["Anna", "李雷", "owner", "王芳", "王小明"];
  expect(await find({})).toEqual({ items: everybody, total: 5 });
  const first = await find({ limit: 3 });
  expect(first).toEqual({ items: everybody.slice(0, 3), total: 5, nextCursor: expect.any(String) });
  // Reached by cursor and by page alike, since page 2 of size 3 starts at row 3. There is no
  // nextCursor, as 3 + 2 is the total.
  const rest = { items: everybody.slice(3), total: 5 };
  expect(await find({ limit: 3, cursor: first.nextCursor ?? "" })).toEqual(rest);
  expect(await find({ limit: 3, page: 2 })).toEqual(rest);
  // Page 9 would start at row 24. Past the end there are no items, but the total stays right.
  expect(await find({ limit: 3, page: 9 })).toEqual({ items: [], total: 5 });
  // 1e19 is more than a 64-bit integer holds, so it has to be refused as bad input before it gets
  // into SQL.
  for (const filter of [{ page: 1e19 }, { cursor: "1e19" }]) {
    await expect(find(filter)).rejects.toMatchObject({ status: 400 });
  }

  const found = async (filter: Parameters<typeof find>[0]) => (await find(filter)).items;
  expect(await found({ query: "WXM" })).toEqual(["王小明"]);
  expect(await found({ query: "王" })).toEqual(["王芳", "王小明"]);
  expect(await found({ query: "m1@" })).toEqual(["李雷"]);
  expect(await found({ role: "VIEWER" })).toEqual(["李雷"]);
  // Filters add up: two people are asked for, one of them is the caller, and Anna is left.
  expect(await found({ actorIds: `${ids["Anna"]},${ids["owner"]}`, excludeSelf: "true" })).toEqual(["Anna"]);
  // Recent people come in the order given, not by name, and the rest of the page is filled from
  // the usual order, which starts with Anna.
  expect(await found({ recentIds: `${ids["王小明"]},${ids["owner"]}`, limit: 3 })).toEqual([
    "王小明",
    "owner",
    "Anna",
  ]);
});
