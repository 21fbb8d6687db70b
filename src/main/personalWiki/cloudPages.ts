/*
 * Reads, updates and deletes the member's wiki pages through the control plane client. Each call
 * resolves the workspace scope anew and uses the API that the scope carries. Calls about a single
 * page get that API from `forPage`, which rejects a malformed page id before the scope is
 * resolved.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { CallOptions } from "@corvane/client-sdk/controlPlane/operation.ts";
import {
  MAX_WIKI_BODY_LENGTH,
  MAX_WIKI_TITLE_LENGTH,
  type PersonalWikiPage,
} from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import { requestText, requireDateTime, requireUuid } from "./inputs.ts";
import { WIKI_SCOPE } from "./repositories.ts";

/** The pages that the platform keeps for the member. */
export function personalWikiCloudPages(identity: ScopeIdentity, client: ControlPlaneClient) {
  const scopeOf = workspaceScope(identity, WIKI_SCOPE, client);

  async function forPage(workspaceId: string, pageId: string) {
    requireUuid(pageId);
    return (await scopeOf(workspaceId)).api;
  }

  return {
    async snapshot(workspaceId: string, options?: CallOptions) {
      return (await scopeOf(workspaceId)).api.getPersonalWikiSnapshotV1("", options);
    },
    async page(workspaceId: string, pageId: string): Promise<PersonalWikiPage> {
      return (await forPage(workspaceId, pageId)).getPersonalWikiPageV1(pageId);
    },
    async update(
      workspaceId: string,
      pageId: string,
      input: Readonly<Record<"title" | "bodyMarkdown" | "expectedUpdatedAt", string>>,
    ): Promise<PersonalWikiPage> {
      const api = await forPage(workspaceId, pageId);
      // The checks run while this argument is built, so a blank or overlong text or an unreadable
      // time throws before the update is sent. Title and body go out trimmed, the time exactly as
      // the page gave it.
      return api.updatePersonalWikiPageV1(pageId, {
        title: requestText(input.title, MAX_WIKI_TITLE_LENGTH),
        bodyMarkdown: requestText(input.bodyMarkdown, MAX_WIKI_BODY_LENGTH),
        expectedUpdatedAt: requireDateTime(input.expectedUpdatedAt),
      });
    },
    async delete(workspaceId: string, pageId: string): Promise<void> {
      await (await forPage(workspaceId, pageId)).deletePersonalWikiPageV1(pageId);
    },
  };
}
