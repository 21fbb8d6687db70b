/*
 * Puts old snapshot files into temporary folders, opens stores on them and checks what those
 * stores then list and what is left on disk. The first three tests import from the store's own
 * folder, where a file goes once it has been taken in. The others share out a common folder among
 * owners, each with a store in a directory of their own, and there the files stay. The stores do
 * their import when they are used, so files are often written after a store was opened.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { workbenchOwnerKey } from "@corvane/client-sdk/identity/sessionScope.ts";
import { workbenchOwnerDirectory } from "../../../../main/identity/ownerAccess.ts";
import { conversation, message, messages } from "../../../../shared/testing/conversations.ts";
import { openStore } from "../../../testing/conversationStore.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import {
  migrateRootLegacyWorkbenchSessions,
  type SqliteJsonlWorkbenchSessionStore,
} from "../workbenchSessionStore.ts";

/**
 * Its third group starts with 7 and its fourth with 8, so it fits the strict pattern for temporary
 * files as well as the looser one for pending files.
 */
const uuid = "0198a1b2-0000-7000-8000-000000000001";
const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };
const other = { ...owner, actorId: "a2" };

/**
 * A string is written as it stands, which lets a test plant damaged content; everything else
 * becomes JSON.
 */
function write(root: string, files: Readonly<Record<string, unknown>>): void {
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(path.join(root, name), typeof content === "string" ? content : JSON.stringify(content));
  }
}

const titles = async (store: SqliteJsonlWorkbenchSessionStore) =>
  (await store.list("w1")).map(({ title }) => title);

test("a store takes over what older releases left in its folder", async () => {
  const root = await temporaryFolder();
  const numberedTwice = [message(1), message(1), message(2)];
  // The first two names both decode to the id s:1, and the pending record wins with 6.5 over 5.
  // The name with 17 but no uuid does not fit the pattern for pending files, so it is not read as
  // a snapshot.
  write(root, {
    "s%3A1.json": conversation({ id: "s:1", title: "old", updatedAt: 5 }),
    [`s%3A1.json.17.${uuid}.pending.json`]: conversation({ id: "s:1", title: "new", updatedAt: 6.5 }),
    "s2.json": conversation({ id: "s2", title: "second", updatedAt: 4, history: numberedTwice }),
    "s2.json.17.pending.json": "no snapshot",
    [`s2.json.${uuid}.tmp`]: "stale",
    [`s3.json.${uuid}.tmp`]: "being written",
  });
  // In seconds, as utimesSync takes it. Twenty-five hours lie past the limit of 24, so this
  // temporary file is stale, while that of s3 is fresh and has to stay.
  const yesterday = Date.now() / 1000 - 25 * 60 * 60;
  utimesSync(path.join(root, `s2.json.${uuid}.tmp`), yesterday, yesterday);
  const store = openStore(root);
  expect(await titles(store)).toEqual(["new", "second"]);
  // The repeated number makes the import count anew: max(1, 1), max(1, 2) and max(2, 3) give 1, 2,
  // 3.
  expect((await store.load("s2"))?.history.map(({ sequence }) => sequence)).toEqual([1, 2, 3]);
  const files = readdirSync(root).filter((name) => name.includes(".json"));
  expect(files.toSorted()).toEqual(["s2.json.17.pending.json", `s3.json.${uuid}.tmp`]);
  const backups = path.join(root, "legacy-backups-v1");
  // Both files of s:1 and the one of s2 are copied, for the copy is made on reading, before it is
  // known which snapshot is the newest.
  expect(readdirSync(backups)).toHaveLength(3);

  await store.close();
  // Closing the store lets its next use import again. With 3 against the stored 4 this file
  // changes nothing, yet it is removed like one that was saved.
  write(root, { "s2.json": conversation({ id: "s2", title: "older", updatedAt: 3 }) });
  expect(await titles(store)).toEqual(["new", "second"]);
  expect(existsSync(path.join(root, "s2.json"))).toBe(false);
  await store.delete("s:1");
  // Both backups of s:1 go with the conversation, since their names decode to its id.
  expect(readdirSync(backups)).toEqual(["s2.json"]);
});

test("a damaged snapshot fails every use of the store until it is mended", async () => {
  const root = await temporaryFolder();
  write(root, { "s1.json": "{", "s2.json": conversation({ id: "s2", title: "second" }) });
  const store = openStore(root);
  await expect(titles(store)).rejects.toThrow("WORKBENCH_SESSION_LEGACY_IMPORT_FAILED");
  // The intact s2 is out of reach too: all snapshots are read before the first is saved, so one
  // damaged file stops the whole import.
  await expect(store.load("s2")).rejects.toThrow("WORKBENCH_SESSION_LEGACY_IMPORT_FAILED");
  write(root, { "s1.json": conversation({ title: "mended" }) });
  expect(await titles(store)).toEqual(["mended", "second"]);
  expect(existsSync(path.join(root, "s1.json"))).toBe(false);
});

