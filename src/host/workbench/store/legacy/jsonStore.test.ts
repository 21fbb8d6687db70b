/*
 * Tries the old one-file-per-session store on real folders, with a rename that is made to fail,
 * with damaged and unversioned files, and with owners who compete for one record.
 */
import { readFile, writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { workbenchOwnerDirectory } from "../../../../main/identity/ownerAccess.ts";
import { conversation } from "../../../../shared/testing/conversations.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { claimPath } from "./claims.ts";
import { LegacyJsonWorkbenchSessionStore } from "./jsonStore.ts";

const replaceFile = () => Promise.reject(Object.assign(new Error("busy"), { code: "EBUSY" }));

test("a rename that Windows refuses leaves a pending snapshot, which the next save removes", async () => {
  const root = await temporaryFolder();
  const newer = conversation({ id: "a:b", updatedAt: 3 });
  await new LegacyJsonWorkbenchSessionStore(root).save(conversation({ id: "a:b" }));
  const save = (platform: NodeJS.Platform) =>
    new LegacyJsonWorkbenchSessionStore(root, { platform, replaceFile }).save(newer);
  // Elsewhere than on Windows the same error reaches the caller, and no pending snapshot is
  // written.
  await expect(save("linux")).rejects.toThrow("busy");
  await save("win32");

  // A new instance knows of the pending snapshot only from scanning the folder.
  const store = new LegacyJsonWorkbenchSessionStore(root);
  expect(await store.load("a:b")).toMatchObject({ updatedAt: 3 });
  expect(await store.list("w1")).toMatchObject([{ updatedAt: 3 }]);
  // This store renames for real, so the record reaches its place and the pending copy becomes
  // outdated.
  await store.save(newer);
  expect(await store.names()).toEqual(["a%3Ab.json"]);
});

test("a damaged file counts as missing, and a record without a schema version is archived once", async () => {
  const store = new LegacyJsonWorkbenchSessionStore(await temporaryFolder());
  await writeFile(store.path("s1"), "{");
  expect(await store.load("s1")).toBeNull();
  // The second round finds an archive in place and leaves it alone, so the first text survives.
  for (const text of ['{"id":"first"}', '{"id":"second"}']) {
    await writeFile(store.path("s1"), text);
    await store.save(conversation());
  }
  expect(await readFile(`${store.path("s1")}.legacy-v1`, "utf8")).toBe('{"id":"first"}');
});

test("the first claim stands, and a damaged one fails", async () => {
  const root = await temporaryFolder();
  const store = new LegacyJsonWorkbenchSessionStore(root);
  await store.save(conversation());
  const claim = async (actorId: string) => {
    const owner = { tenantId: "t1", workspaceId: "w2", actorId };
    await store.claimLegacy(owner);
    return new LegacyJsonWorkbenchSessionStore(workbenchOwnerDirectory(root, owner)).list("w2", owner);
  };
  // Ann's second call is no repeat of the last signature, which was Bob's, so it runs in full and
  // still yields one record.
  expect([await claim("ann"), await claim("bob"), await claim("ann")]).toMatchObject([[{}], [], [{}]]);
  await writeFile(claimPath(root, "s1"), "{");
  // Bob has to ask here: Ann's signature is the remembered one, and her call would return before
  // the claim is read.
  await expect(claim("bob")).rejects.toThrow("WORKBENCH_LEGACY_OWNER_CLAIM_INVALID");
});
