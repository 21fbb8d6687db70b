import type { GroupService } from "../../shared/ipc/contract.ts";
import type { personalWikiRequests } from "../../shared/personalWiki/requests.ts";

/** The user's notes: folders of Markdown files on this computer, and pages that the platform keeps. */
export interface PersonalWikiService extends GroupService<typeof personalWikiRequests> {
  /** The folder that agents search, unless there is none. */
  resolve(workspaceId: string): Promise<string | undefined>;
  /** Takes a Markdown file that the system hands over; answers the id under which windows know it. */
  authorizeExternalMarkdown(file: string): Promise<string>;
}