test("a snapshot stays as long as the store cannot take it in", async () => {
  const root = await temporaryFolder();
  const store = openStore(root);
  await store.save(conversation());
  await store.close();
  // The line feed makes this a whole line of the log, which then has to be decoded.
  writeFileSync(path.join(root, "logs-v1", "s1.jsonl"), "rubbish\n");
  write(root, { "s1.json": conversation({ updatedAt: 9 }), "s2.json": conversation({ id: "s2" }) });
  await expect(store.loadSummary("s2")).rejects.toThrow("WORKBENCH_SESSION_LOG_CORRUPT");
  // Files are removed only after all of them were taken in, so a failure on the way leaves them
  // for the next attempt.
  expect(readdirSync(root)).toContain("s1.json");
});

test("conversations without an owner go to who comes first, and stay deleted", async () => {
  const root = await temporaryFolder();
  write(root, {
    "s1.json": conversation({ title: "nobody's", workspaceId: "w0", updatedAt: 3, history: messages(1, 2) }),
    "s2.json": conversation({ id: "s2", title: "mine", ownerScope: owner, updatedAt: 2 }),
    "s3.json": conversation({ id: "s3", title: "theirs", ownerScope: other }),
    "s4.json": "damaged",
  });
  const shared = openStore(root);
  const storeOf = (who: typeof owner) => openStore(workbenchOwnerDirectory(root, who));
  // The order matters: s1 names no owner and falls to the first who claims, while s2 and s3 go to
  // the owners they name.
  await shared.claimLegacy(owner);
  await shared.claimLegacy(other);
  const [mine, theirs] = [storeOf(owner), storeOf(other)];
  expect([await titles(mine), await titles(theirs)]).toEqual([["nobody's", "mine"], ["theirs"]]);
  // The new owner's workspace replaces w0, and the history comes along unchanged.
  expect(await mine.load("s1")).toMatchObject({
    ownerScope: owner,
    workspaceId: "w1",
    history: messages(1, 2),
  });

  await mine.delete("s1");
  // Freshly opened stores go through the common folder again, and must not bring s1 back.
  for (const who of [owner, other]) await migrateRootLegacyWorkbenchSessions(root, who, storeOf(who));
  await openStore(root).claimLegacy(owner);
  expect([await titles(mine), await titles(theirs)]).toEqual([["mine"], ["theirs"]]);
  // Nothing of it is left, and all else is as it was.
  for (const folder of [root, path.join(root, "legacy-backups-v1")]) {
    // The damaged s4.json has a backup as well, because the copy is made before the text is
    // parsed.
    expect(readdirSync(folder).filter((name) => name.endsWith(".json"))).toEqual([
      "s2.json",
      "s3.json",
      "s4.json",
    ]);
  }
});

test("what somebody has claimed goes to nobody else, also when the claim is damaged", async () => {
  const root = await temporaryFolder();
  const claims = path.join(root, "legacy-owner-claims-v1");
  mkdirSync(claims);
  write(root, { "s1.json": conversation(), "s2.json": conversation({ id: "s2", title: "free" }) });
  // This key does not belong to the owner beside it, which makes the claim invalid rather than
  // somebody else's.
  write(claims, { "s1.json": { version: 1, owner, ownerKey: "another" } });
  const shared = openStore(root);
  await expect(shared.claimLegacy(owner)).rejects.toThrow("WORKBENCH_SESSION_LEGACY_CLAIM_INVALID");
  write(claims, { "s1.json": { version: 1, owner: other, ownerKey: workbenchOwnerKey(other) } });
  await shared.claimLegacy(owner);
  expect(await titles(openStore(workbenchOwnerDirectory(root, owner)))).toEqual(["free"]);
});

test("a migration that fails says so, and succeeds when it is tried again", async () => {
  const root = await temporaryFolder();
  // A plain file where the backup folder belongs makes the copy fail. That counts as a failed
  // read, which ends the migration, whereas a damaged snapshot would only be passed over.
  write(root, { "s1.json": conversation({ title: "kept" }), "legacy-backups-v1": "in the way" });
  const store = openStore(workbenchOwnerDirectory(root, owner));
  const migrate = () => migrateRootLegacyWorkbenchSessions(root, owner, store);
  await expect(migrate()).rejects.toThrow("WORKBENCH_SESSION_READ_FAILED");
  rmSync(path.join(root, "legacy-backups-v1"));
  await migrate();
  expect(await titles(store)).toEqual(["kept"]);
});
