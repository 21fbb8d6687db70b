import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { PersonalWikiSnapshot } from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import type { personalWikiRequests } from "../../shared/personalWiki/requests.ts";
import type { LocalIdentity } from "../identity/localScope.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { personalWikiCloudPages } from "./cloudPages.ts";
import { personalWikiEntries, type WikiFileSources } from "./entries.ts";
import type {
  ExternalMarkdownDocuments,
  PersonalWikiRepositoryPort,
  PersonalWikiRepositoryStore,
} from "./ports.ts";
import { localReplyTitle } from "./inputs.ts";
import { personalWikiRepositories } from "./repositories.ts";
import { workbenchWikiTools } from "./workbenchTools.ts";

/** A message to an agent waits for it. */
const SEARCH_TIMEOUT_MS = 5000;

type Requests = GroupService<typeof personalWikiRequests>;

export interface PersonalWikiOptions extends WikiFileSources {
  readonly client: ControlPlaneClient;
  readonly identity: ScopeIdentity & LocalIdentity;
  readonly port: PersonalWikiRepositoryPort;
  readonly store: PersonalWikiRepositoryStore;
  readonly external: ExternalMarkdownDocuments;
  /** Writes a member's cloud pages as files and answers their folder, or nothing without pages. */
  readonly syncVault: (
    actorId: string,
    workspaceId: string,
    snapshot: PersonalWikiSnapshot,
  ) => Promise<string | undefined>;
}

/** The user's notes: folders of Markdown files on this computer, and pages that the platform keeps. */
export function createPersonalWikiService(options: PersonalWikiOptions) {
  const { client, identity, port, store, external, resolveResource, syncVault } = options;
  const repositories = personalWikiRepositories(identity, port, store);
  const cloud = personalWikiCloudPages(identity, client);

  return {
    ...cloud,
    snapshot: (workspaceId: string) => cloud.snapshot(workspaceId),
    ...repositories.requests,
    ...personalWikiEntries(repositories, port, options),
    ...workbenchWikiTools(repositories, port),

    async openWorkbenchMarkdown(request) {
      const file = await resolveResource(request);
      await external.show(await external.authorize(file));
    },
    readExternalMarkdown: (sourceId) => external.read(sourceId),
    openExternalMarkdownLink: async (sourceId, href) =>
      external.show(await external.authorizeLink(sourceId, href)),
    saveExternalMarkdown: (sourceId, bodyMarkdown, expectedModifiedAt) =>
      external.save(sourceId, bodyMarkdown, expectedModifiedAt),
    saveExternalMarkdownCopy: async (sourceId, title, bodyMarkdown) =>
      external.show(await external.saveCopy(sourceId, localReplyTitle(title), bodyMarkdown)),
    reportUnsavedExternalMarkdown: (hasUnsavedText) => external.reportUnsavedText(hasUnsavedText),
    /** Takes a Markdown file that the system hands over; answers the id under which windows know it. */
    authorizeExternalMarkdown: (file: string) => external.authorize(file),

    /** Shows such a file in its window. */
    openExternalMarkdown: async (file: string) => external.show(await external.authorize(file)),

    /** The folder that agents search: the open wiki, or the member's cloud pages while there is none. */
    async resolve(workspaceId: string): Promise<string | undefined> {
      const root = await repositories.searchRoot(workspaceId);
      if (root !== null) return root;
      const { actorId } = await repositories.scopeOf(workspaceId);
      return syncVault(
        actorId,
        workspaceId,
        await cloud.snapshot(workspaceId, { timeoutMs: SEARCH_TIMEOUT_MS }),
      );
    },
  } satisfies Requests & Record<string, unknown>;
}

export type PersonalWikiService = ReturnType<typeof createPersonalWikiService>;
