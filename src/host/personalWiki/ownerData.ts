import path from "node:path";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { wikiIndexFile } from "./index/indexHost.ts";
import { indexKey } from "./index/indexes.ts";
import { JsonDesktopPersonalWikiRepositoryStore } from "./repositoryStore.ts";

export const wikiPlaces = (userData: string) => ({
  repositories: path.join(userData, "personal-wiki-repositories"),
  indexes: path.join(userData, "personal-wiki-indexes"),
  vault: ({ actorId, workspaceId }: Pick<WorkbenchOwnerScope, "actorId" | "workspaceId">) =>
    path.join(userData, "personal-wiki-vaults", actorId, workspaceId),
});

/** What the application has made of a member's notes. The folders that they opened are their own, and stay. */
export async function wikiOwnerData(
  userData: string,
  owner: WorkbenchOwnerScope,
): Promise<readonly string[]> {
  const { actorId, workspaceId } = owner;
  const { repositories, indexes, vault } = wikiPlaces(userData);
  const store = new JsonDesktopPersonalWikiRepositoryStore(repositories);
  const state = await store.load(actorId, workspaceId);
  const databases = state.repositories.map((repository) =>
    wikiIndexFile(indexes, indexKey({ ...repository, indexScope: `${actorId}:${workspaceId}` })),
  );
  // The record last: it tells where the others are.
  return [
    ...databases.flatMap((file) => ["", "-wal", "-shm"].map((suffix) => file + suffix)),
    vault(owner),
    store.file(actorId, workspaceId),
  ];
}
