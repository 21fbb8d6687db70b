import { readdir, rm, stat } from "node:fs/promises";
import path from "node:path";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { wikiIndexFile } from "./index/indexHost.ts";
import { indexKey } from "./index/indexes.ts";
import { JsonDesktopPersonalWikiRepositoryStore } from "./repositoryStore.ts";

const DAY_MS = 24 * 60 * 60_000;

export const wikiPlaces = (userData: string) => ({
  repositories: path.join(userData, "personal-wiki-repositories"),
  indexes: path.join(userData, "personal-wiki-indexes"),
  vault: ({ actorId, workspaceId }: Member) =>
    path.join(userData, "personal-wiki-vaults", actorId, workspaceId),
});

type Member = Pick<WorkbenchOwnerScope, "actorId" | "workspaceId">;

const DATABASE_SUFFIXES = ["", "-wal", "-shm"];

/** Everything that makes up the indexes of a member's folders. */
async function indexFiles(userData: string, { actorId, workspaceId }: Member): Promise<readonly string[]> {
  const { repositories, indexes } = wikiPlaces(userData);
  const state = await new JsonDesktopPersonalWikiRepositoryStore(repositories).load(actorId, workspaceId);
  return state.repositories.flatMap((repository) => {
    const key = indexKey({ ...repository, indexScope: `${actorId}:${workspaceId}` });
    return DATABASE_SUFFIXES.map((suffix) => wikiIndexFile(indexes, key) + suffix);
  });
}

/** What the application has made of a member's notes. The folders that they opened are their own, and stay. */
export async function wikiOwnerData(userData: string, owner: Member): Promise<readonly string[]> {
  const { repositories, vault } = wikiPlaces(userData);
  const record = new JsonDesktopPersonalWikiRepositoryStore(repositories).file(
    owner.actorId,
    owner.workspaceId,
  );
  // The record last: it tells where the others are.
  return [...(await indexFiles(userData, owner)), vault(owner), record];
}

/** Nothing uses the index of a folder that was taken off the list; when it is opened again, it gets a new one. */
export async function removeUnusedIndexes(userData: string, now = Date.now()): Promise<void> {
  const { repositories, indexes } = wikiPlaces(userData);
  const used = new Set<string>();
  for (const record of await readdir(repositories, { recursive: true }).catch(() => [])) {
    const [actorId = "", file = ""] = record.split(path.sep);
    if (!file.endsWith(".json")) continue;
    const member = { actorId, workspaceId: path.basename(file, ".json") };
    for (const place of await indexFiles(userData, member)) used.add(place);
  }
  for (const name of await readdir(indexes).catch(() => [])) {
    const file = path.join(indexes, name);
    // A folder may have been opened a moment ago.
    if (!used.has(file) && now - (await stat(file)).mtimeMs > DAY_MS) await rm(file, { force: true });
  }
}
