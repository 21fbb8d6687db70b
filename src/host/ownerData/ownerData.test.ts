/*
 * Runs the removal step as a start of the application would, against a test control plane, and
 * checks which files are left in one folder. `computer` signs an account in and returns the
 * helpers for it. The ledger's file, the service and the kept files outlast a `run`, while each
 * run gets a new ledger object and new followers, as after a restart. Workspaces must exist before
 * a `run` that is to remember them.
 */
import { readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { testDesktops } from "../../main/identity/auth/testing/desktops.ts";
import { lazy } from "../../shared/async/lazy.ts";
import type { DesktopAuthState, SignedInState } from "../../shared/identity/authState.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { IdentityFollower } from "../requests/identityFollowers.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { OwnerLedger } from "./ledger.ts";
import type { OwnerData } from "./removal.ts";
import { ownerDataRemoval } from "./start.ts";

/** A signed-in computer with a domain that keeps a file for each workspace. */
async function computer() {
  const desktops = await testDesktops();
  const { plane, client, signIn, start } = desktops;
  const userData = await temporaryFolder();
  const kept = await temporaryFolder();
  const openLedger = () => new OwnerLedger(path.join(userData, "owners.json"), plane.baseUrl());
  let ledger = openLedger();
  // `ledger` is looked up when a deletion is reported, not now, so the report reaches the ledger
  // of the latest run.
  const service = start({ deleted: (identity) => ledger.markDeleted(identity) });
  await service.saveSession(signIn("ann@example.com"));

  /** Starts the application, and returns what tells it of a new state. */
  async function run(...domains: readonly OwnerData[]) {
    const identityFollowers: IdentityFollower[] = [];
    ledger = openLedger();
    const ownerData: OwnerData[] = [
      ...domains,
      ({ workspaceId, accountDeleted }) => [
        path.join(kept, workspaceId),
        ...(accountDeleted ? [path.join(kept, "shared")] : []),
      ],
    ];
    const host = {
      identityFollowers,
      ownerData,
      mainWindow: { page: { evaluate: async () => undefined } },
      // The step asks for two tokens only, so whatever isn't `desktopAuth` can be answered with
      // the ledger.
      use: (token: unknown) => (token === desktopAuth ? { client, service } : lazy(() => ledger)),
    };
    await ownerDataRemoval.run(host as never);
    const follow = async (state: DesktopAuthState) => identityFollowers[0]?.reconcile(state, true);
    // The step queues what earlier runs left before this state, so waiting here covers both.
    await follow(await service.status());
    return { ledger, follow };
  }

  async function work(slug: string): Promise<string> {
    const input = { name: slug, slug, workItemPrefix: "AB" };
    const { currentWorkspaceId = "" } = (await service.createWorkspace(input)) as SignedInState;
    await writeFile(path.join(kept, currentWorkspaceId), "notes");
    return currentWorkspaceId;
  }
  const share = () => writeFile(path.join(kept, "shared"), "memory");
  return { ...desktops, service, work, share, run, left: async () => new Set(await readdir(kept)) };
}

test("what is kept for a workspace goes once it is known to be deleted, and with its account", async () => {
  const { plane, network, service, signIn, signedIn, work, run, left } = await computer();
  const [here, elsewhere, lost, last] = [
    await work("here"),
    await work("elsewhere"),
    await work("lost"),
    await work("last"),
  ];
  // Puts all four workspaces into the ledger. One that was never remembered couldn't be missed
  // later.
  await run();
  const other = await signedIn("ann@example.com");
  await other.deleteWorkspace(elsewhere);
  // Only the membership goes, the workspace still exists. The account misses it just like the
  // deleted one, but its file has to stay.
  plane.sql.run`DELETE FROM memberships WHERE workspace_id = ${lost}`;
  const state = await service.refreshStatus();
  network.isDown = true;
  const { follow } = await run();
  expect(await left()).toEqual(new Set([here, elsewhere, lost, last]));

  network.isDown = false;
  // The same run asks again, since a question that failed without an answer doesn't count as
  // asked.
  await follow(state);
  expect(await left()).toEqual(new Set([here, lost, last]));
  // Deleted from this desktop, it is marked in the ledger at once through the `deleted` callback,
  // and its file goes with the next run.
  await service.deleteWorkspace(here);
  await run();
  expect(await left()).toEqual(new Set([lost, last]));

  await service.logout();
  await run();
  expect(await left()).toEqual(new Set([lost, last]));
  await service.saveSession(signIn("ann@example.com"));
  await other.deleteAccount();
  expect(await service.refreshStatus()).toEqual({ authenticated: false });
  // With the account every record of it becomes "account-deleted", whatever its state was, so the
  // files of `lost` and `last` go as well.
  await run();
  expect(await left()).toEqual(new Set());
});

test("what the workspaces of an account share goes with it, also after the last of them", async () => {
  const { service, share, work, run, left } = await computer();
  const id = await work("only");
  await share();
  await run();
  await service.deleteWorkspace(id);
  await run();
  // The record of the deleted workspace stays as "removed". It is what still leads to the shared
  // file once the account goes.
  expect(await left()).toEqual(new Set(["shared"]));
  await service.deleteAccount();
  await run();
  expect(await left()).toEqual(new Set());
});

test("an account that is deleted elsewhere takes along what a signed-out desktop kept of it", async () => {
  const { network, service, signIn, signedIn, share, work, run, left } = await computer();
  await work("only");
  await share();
  await run();
  await service.logout();
  const other = await signedIn("ann@example.com");
  await run();
  expect((await left()).size).toBe(2);
  await other.deleteAccount();
  network.isDown = true;
  const { follow } = await run();
  expect((await left()).size).toBe(2);
  network.isDown = false;
  await service.saveSession(signIn("ben@example.com"));
  // With ben signed in, ann is an absent account, and the question that got no answer is put
  // again.
  await follow(await service.status());
  expect(await left()).toEqual(new Set());
});

test("a removal that was cut off is finished by a later start", async () => {
  const { service, work, run, left } = await computer();
  const id = await work("gone");
  await work("stays");
  await run();
  await service.deleteWorkspace(id);
  // The failing domain comes first, yet the file of the second one is removed: one of two is left.
  // The record stays open until a run without a failure settles it.
  const failing = await run(() => Promise.reject(new Error("EBUSY")));
  expect((await left()).size).toBe(1);
  expect(await failing.ledger.deleted()).toHaveLength(1);
  expect(await (await run()).ledger.deleted()).toEqual([]);
});
