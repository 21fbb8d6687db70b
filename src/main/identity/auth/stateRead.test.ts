/*
 * Tests how the signed-in state is read: the name shown, workspaces that get disabled, and which
 * workspaces are requested again. Each test gets its desktops from `withWorkspaces`, then changes
 * the plane's tables by SQL without the desktop knowing, or sets the answer to a coming request
 * with `network.next`. `refreshStatus` is called where a new read is wanted, and `status` where
 * the cache is part of the question.
 */
import { expect, test } from "vitest";
import type { SignedInState } from "../../../shared/identity/authState.ts";
import { lost, testDesktops } from "./testing/desktops.ts";

/** A desktop whose account has these workspaces, the last of them current. */
async function withWorkspaces(...slugs: string[]) {
  const desktops = await testDesktops();
  const desktop = await desktops.signedIn("lin.mei@example.com");
  // One after the other, as the last one is meant to be current; in parallel the order would be
  // left to chance.
  for (const slug of slugs) await desktop.createWorkspace({ name: slug, slug, workItemPrefix: "WI" });
  const { workspaces } = (await desktop.status()) as SignedInState;
  // Looks in the list that was read once above, whereas `slugsOf` refreshes the state at each
  // call.
  const idOf = (slug: string) => workspaces.find((each) => each.slug === slug)?.id ?? "";
  const slugsOf = async () =>
    ((await desktop.refreshStatus()) as SignedInState).workspaces.map(({ slug }) => slug);
  return { ...desktops, desktop, idOf, slugsOf };
}

test("an account without a name is called by its address, and by something when nothing is known", async () => {
  const { plane, client, network, desktop, idOf } = await withWorkspaces("design");
  // Without a WHERE clause, so no profile row keeps a name that could be shown instead.
  plane.sql.run`UPDATE profiles SET display_name = ''`;
  const names = async () => {
    const { displayName, email } = (await desktop.refreshStatus()) as SignedInState;
    return { displayName, email };
  };
  expect(await names()).toEqual({ displayName: "lin.mei", email: "lin.mei@example.com" });
  const directory = `/v1/workspaces/${idOf("design")}/member-directory`;
  // With the directory lost there is neither a member name nor an address, which leaves the
  // translated text. `toEqual` lets the undefined `email` pass as absent.
  network.next(directory, lost);
  expect(await names()).toEqual({ displayName: "当前账号" });
  const { actorId, accessToken } = await desktop.requireSession();
  const { version } = await client.getProfileV1(accessToken);
  await client.updateUserV1(`"${version}"`, actorId, { displayName: "林梅" }, accessToken);
  // Lost once more, so that the name can come from nowhere but the profile that was just updated.
  network.next(directory, lost);
  expect(await names()).toEqual({ displayName: "林梅" });
});

test("a workspace that is disabled is no longer there, also when it goes while the state is read", async () => {
  const { plane, network, desktop, idOf, slugsOf } = await withWorkspaces("first", "second");
  const disable = (slug: string) => plane.sql.run`UPDATE workspaces SET disabled = 1 WHERE slug = ${slug}`;
  // The workspace goes while its profile is being answered, after the memberships and the
  // workspace itself were accepted. This is the last stage of a read at which it can still turn
  // out to be gone.
  network.next(`/v1/workspaces/${idOf("second")}/profile`, () => {
    disable("second");
    return Response.json({ code: "WORKSPACE_DISABLED" }, { status: 403 });
  });
  expect(await desktop.refreshStatus()).toMatchObject({ currentWorkspaceId: idOf("first") });
  expect(await slugsOf()).toEqual(["first"]);
  disable("first");
  // Losing the last workspace is no failure: the state is still read, without a current workspace.
  expect(await desktop.refreshStatus()).not.toHaveProperty("currentWorkspaceId");
});

test("only workspaces that have changed are read again", async () => {
  const { plane, network, wait, desktop, idOf } = await withWorkspaces("first", "second", "third");
  const readAgain = async () => {
    const count = () =>
      ["first", "second", "third"].map((slug) => network.count(`/v1/workspaces/${idOf(slug)}`));
    const before = count();
    // Time has to pass first, or `status` could answer from its cache and the zeros would prove
    // nothing.
    wait(30_000);
    await desktop.status();
    return count().map((now, index) => now - (before[index] ?? 0));
  };
  expect(await readAgain()).toEqual([0, 0, 0]);
  // `first` gets a new version, and for `third` the statement sets nothing but the role. Either
  // difference is enough for a new read, while `second` is taken from what is known.
  plane.sql.run`UPDATE workspaces SET name = 'New', version = version + 1 WHERE slug = 'first'`;
  plane.sql.run`UPDATE memberships SET role = 'ADMIN' WHERE workspace_id = ${idOf("third")}`;
  expect(await readAgain()).toEqual([1, 0, 1]);
});

test("what another desktop has just gained and renamed is there once the cached state has expired", async () => {
  const { plane, desktop, signedIn } = await withWorkspaces("first");
  const names = async () => ((await desktop.status()) as SignedInState).workspaces.map(({ name }) => name);
  const other = await signedIn("lin.mei@example.com");
  await other.createWorkspace({ name: "Second", slug: "second", workItemPrefix: "WI" });
  plane.sql.run`UPDATE workspaces SET name = 'New', version = version + 1 WHERE slug = 'first'`;
  // The cached state still answers, so neither the new name nor the second workspace shows yet.
  expect(await names()).toEqual(["first"]);
  await desktop.expireStatus();
  expect(await names()).toEqual(["New", "Second"]);
});
