/*
 * Checks that owners sharing one root folder see only their own sessions, and that sessions stored
 * in the root itself reach the first owner who asks. Each test writes session files to a fresh
 * temporary folder and calls the store inside an access context for ann or bob, who differ only in
 * their actor. Calls made outside such a context show what needs a bound owner and what goes by
 * the record alone.
 */
import { expect, test, vi } from "vitest";
import { openStore } from "../../../host/testing/conversationStore.ts";
import { temporaryFolder } from "../../../host/testing/temporaryFolder.ts";
import { LegacyJsonWorkbenchSessionStore } from "../../../host/workbench/store/legacy/jsonStore.ts";
import { migrateRootLegacyWorkbenchSessions } from "../../../host/workbench/store/workbenchSessionStore.ts";
import { conversation, messages } from "../../../shared/testing/conversations.ts";
import { runWithWorkbenchAccess, workbenchOwnerDirectory } from "../../identity/ownerAccess.ts";
import type { WorkbenchSessionStore } from "../sessionStore.ts";
import { OwnerPartitionedWorkbenchSessionStore } from "./ownerPartitionedStore.ts";

const ann = { tenantId: "t1", workspaceId: "w1", actorId: "ann" };
const bob = { ...ann, actorId: "bob" };
const as = <Result>(owner: typeof ann, work: () => Result) =>
  runWithWorkbenchAccess({ owner, loginSessionId: "login" }, work);
const idsOf = async (store: WorkbenchSessionStore, owner: typeof ann) =>
  (await as(owner, () => store.list("w1"))).map(({ id }) => id);

test("an owner reads and writes only their own sessions, even one misplaced in their directory", async () => {
  const root = await temporaryFolder();
  const createStore = (directory: string) => new LegacyJsonWorkbenchSessionStore(directory);
  const store = new OwnerPartitionedWorkbenchSessionStore(root, createStore);
  const ofBob = conversation({ id: "b", ownerScope: bob });
  // As at quit: no owner is bound.
  await store.save(conversation({ id: "a", ownerScope: ann, history: messages(1, 3) }));
  await store.save(ofBob);
  // Written through a plain store on ann's directory, past the owner checks, so that her list and
  // load have a foreign record to leave out.
  await createStore(workbenchOwnerDirectory(root, ann)).save(ofBob);

  expect([await idsOf(store, ann), await idsOf(store, bob)]).toEqual([["a"], ["b"]]);
  expect(await as(ann, () => store.load("b"))).toBeNull();
  expect((await as(ann, () => store.historyPage("a"))).total).toBe(3);
  // Each call is wrapped in a function, so that it starts only when the loop reaches it and its
  // rejection is handled there.
  const refusals = [
    [() => as(ann, () => store.delete("b")), "WORKBENCH_SESSION_NOT_FOUND"],
    [() => as(ann, () => store.historyPage("b")), "WORKBENCH_SESSION_NOT_FOUND"],
    [() => as(ann, () => store.save(ofBob)), "WORKBENCH_OWNER_SCOPE_DENIED"],
    [() => as(ann, () => store.list("w2")), "WORKBENCH_OWNER_SCOPE_DENIED"],
    [() => store.load("a"), "WORKBENCH_OWNER_REQUIRED"],
    [() => store.save(conversation()), "WORKBENCH_OWNER_REQUIRED"],
  ] as const;
  for (const [call, code] of refusals) await expect(call()).rejects.toThrow(code);
});

test("legacy sessions go to the first owner, in one migration that is repeated only after a failure", async () => {
  const root = await temporaryFolder();
  await new LegacyJsonWorkbenchSessionStore(root).save(conversation());
  // Only the first call rejects; later ones run the real migration.
  const migrate = vi.fn(migrateRootLegacyWorkbenchSessions).mockRejectedValueOnce(new Error("DISK_FULL"));
  const store = new OwnerPartitionedWorkbenchSessionStore(root, openStore, migrate);
  const list = (owner: typeof ann) => idsOf(store, owner);
  await expect(list(ann)).rejects.toThrow("DISK_FULL");
  // Both calls start before the retry has finished and share its promise, so the total is two: one
  // failure and one success.
  expect(await Promise.all([list(ann), list(ann)])).toEqual([["s1"], ["s1"]]);
  expect(migrate).toHaveBeenCalledTimes(2);
  // Bob's first list starts a migration of his own, which finds nothing left to take over.
  expect(await list(bob)).toEqual([]);
});
