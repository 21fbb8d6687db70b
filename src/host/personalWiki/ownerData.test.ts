/*
 * Writes a member's folder list and some index files to a temporary folder, then runs the clean-up
 * with a clock set forward. The store and the clean-up share the same places on disk, so what the
 * list names decides which files stay.
 */
import { mkdir, readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { removeUnusedIndexes, wikiOwnerData, wikiPlaces } from "./ownerData.ts";
import { JsonDesktopPersonalWikiRepositoryStore } from "./repositoryStore.ts";

test("the index of a folder goes when no list names it any more", async () => {
  const userData = await temporaryFolder();
  const { repositories, indexes } = wikiPlaces(userData);
  const member = {
    actorId: "0193f6d2-0000-7000-8000-00000000000a",
    workspaceId: "0193f6d2-0000-7000-8000-00000000000b",
  };
  const store = new JsonDesktopPersonalWikiRepositoryStore(repositories);
  const id = "0193f6d2-0000-7000-8000-00000000000c";
  const notes = { id, path: "/notes", name: "notes", bookmark: "/notes", createdAt: "2026-05-04T08:00:00Z" };
  const { actorId, workspaceId } = member;
  await store.save(actorId, workspaceId, { repositories: [notes] });
  await mkdir(indexes);
  // The first place is the database file itself, because its suffix is the empty one.
  const [database = ""] = await wikiOwnerData(userData, member);
  for (const file of [database, `${database}-wal`, path.join(indexes, "other.sqlite")])
    await writeFile(file, "");

  const left = async (days: number) => {
    await removeUnusedIndexes(userData, Date.now() + days * 24 * 60 * 60_000);
    return (await readdir(indexes)).length;
  };
  // Fresh files stay at day 0; at day 2 only other.sqlite, which no list names, goes.
  expect([await left(0), await left(2)]).toEqual([3, 2]);
  await store.save(actorId, workspaceId, { repositories: [] });
  expect(await left(2)).toBe(0);
});
