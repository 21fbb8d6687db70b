import type {
  PersonalWikiDirectoryQuery,
  WorkbenchWikiDirectoryListing,
} from "../../shared/personalWiki/records.ts";
import type { PersonalWikiRepositoryPort } from "./ports.ts";
import { SCOPE_DENIED, type OpenedWikiRepository, type PersonalWikiRepositories } from "./repositories.ts";

const isSameRepository = (
  { repository: one }: OpenedWikiRepository,
  { repository: other }: OpenedWikiRepository,
) => one.id === other.id && one.path === other.path && one.indexScope === other.indexScope;

/** What agents do with the wiki that is open, and where pages can save to. */
export function workbenchWikiTools(
  { open }: Pick<PersonalWikiRepositories, "open">,
  port: PersonalWikiRepositoryPort,
) {
  return {
    async listWorkbenchWikiDirectories(
      workspaceId: string,
      { search, page, pageSize }: PersonalWikiDirectoryQuery = {},
    ): Promise<WorkbenchWikiDirectoryListing> {
      const chosen = await open(workspaceId);
      const found = await port.queryIndex(chosen.repository, {
        kind: "entries",
        directoriesOnly: true,
        waitForReady: true,
        locale: chosen.locale,
        ...(search !== undefined && { search }),
        ...(page !== undefined && { page }),
        ...(pageSize !== undefined && { pageSize }),
      });
      // The index may have taken a while, and the user may have gone on to another wiki.
      if (!isSameRepository(chosen, await open(workspaceId))) throw new Error(SCOPE_DENIED);
      return {
        repositoryId: chosen.repository.id,
        repositoryName: chosen.repository.name,
        directories: ["", ...found.entries.map(({ path }) => path)],
        totalDirectoryCount: found.total + 1,
        page: found.page,
        pageSize: found.pageSize,
        complete: found.complete && found.index.skipped === 0,
        indexState: found.index.state,
        skipped: found.index.skipped,
      };
    },
  };
}
