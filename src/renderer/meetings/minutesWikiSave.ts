/*
 * Combines the wiki's destination choices with a function that saves a note into the chosen
 * repository and folder.
 */
import type { MinutesWikiSave } from "@corvane/product-ui/meetings/context.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { wikiDestinations } from "../personalWiki/wikiDestinations.ts";

export const minutesWikiSave = (
  personalWiki: DesktopBridgeApi["personalWiki"],
  workspaceId: string,
  openRoute: (route: string) => unknown,
): MinutesWikiSave => ({
  ...wikiDestinations(personalWiki, workspaceId, openRoute),
  // parentPath comes after the spread, so the chosen folder wins over one in the note.
  saveNote: (note, { repositoryId, parentPath }) =>
    personalWiki.addReplyToRepository(workspaceId, repositoryId, { ...note, parentPath }),
});
